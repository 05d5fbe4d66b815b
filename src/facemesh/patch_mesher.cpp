// The stages of the mesh of one face in their order: the boundary goes into a working mesh in the normalised parameter
// plane, a regular grid is tried where quadrangles are wanted, else points are inserted from the boundary inwards and
// the elements optimised; what comes out is given back in the real parameter plane.
#include "facemesh/patch_mesher.h"

#include "facemesh/grids/structured_face.h"
#include "facemesh/in_space/double_edges.h"
#include "facemesh/in_space/poles.h"
#include "facemesh/in_space/unfold.h"
#include "facemesh/in_space/untangle.h"
#include "facemesh/layers/layers.h"
#include "facemesh/mesh2d_check.h"
#include "facemesh/quadrangles/full_quads.h"
#include "facemesh/quadrangles/quad_optimise.h"
#include "facemesh/quality.h"
#include "facemesh/triangles/boundary.h"
#include "facemesh/triangles/front.h"
#include "facemesh/triangles/optimise.h"
#include "foundation/option.h"

// ---- Life ----

static void delete_attached(void *mesher)
{
    patch_mesher_delete(static_cast<patch_mesher *>(mesher));
}

patch_mesher *patch_mesher_new(orvel_context *context)
{
    owned<patch_mesher> mesher = owned<patch_mesher>::make();
    if (!mesher)
        return nullptr;
    mesher->context = context;
    mesher->boundary = owned<patch_mesher_boundary>::make();
    if (!mesher->boundary ||
        orvel_context_get_interrupt_callback(context, &mesher->interrupt, &mesher->interrupt_data) ||
        orvel_context_get_message_callback(context, &mesher->message, &mesher->message_data) ||
        orvel_context_attach_object(context, mesher.get(), delete_attached))
        return nullptr;
    return mesher.release();
}

void patch_mesher_delete(patch_mesher *mesher)
{
    owned<patch_mesher>(mesher).reset();
}

// ---- Text parameters ----

static int set_element_generation(patch_mesher &mesher, const char *value)
{
    for (const char *word : {"triangle", "quad_dominant", "full_quad"})
        if (std::strcmp(value, word) == 0) {
            format_text(mesher.element_generation, "%s", word);
            return status_ok;
        }
    return status_error;
}

static int set_tight_uv_mode(patch_mesher &mesher, const char *value)
{
    int mode = 0;
    TRY(option_parse(option_kind::integer, no_words, value, mode));
    mesher.tight_uv_mode = mode & 3;
    return status_ok;
}

using m = patch_mesher;
using as = option_kind;

static constexpr option<m> text_parameters[] = {
    {"element_generation", "", as::keyword, {}, 0, "", no_words, set_element_generation},
    {"tight_uv_mode", "", as::integer, &m::tight_uv_mode, 0, "", no_words, set_tight_uv_mode},
    {"discrete", "", as::boolean, &m::discrete, 0, ""},
    {"optimise", "", as::boolean, &m::optimise, 0, ""},
    {"anisotropic_ratio", "", as::real, &m::anisotropic_ratio, 0, ""},
    {"du2", "", as::real, &m::du2, 0, ""},
    {"dv2", "", as::real, &m::dv2, 0, ""},
    {"has_periodicity", "", as::boolean, &m::has_periodicity, 0, ""},
    {"quadrilateral_equiangle_skew", "", as::real, &m::quadrilateral_equiangle_skew, 0, ""},
    {"avoid_triangles_near_boundary", "", as::boolean, &m::avoid_triangles_near_boundary, 0, ""},
    {"quadrilateral_near_boundary_equiangle_skew", "", as::real, &m::quadrilateral_near_boundary_equiangle_skew, 0, ""},
    {"quadrilateral_planarity_threshold_value", "", as::real, &m::quadrilateral_planarity_threshold_value, 0, ""},
    {"respect_chordal_error", "", as::real, &m::respect_chordal_error, 0, ""},
    {"max_size", "", as::real, &m::max_size, 0, ""},
    {"optimisation_level", "", as::integer, &m::optimisation_level, 0, ""},
    {"resilient_mode", "", as::boolean, &m::resilient_mode, 0, ""},
    {"generate_rectangle_triangles", "", as::boolean, &m::generate_rectangle_triangles, 0, ""},
    {"meshflow", "", as::integer, &m::meshflow, 0, ""},
};

