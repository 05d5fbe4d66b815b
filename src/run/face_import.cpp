// Runs the mesher of one face and takes its result into the model: the vertices that the face had keep their numbers,
// new ones become model points, elements get their region. Whatever can fail is done before the model changes.

#include "run/surface_mesher.h"

#include "facemesh/patch_mesher.h"
#include "foundation/mesh_dump.h"
#include "foundation/text.h"
#include "run/smesh_build.h"
#include "sizing/cad_eval.h"
#include "sizing/cad_properties.h"
#include "sizing/process.h"

// Drops the previous mesh of a face. Where a gradation meshes again after an update of metrics at vertices, these go on
// telling what the caller wants between them: a narrow zone may lie between the vertices of the meshes that follow.
static void leave_background(dcm_face &face)
{
    const veldra_process &run = *face.model->run;
    if (run.flags & run_update && run.params.graded() && run.params.sizes.vertex_metric && !face.given)
        face.given = std::move(face.background);
    face.background.reset();
}

// ---- Import ----

// Evaluates the points embedded in the face.
static int evaluate_embedded_points(const dcm_face &face, buffer<vec3> &places)
{
    TRY(places.resize(face.embedded_points.count));
    for (int i = 0; i < places.count; i++)
        TRY(cad_eval_face_point(face.cad, face.embedded_points[i].uv, places[i]));
    return status_ok;
}

// Makes room for more vertices and elements, so that adding them cannot fail.
static int reserve(dcm_face &face, int vertices, int elements)
{
    TRY(face.points.reserve(face.points.count + vertices));
    TRY(face.mesh->uv.reserve(face.mesh->vertex_count + vertices + mesh2d_box_corners));
    TRY(face.mesh->elements.reserve(elements));
    return dcm_points_reserve(*face.model, vertices);
}

// New vertices of the face, each a new point of the model.
static int add_vertices(dcm_face &face, int count)
{
    dcm &model = *face.model;
    const int first = model.point_count();
    TRY(dcm_points_add(model, count));
    TRY(face.mesh->uv.resize(face.mesh->vertex_count + count));
    for (int i = 0; i < count; i++)
        TRY(face.points.append(first + i));
    face.mesh->vertex_count += count;
    return status_ok;
}

// Fills a new vertex, with the size that is wanted there.
static void set_vertex(dcm_face &face, int vertex, const vec2 &uv, const vec3 &xyz, const aniso_metric &size)
{
    dcm &model = *face.model;
    const int point = face.point_of(vertex);
    aniso_metric wanted = size;
    if (!model.run->params.anisotropic()) {
        wanted = {};
        wanted.size() = size.size();
    }
    model.xyz[point] = xyz;
    model.sizes[point] = model.boundary_sizes[point] = wanted;
    face.mesh->uv_of(vertex) = uv;
}

// The vertices that the mesher made; those of the face come before them.
static int new_vertex_count(const dcm_face &face, const patch_mesher_result &result)
{
    return result.vertex_count - mesh2d_box_corners - face.points.count;
}

static void set_new_vertices(dcm_face &face, const patch_mesher_result &result, int first)
{
    for (int r = first + mesh2d_box_corners; r <= result.vertex_count; r++) {
        aniso_metric size = result.sizes[r];
        const auto factor = static_cast<float>(face.working_size_factor());
        if (face.model->run->params.anisotropic())
            for (float &s : size.sizes)
                s /= factor;
        else
            size.size() /= factor;
        if (!face.model->run->params.anisotropic() && !(size.size() > 0))
            (void)print_text(stdout, "ooooooooooo %ld || %ld\n", face.id, r - 1); // for the eye, in a long log
        set_vertex(face, r - mesh2d_box_corners, result.vertices[r].uv, result.vertices[r].xyz, size);
    }
}

static void move_embedded_points(dcm_face &face, const buffer<vec3> &places)
{
    for (int i = 0; i < places.count; i++)
        face.model->xyz[face.embedded_points[i].point] = places[i];
}

