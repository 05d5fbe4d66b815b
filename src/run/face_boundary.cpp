// The boundary of one face on its way to the face mesher. The points of the face's edges become the first vertices of a
// new face mesh; an end of an edge is known by its place in the parameter plane, so that edges that meet there share a
// vertex, while the two images of a seam point stay apart.

#include "run/surface_mesher.h"

#include "facemesh/patch_mesher.h"
#include "foundation/geometry.h"
#include "foundation/mesh_dump.h"
#include "foundation/text.h"
#include "linemesh/line_mesher.h"
#include "run/face_segments.h"
#include "sizing/cad_properties.h"
#include "sizing/process.h"
#include "sizing/size_background.h"
#include "sizing/size_callbacks.h"
#include "sizing/size_face.h"

// ---- Preparation ----

// Appends the points that an edge brings to its face. An edge number above 0 asks for the trace too: where every point
// and segment comes from.
static int gather(dcm_face &face, dcm_edge &edge, int edge_number)
{
    dcm_face_mesh &mesh = *face.mesh;
    const buffer<dcm_edge_point> &points = edge.discretization.points;
    buffer<int> &local_vertices = edge.discretization.local_vertices;
    if (edge_number) {
        local_vertices.clear();
        TRY(local_vertices.resize(points.count + 1));
    }
    int previous = 0;
    for (int j = 0; j < points.count; j++) {
        const bool is_end = j == 0 || j == points.count - 1;
        const int extremity = is_end ? edge.uv_extremities[j == 0 ? 0 : 1] : 0;
        const int *known = is_end ? hash_value(face.uv_extremity_map, extremity) : nullptr;
        int local = known ? *known : 0;
        if (!known) {
            TRY(face.points.append(edge.points[j]));
            TRY(mesh.uv.append(points[j].uv));
            local = ++mesh.vertex_count;
            mesh.boundary_point_count++;
            if (is_end)
                TRY(hash_stored(hash_set(face.uv_extremity_map, extremity, local)));
            if (edge_number) {
                local_vertices[j + 1] = local;
                TRY(mesh.trace.append({edge_number, j + 1, extremity}));
            }
        }
        if (edge_number && j > 0)
            TRY(hash_stored(hash_set(mesh.segment_edge, {previous, local}, edge_number)));
        previous = local;
    }
    return status_ok;
}

static int surface_mesher_gather_edge_points(dcm_face &face, dcm_edge &edge)
{
    return gather(face, edge, 0);
}

static int surface_mesher_gather_edge_points_traced(dcm_face &face, dcm_edge &edge, int edge_number)
{
    return gather(face, edge, edge_number);
}

int surface_mesher_prepare_face(dcm_face &face)
{
    if (face.edges.empty())
        return status_no_memory; // what callers know a face without edges by
    int count = face.embedded_points.count;
    for (const dcm_edge &edge : face.edges)
        count += edge.discretization.points.count;
    const bool traced = (face.flags & dcm_face_traced) || face.model->run->optimise_meshflow;

    face.mesh = owned<dcm_face_mesh>::make();
    if (!face.mesh)
        return status_no_memory;
    dcm_face_mesh &mesh = *face.mesh;
    face.points.clear();
    TRY(face.points.reserve(count));
    TRY(mesh.uv.reserve(count));
    face.uv_extremity_map = id_map();
    TRY(hash_resize(face.uv_extremity_map, 2 * face.edges.count, 2 * face.edges.count));
    if (traced) {
        TRY(mesh.trace.reserve(count));
        TRY(hash_resize(mesh.segment_edge, std::max(1, count), count));
    }
    for (int k = 0; k < face.edges.count; k++)
        TRY(traced ? surface_mesher_gather_edge_points_traced(face, face.edges[k], k + 1)
                   : surface_mesher_gather_edge_points(face, face.edges[k]));
    for (const dcm_face_point &embedded : face.embedded_points) {
        TRY(face.points.append(embedded.point));
        TRY(mesh.uv.append(embedded.uv));
        mesh.vertex_count++;
        mesh.embedded_point_count++;
    }
    return status_ok;
}

// ---- Export ----

static int segment_count(const dcm_face &face)
{
    int count = 0;
    for (const dcm_edge &edge : face.edges)
        count += edge.discretization.points.count - 1;
    return count;
}

// Whether every other point of an edge lies elements away from the chord between its neighbours, as a few points
// required on a circle do.
static bool leaves_chords(const dcm_face &face, const dcm_edge &edge)
{
    constexpr double most = 2; // times the size wanted
    const dcm &model = *face.model;
    const int directions = model.run->params.anisotropic() ? 3 : 1;
    for (int i = 1; i + 1 < edge.points.count; i += 2) {
        const int middle = edge.points[i];
        const float *sizes = model.sizes[middle].sizes, size = *std::min_element(sizes, sizes + directions);
        double t;
        if (point_segment_dist2(model.xyz[middle], model.xyz[edge.points[i - 1]], model.xyz[edge.points[i + 1]], t) >
            most * most * size * size)
            return true;
    }
    return false;
}