int patch_mesher_set_param(patch_mesher *mesher, const char *key, const char *value)
{
    if (!mesher || !key || !value)
        return status_error;
    const option<m> *row = option_to_set(std::span<const option<m>>(text_parameters), key);
    if (!row)
        return status_error; // a misspelt key would do nothing, and nobody would notice
    return option_set(*row, *mesher, value);
}

// ---- Boundary in ----

static int check_count(const patch_mesher *mesher, int count)
{
    if (count <= 0) {
        print_text(stdout, "Invalid input boundary mesh\n");
        return status_error;
    }
    return mesher && mesher->boundary ? status_ok : status_error;
}

int patch_mesher_set_vertex_count(patch_mesher *mesher, int count)
{
    TRY(check_count(mesher, count));
    patch_mesher_boundary &boundary = *mesher->boundary;
    if (boundary.vertex_count)
        return status_error;
    TRY(boundary.sizes.resize(count + 1));
    TRY(boundary.vertices.resize(count + 1));
    boundary.vertex_count = count;
    return status_ok;
}

int patch_mesher_set_edge_count(patch_mesher *mesher, int count)
{
    TRY(check_count(mesher, count));
    patch_mesher_boundary &boundary = *mesher->boundary;
    if (boundary.edge_count)
        return status_error;
    TRY(boundary.edges.resize(count + 1));
    boundary.edge_count = count;
    return status_ok;
}

int patch_mesher_set_vertex_metric(patch_mesher *mesher, int vertex, const double values[10])
{
    if (!mesher || !mesher->boundary || vertex < 1 || vertex > mesher->boundary->vertex_count)
        return status_error;
    mesh2d_take_size(values, mesher->flags & patch_anisotropic, mesher->boundary->sizes[vertex]);
    return status_ok;
}

// ---- The working mesh ----

static int add_boundary_vertices(const patch_mesher_boundary &boundary, mesh2d &mesh)
{
    for (int i = 1; i <= boundary.vertex_count; i++) {
        const patch_mesher_vertex &v = boundary.vertices[i];
        int id = 0;
        TRY(mesh2d_add_point(mesh, to_normalised(mesh, v.uv), v.xyz, id));
        mesh2d_point &point = mesh.points[id];
        point.reference = v.reference;
        point.flags = mesh2d_point_given;
        if (v.flags & patch_vertex_movable)
            point.flags |= mesh2d_point_movable;
        mesh2d_size size;
        size.metric = boundary.sizes[i];
        if ((mesh.flags & mesh2d_anisotropic) || size.metric.size() != 0)
            size.flags = mesh2d_size_valid;
        mesh2d_set_size(mesh, id, size);
    }
    return status_ok;
}

static int add_boundary_edges(const patch_mesher_boundary &boundary, mesh2d &mesh)
{
    for (int i = 1; i <= boundary.edge_count; i++) {
        const patch_mesher_edge &e = boundary.edges[i];
        const int kind = e.kind                            ? static_cast<int>(e.kind)
                         : e.flags & patch_edge_degenerate ? mesh2d_kind_degenerate
                         : e.flags & patch_edge_internal   ? mesh2d_kind_internal
                                                           : mesh2d_kind_boundary;
        const int a = e.vertices[0] + mesh2d_box_corners, b = e.vertices[1] + mesh2d_box_corners;
        int id = 0;
        TRY(mesh2d_add_boundary_edge(mesh.edges, {{a, b}, e.reference, kind, e.second_reference, 0}, id));
        if (kind == mesh2d_kind_degenerate || kind == mesh2d_kind_outside_second_degenerate) {
            mesh.points[a].flags |= mesh2d_point_degenerate;
            mesh.points[b].flags |= mesh2d_point_degenerate;
            TRY(mesh2d_add_pole(mesh, a, b));
        }
    }
    return status_ok;
}

static void set_parameters(const patch_mesher &mesher, mesh2d &mesh)
{
    static_cast<mesh2d_settings &>(mesh) = mesher;
    if (mesher.flags & patch_anisotropic)
        mesh.flags |= mesh2d_anisotropic;
    if (mesher.flags & patch_isotropic_insertion)
        mesh.flags |= mesh2d_isotropic_insertion;
    mesh.max_size2 = mesher.max_size * mesher.max_size;
    mesh.patch_min = to_normalised(mesh, {mesher.umin, mesher.vmin});
    mesh.patch_max = to_normalised(mesh, {mesher.umax, mesher.vmax});
}