static int add_box_corners(dcm_face &face, const patch_mesher_result &result)
{
    for (int r = 1; r <= mesh2d_box_corners; r++)
        TRY(face.mesh->uv.append(result.vertices[r].uv));
    return status_ok;
}

// An element of the result with local vertices: the corners of the box come after all others.
static dcm_element local_element(int vertex_count, const mesh2d_quad_entry &entry, int region)
{
    dcm_element element;
    element.kind = entry.count;
    element.region = region;
    for (int k = 0; k < entry.count; k++) {
        const int r = entry.vertices[k];
        element.vertices[k] = r > mesh2d_box_corners ? r - mesh2d_box_corners : vertex_count + r;
    }
    return element;
}

static bool is_flat(const dcm_element &t)
{
    return t.kind == 3 &&
           (t.vertices[0] == t.vertices[1] || t.vertices[1] == t.vertices[2] || t.vertices[2] == t.vertices[0]);
}

// Boundary vertices that exchanged their places in resilient mode take the new ones, and so do the ends of the edges.
static void move_boundary_vertices(dcm_face &face, const patch_mesher &mesher)
{
    const int_set &exchanged = mesher.exchanged_vertices;
    if (exchanged.count() == 0)
        return;
    face.flags |= dcm_face_boundary_moved;
    for (int id = 1; id <= exchanged.count(); id++) {
        const int r = exchanged.key(id);
        face.mesh->uv_of(r - mesh2d_box_corners) = mesher.result->vertices[r].uv;
    }
    for (dcm_edge &edge : face.edges)
        for (int end = 0; end < 2; end++) {
            const int local = face.vertex_at(edge, end);
            if (!hash_find(exchanged, local + mesh2d_box_corners))
                continue;
            buffer<dcm_edge_point> &points = edge.discretization.points;
            (end == 0 ? points[0] : points.back()).uv = face.mesh->uv_of(local);
            (end == 0 ? edge.start_moved : edge.end_moved) = 1;
        }
}

int surface_mesher_list_elements(dcm_face &face, const patch_mesher &mesher)
{
    if (!mesher.result)
        return status_error;
    const patch_mesher_result &result = *mesher.result;
    const int vertex_count = result.vertex_count - mesh2d_box_corners;
    buffer<dcm_element> &elements = face.mesh->elements;
    elements.clear();
    TRY(elements.reserve_exact(result.element_count));
    for (const bool outside : {false, true}) {
        for (int i = 1; i <= result.element_count; i++) {
            const mesh2d_quad_entry &entry = result.elements[i];
            if ((entry.kind == patch_region_outside) != outside)
                continue;
            const int region = outside                            ? dcm_region_support
                               : entry.kind == patch_region_layer ? dcm_region_layer
                                                                  : dcm_region_inside;
            const dcm_element element = local_element(vertex_count, entry, region);
            if (!is_flat(element))
                TRY(elements.append(element));
        }
        if (!outside)
            face.mesh->face_element_count = elements.count;
    }
    return status_ok;
}

static int surface_mesher_import_face_mesh(dcm_face &face, patch_mesher &mesher)
{
    if (!mesher.result)
        return status_error;
    const patch_mesher_result &result = *mesher.result;
    buffer<vec3> embedded;
    TRY(evaluate_embedded_points(face, embedded));
    const int first = face.points.count + 1, added = new_vertex_count(face, result);
    if (face.mesh->elements.empty()) // else the worker listed them
        TRY(surface_mesher_list_elements(face, mesher));
    TRY(reserve(face, added, 0));

    move_boundary_vertices(face, mesher);
    TRY(add_vertices(face, added));
    set_new_vertices(face, result, first);
    TRY(add_box_corners(face, result));
    move_embedded_points(face, embedded);
    return status_ok;
}

// ---- Import of a part ----

namespace
{

// What stays of the previous mesh: the elements outside the region that was remeshed.
struct kept_part {
    buffer<int> elements;
    buffer<int> vertices;          // those that only the elements kept bring into the new mesh
    buffer<int> local_of_previous; // previous vertex -> vertex of the new mesh, 0 when it is not there
};

} // namespace