// Whether quadrangles alone can fill the face. They come from a mesh on a boundary with half as many segments, whose
// middles return when its elements are cut. So every edge needs an even number of segments near their chords, and the
// halved boundary must not cross itself and still enclose something: no closed edge of fewer than 3 segments, no two
// edges of 1 segment between the same ends, and no fewer than 3 segments in all, as on a sphere cut open from pole to
// pole.
static int allows_full_quads(const dcm_face &face, bool &allowed)
{
    const bool crosses = face.model->run->lines->faces[face.index].flags & line_face_pair_crossings;
    pair_hash single; // ends of the edges that become 1 segment
    TRY(hash_resize(single, face.edges.count, face.edges.count));
    allowed = false;
    if (crosses || (face.flags & dcm_face_some_triangles))
        return status_ok;
    int enclosing = 0; // segments that have a length
    for (const dcm_edge &edge : face.edges) {
        const int segments = edge.discretization.points.count - 1;
        const bool stays_whole = edge.flags & dcm_edge_degenerated;
        const int halved = stays_whole ? segments : segments / 2;
        const int *ends = edge.uv_extremities;
        if ((segments % 2 == 1 && !stays_whole) || (ends[0] == ends[1] && halved < 3) || leaves_chords(face, edge))
            return status_ok;
        enclosing += stays_whole ? 0 : halved;
        if (halved > 1)
            continue;
        const int known = single.count();
        const int id = hash_insert(single, {ends[0], ends[1]});
        TRY(hash_stored(id));
        if (id <= known)
            return status_ok;
    }
    allowed = enclosing > 2;
    return status_ok;
}

static int asks_for_full_quads(const dcm_face &face, bool &asked)
{
    const veldra_process &run = *face.model->run;
    asked = std::strcmp(run.element_code, "q1.1") == 0;
    return run.element_generation ? cad_wants_full_quads(run.element_generation, face.id, asked) : status_ok;
}

// A face that can't be made of quadrangles alone gets some triangles, as long as its boundary stays as it is.
static int decide_on_full_quads(dcm_face &face)
{
    bool asked = false, allowed = false;
    TRY(asks_for_full_quads(face, asked));
    if (!asked)
        return status_ok;
    TRY(allows_full_quads(face, allowed));
    if (!allowed && face.wants_full_quads()) {
        const char *text = "The pure quadrilateral meshing specification of face with id %ld cannot be fullfilled due "
                           "to incompatible required discretization specification\n";
        surface_mesher_report(face, 5322, text);
        veldra_message_format(*face.model->run, text, cad_known_id(face.cad));
    }
    face.elements = allowed ? wanted_elements::quadrangles : wanted_elements::mostly_quadrangles;
    return status_ok;
}

// The size that the mesher gets for a boundary vertex, and the one wanted there.
static int boundary_size(dcm_face &face, int local, aniso_metric &wanted, aniso_metric &size)
{
    const dcm &model = *face.model;
    const veldra_params &params = model.run->params;
    const bool anisotropic = params.anisotropic();
    // With a gradation the sizes of curves and corners reach into the face from the first pass on.
    const bool by_rules = !params.graded() && !model.run->sizes_come_from_points();
    const int point = face.point_of(local);
    size_place place{face, face.mesh->uv_of(local), &model.xyz[point]};
    int in_layer = 0;
    wanted = model.sizes[point];
    if (by_rules) {
        TRY(anisotropic ? size_place_metric(place, in_layer, wanted) : size_place_iso(place, wanted.size()));
    } else if (model.run->flags & run_update && !(model.run->flags & run_graded)) {
        TRY(size_place_update(place, wanted));
        if (!anisotropic)
            wanted.size() = size_lower_to_show_shape(face, wanted.size());
    }
    size = wanted;
    for (int i = 0; i < (anisotropic ? 3 : 1); i++)
        size.sizes[i] *= static_cast<float>(face.working_size_factor());
    if (by_rules && !anisotropic)
        size.size() = size_destructure(face, size.size());
    return status_ok;
}