int patch_mesher_build_domain(patch_mesher *mesher)
{
    if (!mesher || !mesher->boundary || !mesher->boundary->vertex_count || !mesher->boundary->edge_count)
        return status_error;
    const patch_mesher_boundary &boundary = *mesher->boundary;
    vec2 min = boundary.vertices[1].uv, max = min;
    for (int i = 2; i <= boundary.vertex_count; i++) {
        const vec2 &uv = boundary.vertices[i].uv;
        min = {std::min(min.x, uv.x), std::min(min.y, uv.y)};
        max = {std::max(max.x, uv.x), std::max(max.y, uv.y)};
    }
    const int capacity = 3 * boundary.vertex_count;
    mesher->mesh = mesh2d_new(mesher->context, capacity, boundary.edge_count, capacity, mesher->surface,
                              mesher->surface_data, min, max, mesher->du2, mesher->dv2);
    if (!mesher->mesh)
        return status_no_memory;
    set_parameters(*mesher, *mesher->mesh);
    TRY(add_boundary_vertices(boundary, *mesher->mesh));
    return add_boundary_edges(boundary, *mesher->mesh);
}

int patch_mesher_boundary_mesh(patch_mesher *mesher, int skip_preparation)
{
    if (!mesher || !mesher->mesh)
        return status_error;
    mesh2d &mesh = *mesher->mesh;
    if (!skip_preparation && mesh2d_makes(*mesher, "full_quad"))
        TRY(mesh2d_fullquad_prepare_boundary(mesh));
    const bool exchanging = mesh.resilient_mode && !(mesh.flags & mesh2d_isotropic_insertion);
    const int most_exchanges = exchanging ? mesh.edges.count() : 0;
    int again = 0, exchanges = 0;
    do {
        again = 0;
        TRY(mesh2d_insert_boundary_points(mesh));
        TRY(mesh2d_recover_boundary_edges(mesh, exchanges < most_exchanges ? &again : nullptr));
        exchanges += again;
    } while (again);
    return mesh2d_classify_domain(mesh);
}

// ---- Structured grids ----

// Takes the grid into the boundary mesh and lets the quadrangle stages judge it.
static int take_grid(patch_mesher &mesher, const structured_quad_patch &patch)
{
    TRY(patch_mesher_boundary_mesh(&mesher, 1));
    mesh2d &mesh = *mesher.mesh;
    mesh.imported_mesh = patch.mesh;
    const int imported = mesh2d_import_mesh(mesh);
    mesh.imported_mesh = nullptr;
    if (imported != status_ok)
        return carry_on(imported);
    mesh.flags = (mesh.flags & ~mesh2d_rejected) | mesh2d_imported;
    if (patch.flags & structured_polygon)
        mesh.flags |= mesh2d_balanced;
    if (patch.flags & structured_strip)
        mesh.flags |= mesh2d_strip;
    TRY(mesh2d_quad_postprocess(mesh));
    if (mesh.flags & mesh2d_rejected)
        return status_ok;
    if (mesher.layer_spec_count > 0) {
        const int layered = mesh2d_layers_build(mesh, 1);
        if (layered != status_ok)
            return carry_on(layered);
        TRY(mesh2d_quad_postprocess(mesh));
    }
    mesher.structured_kept = 1;
    return status_ok;
}

// Tries a regular grid. One that can't be made or isn't good enough leaves the face as it was before.
static int mesh_structured(patch_mesher &mesher)
{
    structured_quad_patch patch;
    int status = patch_mesher_structured_attempt(mesher, patch);
    const bool made = status == status_ok && (patch.flags & structured_usable) && patch.mesh;
    if (made)
        status = take_grid(mesher, patch);
    else if (status != status_no_memory)
        status = status_ok;
    orvel_mesh_delete(patch.mesh);
    const bool refused = status == status_ok && made && !mesher.structured_kept;
    return refused ? patch_mesher_build_domain(&mesher) : status;
}

// ---- The whole face ----