// The vertices kept are numbered behind `last`.
static int find_kept_part(const size_background_mesh &background, int last, kept_part &kept)
{
    const buffer<dcm_element> &previous = background.mesh->elements;
    TRY(kept.local_of_previous.copy_from(background.boundary.boundary_of_previous));
    for (int t = 0; t < previous.count; t++) {
        if (previous[t].region == dcm_region_support || background.boundary.selected[t])
            continue;
        TRY(kept.elements.append(t));
        for (int k = 0; k < 3; k++)
            if (int &local = kept.local_of_previous[previous[t].vertices[k]]; !local) {
                local = ++last;
                TRY(kept.vertices.append(previous[t].vertices[k]));
            }
    }
    return status_ok;
}

// Appends the triangles of one region of a result.
static int add_triangles(dcm_face &face, const patch_mesher_result &result, uint32_t kind, int region)
{
    for (int i = 1; i <= result.element_count; i++) {
        const dcm_element element = local_element(face.mesh->vertex_count, result.elements[i], region);
        if (result.elements[i].kind == kind && element.kind == 3 && !is_flat(element))
            TRY(face.mesh->elements.append(element));
    }
    return status_ok;
}

static int surface_mesher_import_face_mesh_alt(dcm_face &face, patch_mesher &mesher)
{
    if (!mesher.result || !face.background)
        return status_error;
    const patch_mesher_result &result = *mesher.result;
    const size_background_mesh &background = *face.background;
    const dcm_face_mesh &previous = *background.mesh;
    const int first = face.points.count + 1, made = new_vertex_count(face, result);
    kept_part kept;
    buffer<vec3> embedded;
    TRY(find_kept_part(background, face.points.count + made, kept));
    TRY(evaluate_embedded_points(face, embedded));
    TRY(reserve(face, made + kept.vertices.count, result.element_count + kept.elements.count));

    // Vertex i of the region's boundary is local vertex i: those of the face come first, then the others.
    TRY(add_vertices(face, made + kept.vertices.count));
    set_new_vertices(face, result, first);
    for (const int v : kept.vertices)
        set_vertex(face, kept.local_of_previous[v], previous.uv_of(v), background.xyz[v - 1], background.sizes[v - 1]);
    TRY(add_box_corners(face, result));
    move_embedded_points(face, embedded);

    TRY(add_triangles(face, result, patch_region_second, dcm_region_inside));
    for (const int t : kept.elements) {
        dcm_element element{3, {}, dcm_region_inside};
        for (int k = 0; k < 3; k++)
            element.vertices[k] = kept.local_of_previous[previous.elements[t].vertices[k]];
        TRY(face.mesh->elements.append(element));
    }
    face.mesh->face_element_count = face.mesh->elements.count;
    return add_triangles(face, result, patch_region_outside, dcm_region_support);
}

// ---- The mesher ----

int face_mesher::make(orvel_context *on)
{
    release();
    context = on;
    mesher = patch_mesher_new(context);
    return mesher ? status_ok : status_no_memory;
}

void face_mesher::release()
{
    if (!mesher)
        return;
    (void)orvel_context_delete_attached_object(context, mesher); // or the context would delete it again
    patch_mesher_delete(mesher);
    mesher = nullptr;
}

static int compute_again(dcm_face &face, face_mesher &mesher)
{
    TRY(mesher.make(mesher.context));
    TRY(surface_mesher_set_face_params(face, *mesher.mesher));
    return patch_mesher_compute(mesher.mesher);
}