int surface_mesher_export_boundary(dcm_face &face, patch_mesher &mesher)
{
    dcm &model = *face.model;
    TRY(decide_on_full_quads(face));
    TRY(patch_mesher_set_vertex_count(&mesher, face.points.count));
    patch_mesher_boundary &boundary = *mesher.boundary;
    buffer<aniso_metric> &wanted = face.mesh->wanted;
    TRY(wanted.resize(face.points.count));
    for (int local = 1; local <= face.points.count; local++) {
        const int point = face.point_of(local);
        boundary.vertices[local] = {face.mesh->uv_of(local), model.xyz[point], point + 1, 0};
        TRY(boundary_size(face, local, wanted[local - 1], boundary.sizes[local]));
    }
    if (mesher.resilient_mode)
        for (int id = 1; id <= face.uv_extremity_map.count(); id++)
            boundary.vertices[face.uv_extremity_map.value(id)].flags = patch_vertex_movable;

    TRY(patch_mesher_set_edge_count(&mesher, segment_count(face)));
    int segment = 0;
    return for_each_segment(face, [&](const dcm_edge &edge, int edge_number, int start, int end) -> int {
        if (start == end) {
            veldra_message_format(*model.run, "Wrong CAD specifications for face %ld\n", cad_known_id(face.cad));
            return status_error;
        }
        patch_mesher_edge &out = boundary.edges[++segment];
        out.vertices[0] = start;
        out.vertices[1] = end;
        out.flags = (edge.flags & dcm_edge_both_sides ? patch_edge_internal : 0) |
                    (edge.flags & dcm_edge_degenerated ? patch_edge_degenerate : 0);
        out.reference = edge.id;
        out.second_reference = edge_number;
        return status_ok;
    });
}

// ---- Export of a part ----

// How the mesher treats a segment of the region to remesh: the region is its second one, the rest of the face its
// first.
static uint32_t segment_kind(int flags)
{
    if (!(flags & background_edge_border))
        return 0;
    if (!(flags & background_edge_segment))
        return mesh2d_kind_inside_second;
    if (flags & background_edge_degenerate)
        return mesh2d_kind_outside_second_degenerate;
    return flags & background_edge_property ? mesh2d_kind_inside_both : mesh2d_kind_outside_second;
}

int surface_mesher_export_boundary_alt(dcm_face &face, patch_mesher &mesher)
{
    TRY(size_background_mesh_boundary(face));
    const dcm &model = *face.model;
    const size_background_mesh &background = *face.background;
    const size_background_boundary &region = background.boundary;

    TRY(patch_mesher_set_vertex_count(&mesher, region.vertices.count));
    patch_mesher_boundary &boundary = *mesher.boundary;
    buffer<aniso_metric> &wanted = face.mesh->wanted;
    TRY(wanted.resize(face.points.count));
    for (const size_background_vertex &vertex : region.vertices) {
        patch_mesher_vertex &out = boundary.vertices[vertex.number];
        if (vertex.current) {
            const int point = face.point_of(vertex.current);
            out.uv = face.mesh->uv_of(vertex.current);
            out.xyz = model.xyz[point];
            out.reference = point + 1;
            boundary.sizes[vertex.number] = wanted[vertex.current - 1] = model.sizes[point];
        } else {
            out.uv = background.mesh->uv_of(vertex.previous);
            out.xyz = background.xyz[vertex.previous - 1];
            boundary.sizes[vertex.number] = background.sizes[vertex.previous - 1];
        }
    }

    TRY(patch_mesher_set_edge_count(&mesher, region.edges.count));
    for (int i = 0; i < region.edges.count; i++) {
        const size_background_edge &edge = region.edges[i];
        patch_mesher_edge &out = boundary.edges[i + 1];
        out.vertices[0] = edge.vertices[0];
        out.vertices[1] = edge.vertices[1];
        out.flags = (edge.flags & background_edge_property ? patch_edge_internal : 0) |
                    (edge.flags & background_edge_degenerate ? patch_edge_degenerate : 0);
        out.kind = segment_kind(edge.flags);
        out.reference = edge.edge_id;
        out.second_reference = edge.face_edge;
    }
    return status_ok;
}

// ---- Dump ----

int surface_mesher_dump_face_boundary(dcm_face &face, const char *prefix)
{
    mesh_dump dump;
    TRY(dump.begin(face.model->run->context, face.points.count, segment_count(face), 0, 0));
    for (int i = 0; i < face.points.count; i++) {
        const vec3 flat{face.mesh->uv[i].x, face.mesh->uv[i].y, 0};
        TRY(orvel_mesh_set_vertex_coordinates(dump.mesh, i + 1, flat.data()));
    }
    int segment = 0;
    const int status = for_each_segment(face, [&](const dcm_edge &edge, int, int start, int end) -> int {
        const int32_t ends[2] = {start, end};
        segment++;
        TRY(orvel_mesh_set_edge_vertices(dump.mesh, segment, ends));
        return orvel_mesh_set_edge_tag(dump.mesh, segment, edge.id);
    });
    TRY(status);
    return dump.write("%s.uv.%05ld.mesh", prefix, face.id);
}