static int mesh_frontally(patch_mesher &mesher)
{
    mesh2d &mesh = *mesher.mesh;
    TRY_STEP(mesh, patch_mesher_boundary_mesh(&mesher, 0));
    mesher.boundary.reset();
    TRY_STEP(mesh, mesh2d_generate_frontal(mesh));
    if (mesher.optimise)
        TRY_STEP(mesh,
                 mesh2d_makes(mesher, "triangle") ? mesh2d_optimise_triangles(mesh) : mesh2d_optimise_quads(mesh));
    TRY_STEP(mesh, mesh2d_unfold_triangles(mesh));
    if (!mesh2d_makes(mesher, "full_quad"))
        return status_ok;
    if (mesher.has_periodicity)
        TRY_STEP(mesh, mesh2d_part_double_edges(mesh));
    if (!mesher.optimise)
        TRY_STEP(mesh, mesh2d_fullquad_prepare_split(mesh)); // else the last thing that the optimisation does
    TRY_STEP(mesh, mesh2d_fullquad_split(mesh));
    if (mesher.layer_spec_count > 0)
        TRY_STEP(mesh, mesh2d_layers_build(mesh, 0));
    return mesh2d_quad_postprocess(mesh);
}

static int store_vertices(const patch_mesher &mesher, mesh2d &mesh, patch_mesher_result &result)
{
    TRY(result.vertices.resize(mesh.point_count + 1));
    TRY(result.sizes.resize(mesh.point_count + 1));
    result.vertex_count = mesh.point_count;
    for (int i = 1; i <= mesh.point_count; i++) {
        const mesh2d_point &point = mesh.points[i];
        result.vertices[i] = {to_real(mesh, point.uv), point.xyz};
        if (point.flags & mesh2d_point_box)
            continue;
        mesh2d_size size;
        TRY(mesh2d_vertex_size(mesh, i, size)); // a boundary vertex may come without one
        if (mesher.flags & patch_anisotropic)
            result.sizes[i] = size.metric;
        else
            result.sizes[i].size() = isotropic_size(size);
    }
    return status_ok;
}

static int store_elements(const mesh2d &mesh, patch_mesher_result &result)
{
    result.element_count = mesh.quads ? mesh.quads->entries.count : mesh.triangle_count;
    TRY(result.elements.resize(result.element_count + 1));
    for (int i = 1; i <= result.element_count; i++) {
        mesh2d_quad_entry &element = result.elements[i];
        if (mesh.quads) {
            element = mesh.quads->entries[i - 1];
            continue;
        }
        const mesh2d_triangle &t = mesh.triangles[i];
        element.count = 3;
        std::copy(t.vertices, t.vertices + 3, element.vertices);
        element.kind = t.region == mesh2d_region_outside  ? patch_region_outside
                       : t.region == mesh2d_region_second ? patch_region_second
                       : t.mark == mesh2d_mark_layer      ? patch_region_layer
                                                          : patch_region_inside;
    }
    return status_ok;
}

static int store_exchanged_vertices(const mesh2d &mesh, int_set &vertices)
{
    const int count = mesh.exchanged_edges.count();
    if (!mesh.resilient_mode || count == 0)
        return status_ok;
    TRY(hash_resize(vertices, 2 * count, 2 * count));
    for (int i = 1; i <= count; i++) {
        const int edge = mesh.exchanged_edges.key(i);
        if (edge < 1 || edge > mesh.edges.count())
            return status_error;
        for (int v : mesh.edges[edge].vertices)
            TRY(hash_stored(hash_insert(vertices, v)));
    }
    return status_ok;
}

static int patch_mesher_finish(patch_mesher &mesher)
{
    mesh2d &mesh = *mesher.mesh;
    mesh2d_free_quality_arrays(mesh);
    TRY(mesh2d_compact(mesh));
    if (!mesh2d_makes(mesher, "triangle"))
        TRY(mesh2d_build_quad_list(mesh));
    mesher.flags &= ~(patch_tight_suspected | patch_surface_failed);
    if (mesh.flags & mesh2d_tight_suspected)
        mesher.flags |= patch_tight_suspected;
    if (mesh.flags & mesh2d_surface_failed)
        mesher.flags |= patch_surface_failed;
    mesher.stopped_rows = 0;
    if (mesh.layers)
        for (const mesh2d_layer_row &row : mesh.layers->rows)
            mesher.stopped_rows += row.flags != 0;
    return status_ok;
}