int surface_mesher_second_try(dcm_face &face, face_mesher &mesher, int status)
{
    if (status == status_no_memory)
        return status;
    if (status != status_ok && (face.flags & dcm_face_partial)) {
        face.flags &= ~dcm_face_traced;
        TRY(compute_again(face, mesher));
        face.flags |= dcm_face_traced;
        return status_ok;
    }
    if (status != status_ok || mesher.mesher->folded_count == 0 || !face.wants_full_quads())
        return status;
    face.flags |= dcm_face_some_triangles;
    face.elements = wanted_elements::mostly_quadrangles;
    face_mesher with_triangles;
    with_triangles.context = mesher.context;
    buffer<aniso_metric> wanted; // by quadrangles alone
    wanted.swap(face.mesh->wanted);
    status = compute_again(face, with_triangles);
    if (status == status_no_memory)
        return status;
    // Folded with triangles, too, or not meshed at all: quadrangles alone begin on every other point of the boundary,
    // which may cross itself only through the points between. They stay, and post-processing may still unfold them.
    if (status != status_ok || with_triangles.mesher->folded_count > 0) {
        face.flags &= ~dcm_face_some_triangles;
        face.elements = wanted_elements::quadrangles;
        face.mesh->wanted.swap(wanted);
        veldra_message_format(*face.model->run,
                              "The face with Id %ld may have elements that lie folded over: allow smaller ones there, "
                              "or more points on its edges\n",
                              cad_known_id(face.cad));
        return status_ok;
    }
    std::swap(mesher.mesher, with_triangles.mesher);
    face.mesh->elements.clear(); // those that the worker listed
    veldra_message_format(*face.model->run,
                          "The face with Id %ld gets some triangles: quadrangles alone would lie folded over there\n",
                          cad_known_id(face.cad));
    return status_ok;
}

// Counts the elements with 3 and with 4 corners apart in space. On a surface that closes in itself, as a sphere does,
// none may have when the sizes are larger than the surface.
static void count_elements(const dcm_face &face, int &triangles, int &quadrangles)
{
    const dcm_face_mesh &mesh = *face.mesh;
    triangles = quadrangles = 0;
    for (int i = 0; i < mesh.face_element_count; i++) {
        const dcm_element &element = mesh.elements[i];
        int points[4] = {0}, kept[4];
        for (int k = 0; k < element.kind; k++)
            points[k] = face.point_of(element.vertices[k]);
        const int corners = smesh_proper_corners(points, element.kind, kept);
        triangles += corners == 3;
        quadrangles += corners == 4;
    }
}

int surface_mesher_take_result(dcm_face &face, patch_mesher &mesher)
{
    dcm &model = *face.model;
    const veldra_process &run = *model.run;
    if ((mesher.flags & patch_tight_suspected) && (run.verbose >= 5 || run.debug))
        veldra_message_format(*model.run, "Tight UVs suspected on patch with Id %ld\n", cad_known_id(face.cad));
    if (mesher.flags & patch_surface_failed)
        veldra_message_format(*model.run,
                              "The surface of the face with Id %ld fails at some places: elements may be too large "
                              "there\n",
                              cad_known_id(face.cad));
    if (mesher.stopped_rows > 0)
        veldra_message_format(*model.run,
                              "The boundary layers of the face with Id %ld end at %ld places before their full "
                              "thickness\n",
                              cad_known_id(face.cad), mesher.stopped_rows);
    TRY(face.flags & dcm_face_partial ? surface_mesher_import_face_mesh_alt(face, mesher)
                                      : surface_mesher_import_face_mesh(face, mesher));
    const int boundary = surface_mesher_check_boundary(face);
    int triangles, quadrangles;
    count_elements(face, triangles, quadrangles);
    if (boundary != status_ok || triangles + quadrangles == 0) {
        veldra_message_format(*model.run,
                              boundary == status_ok
                                  ? "Nothing remains of the face with Id %ld: its sizes are too large\n"
                                  : "The boundary of the face with Id %ld is not closed\n",
                              cad_known_id(face.cad));
        return boundary == status_no_memory ? boundary : status_error;
    }
    if (triangles > 0 && face.wants_full_quads() && face.layer_count() == 0)
        veldra_message_format(*model.run, "The face with Id %ld keeps %ld triangles among its quadrangles\n",
                              cad_known_id(face.cad), triangles);
    (mesher.structured_kept ? model.structured_faces : model.other_faces)++;
    leave_background(face);
    return status_ok;
}