static int patch_mesher_store_result(patch_mesher &mesher)
{
    mesh2d &mesh = *mesher.mesh;
    owned<patch_mesher_result> result = owned<patch_mesher_result>::make();
    if (!result)
        return status_no_memory;
    TRY(store_vertices(mesher, mesh, *result));
    TRY(store_elements(mesh, *result));
    TRY(store_exchanged_vertices(mesh, mesher.exchanged_vertices));
    mesher.result = std::move(result);
    return status_ok;
}

// Fails when the surface can't be evaluated at any boundary vertex. The mesher leaves out the points that it can't
// evaluate, so a surface that answers nowhere would end as a mesh of the boundary alone, and a success.
static int check_surface(const patch_mesher &mesher)
{
    int status = status_ok;
    for (int i = 1; mesher.surface && i <= mesher.boundary->vertex_count; i++) {
        vec3 point;
        status = mesher.surface(mesher.boundary->vertices[i].uv.data(), point.data(), nullptr, nullptr, nullptr,
                                nullptr, nullptr, mesher.surface_data);
        if (status == status_ok && std::isfinite(point.x + point.y + point.z))
            return status_ok;
    }
    return mesher.surface && status == status_ok ? status_error : status;
}

// Parts the quadrangles that aren't as plane and as square as asked; the corners of a grid are those of its face.
static int dissolve_unwanted(patch_mesher &mesher)
{
    quad_thresholds wanted = mesh2d_asked_thresholds(*mesher.mesh);
    if (mesher.structured_kept)
        wanted.equiangle_skew = quad_thresholds{}.equiangle_skew;
    return mesh2d_quad_unpair_invalid(*mesher.mesh, 0, wanted);
}

static int compute(patch_mesher &mesher)
{
    TRY(check_surface(mesher));
    TRY(patch_mesher_build_domain(&mesher));
    if (mesh2d_makes(mesher, "full_quad") || (mesh2d_makes(mesher, "quad_dominant") && mesher.layer_spec_count == 0))
        TRY(mesh_structured(mesher));
    if (!mesher.structured_kept)
        TRY(mesh_frontally(mesher));
    TRY_STEP(*mesher.mesh, mesh2d_untangle(*mesher.mesh));
    if (mesh2d_makes(mesher, "full_quad") && (!mesher.structured_kept || mesher.layer_spec_count > 0))
        TRY_STEP(*mesher.mesh, mesh2d_open_blunt_corners(*mesher.mesh));
    if (mesh2d_makes(mesher, "quad_dominant") && !mesher.structured_kept)
        TRY_STEP(*mesher.mesh, mesh2d_quad_dissolve_flat(*mesher.mesh));
    if (mesher.has_periodicity && !mesh2d_makes(mesher, "full_quad") && !mesher.structured_kept)
        TRY_STEP(*mesher.mesh, mesh2d_part_double_edges(*mesher.mesh)); // last, since swaps may make such edges
    TRY_STEP(*mesher.mesh, mesh2d_unfold_triangles(*mesher.mesh));
    if (mesh2d_makes(mesher, "quad_dominant"))
        TRY(dissolve_unwanted(mesher));
    if (mesher.flags & patch_count_folded)
        TRY(mesh2d_count_folded(*mesher.mesh, mesher.folded_count));
    TRY(patch_mesher_finish(mesher));
    return patch_mesher_store_result(mesher);
}

int patch_mesher_compute(patch_mesher *mesher)
{
    if (!mesher || !mesher->boundary || mesher->boundary->vertex_count < 3)
        return status_error;
    mesher->structured_kept = 0;
    const int status = compute(*mesher);
    mesher->mesh.reset();
    return status;
}

// ---- Elements out ----

int patch_mesher_get_element(const patch_mesher *mesher, int element, int &count, int vertices[4], int &kind)
{
    if (!mesher || !mesher->result || element < 1 || element > mesher->result->element_count)
        return status_error;
    const mesh2d_quad_entry &entry = mesher->result->elements[element];
    count = entry.count;
    std::copy(entry.vertices, entry.vertices + entry.count, vertices);
    kind = static_cast<int>(entry.kind);
    return status_ok;
}