static int mesh_face(dcm_face &face)
{
    face_mesher mesher;
    TRY(mesher.make(face.model->run->context));
    TRY(surface_mesher_set_face_params(face, *mesher.mesher));
    TRY(surface_mesher_second_try(face, mesher, patch_mesher_compute(mesher.mesher)));
    return surface_mesher_take_result(face, *mesher.mesher);
}

// ---- A face that is one element ----

static int surface_mesher_mesh_imposed_face(dcm_face &face)
{
    const int sides = face.edges.count;
    if ((sides != 3 && sides != 4) || face.uv_extremity_map.count() != sides)
        return status_error;
    // The corners in the order of their numbers, then in the order of the loop. Points inside the edges are left out.
    int corners[4] = {0};
    for (int i = 0; i < sides; i++)
        corners[i] = face.uv_extremity_map.value(i + 1);
    if (sides == 4) {
        bool joined[3] = {false, false, false}; // each of the first three to the last one
        for (const dcm_edge &edge : face.edges) {
            const int a = hash_find(face.uv_extremity_map, edge.uv_extremities[0]);
            const int b = hash_find(face.uv_extremity_map, edge.uv_extremities[1]);
            if (std::max(a, b) == 4 && a != b)
                joined[std::min(a, b) - 1] = true;
        }
        if (joined[0] && joined[1])
            std::rotate(corners + 1, corners + 3, corners + 4); // 1 4 2 3
        else if (joined[1] && joined[2])
            std::swap(corners[2], corners[3]); // 1 2 4 3
    }
    double area = 0;
    for (int i = 0; i < sides; i++)
        area += cross(face.mesh->uv_of(corners[i]), face.mesh->uv_of(corners[(i + 1) % sides]));
    if (!(area > 0))
        std::reverse(corners, corners + sides);

    dcm_element element;
    element.kind = sides;
    std::copy(corners, corners + sides, element.vertices);
    element.region = dcm_region_inside;
    TRY(face.mesh->elements.append(element));
    face.mesh->face_element_count = 1;
    return status_ok;
}

// ---- One face ----

int surface_mesher_mesh_face(dcm_face &face)
{
    int32_t imposed = 0;
    TRY(orvel_cad_face_geometry_is_imposed(face.cad, &imposed));
    const int status = imposed ? surface_mesher_mesh_imposed_face(face) : mesh_face(face);
    leave_background(face);
    return status;
}

// ---- Dump ----

int surface_mesher_dump_face_mesh(dcm_face &face, const char *prefix)
{
    const dcm_face_mesh &mesh = *face.mesh;
    int triangles = 0;
    for (int i = 0; i < mesh.face_element_count; i++)
        triangles += mesh.elements[i].kind == 3;
    for (const bool in_space : {false, true}) {
        mesh_dump dump;
        TRY(dump.begin(face.model->run->context, mesh.vertex_count, 0, triangles, mesh.face_element_count - triangles));
        for (int i = 0; i < mesh.vertex_count; i++) {
            const vec3 place = in_space ? face.model->xyz[face.points[i]] : vec3{mesh.uv[i].x, mesh.uv[i].y, 0};
            TRY(orvel_mesh_set_vertex_coordinates(dump.mesh, i + 1, place.data()));
        }
        int counts[2] = {0, 0}; // written: triangles, quadrangles
        for (int i = 0; i < mesh.face_element_count; i++) {
            const dcm_element &element = mesh.elements[i];
            TRY(element.kind == 3 ? orvel_mesh_set_triangle_vertices(dump.mesh, ++counts[0], element.vertices)
                                  : orvel_mesh_set_quadrangle_vertices(dump.mesh, ++counts[1], element.vertices));
        }
        TRY(dump.write(in_space ? "%s.xyz.%05ld.mesh" : "%s.uv.%05ld.mesh", prefix, face.id));
    }
    return status_ok;
}
