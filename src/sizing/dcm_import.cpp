// Reads the caller's CAD into the model of a run: faces with their edges and embedded points, polygonal faces, free
// wires, and one model point for every CAD vertex.
#include "sizing/boundary_layer.h"
#include "sizing/cad_eval.h"
#include "sizing/cad_properties.h"
#include "sizing/dcm.h"
#include "sizing/dcm_specs.h"
#include "sizing/process.h"
#include "sizing/size_face.h"
#include "sizing/size_threads.h"

#include <algorithm>

int dcm_points_resize(dcm &model, int count)
{
    TRY(dcm_points_reserve(model, count - model.point_count()));
    return dcm_for_each_point_array(model, [&](auto &array) { return array.resize(count); }); // nothing fails any more
}

int dcm_points_add(dcm &model, int count)
{
    TRY(dcm_points_reserve(model, count));
    const int wanted = model.point_count() + count;
    TRY(dcm_for_each_point_array(model, [&](auto &array) { return array.resize_for_overwrite(wanted); }));
    std::fill_n(model.point_flags.end() - count, count, 0u);
    return status_ok;
}

int dcm_points_reserve(dcm &model, int more)
{
    if (more <= 0)
        return status_ok;
    if (more > INT32_MAX - model.point_count())
        return status_no_memory;
    const int count = model.point_count() + more;
    return dcm_for_each_point_array(model, [&](auto &array) { return array.reserve(count); });
}

void dcm_mark_faces_of_flagged_edges(dcm &model)
{
    for (int id = 1; id <= model.curve_count(); id++)
        for (const int_pair &use : multimap_items_of_id(model.curves, id)) {
            if (!(dcm_edge_of(model, use).flags & dcm_edge_remesh))
                break;
            model.faces[use.a].flags |= dcm_face_to_mesh;
        }
}

static void widen(const vec3 &point, vec3 &min, vec3 &max)
{
    for (int i = 0; i < 3; i++) {
        min[i] = std::min(min[i], point[i]);
        max[i] = std::max(max[i], point[i]);
    }
}

// Chord lengths along a polyline.
static int measure(const vec3 *points, int count, buffer<double> &lengths)
{
    TRY(lengths.reserve_exact(count));
    TRY(lengths.resize(count));
    lengths[0] = 0;
    for (int i = 1; i < count; i++)
        lengths[i] = lengths[i - 1] + length(points[i] - points[i - 1]);
    return status_ok;
}

static int one_or_minus_one(int value)
{
    return value == 1 || value == -1 ? value : 0;
}

// ---- Faces ----

// Borrows the support polyline of an edge, and widens the boxes of its face by it.
static int import_support(dcm_face &face, dcm_edge &edge)
{
    const double *uv = nullptr, *xyz = nullptr;
    TRY(orvel_cad_edge_get_support_vertices(edge.cad, &edge.support_count, &edge.support_t, &uv, &xyz));
    if (edge.support_count < 2 || !edge.support_t || !uv || !xyz)
        return status_error;
    edge.support_uv = reinterpret_cast<const vec2 *>(uv);
    edge.support_xyz = reinterpret_cast<const vec3 *>(xyz);
    TRY(measure(edge.support_xyz, edge.support_count, edge.support_length));
    for (int i = 0; i < edge.support_count; i++) {
        widen(edge.support_xyz[i], face.min, face.max);
        const vec2 &at = edge.support_uv[i];
        face.uv_min = {std::min(face.uv_min.x, at.x), std::min(face.uv_min.y, at.y)};
        face.uv_max = {std::max(face.uv_max.x, at.x), std::max(face.uv_max.y, at.y)};
    }
    return status_ok;
}

static int dcm_edge_init(dcm_face &face, dcm_edge &edge, orvel_cad_edge *cad)
{
    if (!cad)
        return status_error;
    edge.face = &face;
    edge.cad = cad;
    TRY(orvel_cad_edge_get_id(cad, &edge.id));
    TRY(orvel_cad_edge_get_extremities(cad, &edge.vertex_ids[0], &edge.vertex_ids[1]));
    TRY(orvel_cad_edge_get_uv_extremities(cad, &edge.uv_extremities[0], &edge.uv_extremities[1]));
    TRY(import_support(face, edge));

    int32_t coorientation = 0, degenerated = 0, internal = 0, is_free = 0;
    TRY(orvel_cad_edge_get_coorientation(cad, &coorientation));
    TRY(orvel_cad_edge_get_degenerated(cad, &degenerated));
    TRY(orvel_cad_edge_query_property(cad, cad_edge_internal, &internal));
    TRY(orvel_cad_edge_query_property(cad, cad_edge_free, &is_free));
    edge.coorientation = one_or_minus_one(coorientation);
    edge.flags = dcm_edge_remesh | (degenerated ? dcm_edge_degenerated : 0) | (internal ? dcm_edge_both_sides : 0) |
                 (is_free ? dcm_edge_unsized : 0);
    return status_ok;
}

static int import_embedded_points(dcm_face &face)
{
    int32_t count = 0;
    TRY(orvel_cad_face_get_point_count(face.cad, &count));
    TRY(face.embedded_points.reserve_exact(count));
    for (int i = 1; i <= count; i++) {
        dcm_face_point point;
        point.face = &face;
        TRY(orvel_cad_face_get_point(face.cad, i, &point.cad));
        if (!point.cad)
            return status_error;
        TRY(orvel_cad_point_get_id(point.cad, &point.id));
        TRY(orvel_cad_point_get_uv(point.cad, point.uv.data()));
        TRY(face.embedded_points.append(point));
    }
    return status_ok;
}

void dcm_cross_face(const dcm_face &face, double v, double &low, double &high)
{
    low = INFINITY;
    high = -INFINITY;
    for (const dcm_edge &edge : face.edges)
        for (int k = 1; k < edge.support_count; k++) {
            const vec2 &a = edge.support_uv[k - 1], &b = edge.support_uv[k];
            if ((a.y > v) == (b.y > v))
                continue;
            const double u = a.x + (v - a.y) / (b.y - a.y) * (b.x - a.x);
            low = std::min(low, u);
            high = std::max(high, u);
        }
}

// Measures the derivatives of the surface at places all over the face: it may be a slanted strip of its uv box, beside
// which the surface has any shape. Places where it can't be evaluated are left out.
static void dcm_face_sample_surface(dcm_face &face)
{
    constexpr int samples = 49; // in each direction
    constexpr double step = 0.02;
    const veldra_process &run = *face.model->run;
    dcm_surface_measures m;
    double min[3] = {INFINITY, INFINITY, INFINITY}, max[3] = {-INFINITY, -INFINITY, -INFINITY};
    int count = 0;
    for (int j = 1; j <= samples; j++) {
        const double v = face.uv_min.y + j * step * face.uv_extent.y;
        double low, high;
        dcm_cross_face(face, v, low, high);
        for (int i = 1; i <= samples && low <= high; i++) {
            const vec2 uv{low + i * step * (high - low), v};
            vec3 point, su, sv, second[3];
            if (cad_eval_face_surface(face.cad, uv, &point, &su, &sv, &second[0], &second[1], &second[2]) != 0)
                continue;
            count++;
            m.du2 += length2(su);
            m.dv2 += length2(sv);
            double squared[3];
            for (int k = 0; k < 3; k++) {
                squared[k] = length2(second[k]);
                min[k] = std::min(min[k], squared[k]);
                max[k] = std::max(max[k], squared[k]);
            }
            m.duu2 += squared[0];
            m.duv2 += squared[1];
            m.dvv2 += squared[2];
        }
    }
    face.measures = {};
    if (count == 0)
        return;
    if (run.tight_uv_mode) {
        face.measures.du2 = m.du2 / count;
        face.measures.dv2 = m.dv2 / count;
    }
    if (run.params.geometric_mode != size_mode_none) {
        face.measures.duu2 = m.duu2 / count;
        face.measures.duv2 = m.duv2 / count;
        face.measures.dvv2 = m.dvv2 / count;
        face.measures.duu2_spread = max[0] - min[0];
        face.measures.duv2_spread = max[1] - min[1];
        face.measures.dvv2_spread = max[2] - min[2];
    }
}

// Reads the edges of a face; its boxes are those of their support points.
static int import_edges(dcm_face &face)
{
    int32_t edge_count = 0;
    TRY(orvel_cad_face_get_edge_count(face.cad, &edge_count));
    if (edge_count < 1) {
        veldra_message_format(*face.model->run, "The face with id %ld has no edges\n", cad_known_id(face.cad));
        return status_error;
    }
    TRY(face.edges.make(edge_count));

    int_set edge_ids;
    TRY(hash_resize(edge_ids, edge_count, edge_count));
    face.min = {INFINITY, INFINITY, INFINITY};
    face.max = -face.min;
    face.uv_min = {INFINITY, INFINITY};
    face.uv_max = -face.uv_min;
    for (int i = 0; i < edge_count; i++) {
        orvel_cad_edge *cad = nullptr;
        TRY(orvel_cad_face_get_edge(face.cad, i + 1, &cad));
        TRY(dcm_edge_init(face, face.edges[i], cad));
        const dcm_edge &edge = face.edges[i];
        if (edge.flags & dcm_edge_both_sides)
            face.flags |= dcm_face_both_sides;
        if (hash_find(edge_ids, edge.id))
            face.flags |= dcm_face_seam;
        else
            TRY(hash_stored(hash_insert(edge_ids, edge.id)));
    }
    face.extent = face.max - face.min;
    face.diagonal = length(face.extent);
    face.uv_extent = face.uv_max - face.uv_min;
    face.uv_diagonal = length(face.uv_extent);
    return status_ok;
}

// Changes nothing but the face.
static int import_face(dcm &model, int index)
{
    dcm_face &face = model.faces[index];
    int32_t orientation = 0;
    face.model = &model;
    face.index = index;
    TRY(orvel_cad_get_face(model.cad, index + 1, &face.cad));
    if (!face.cad)
        return status_error;
    TRY(orvel_cad_face_get_id(face.cad, &face.id));
    TRY(orvel_cad_face_get_orientation(face.cad, &orientation));
    face.orientation = one_or_minus_one(orientation);
    TRY(import_edges(face));
    TRY(import_embedded_points(face));
    if (model.run->tight_uv_mode || model.run->params.geometric_mode != size_mode_none)
        dcm_face_sample_surface(face);
    face.flags |= dcm_face_to_mesh;
    return status_ok;
}

// The edges of all faces together: the curve table has a bucket for each, since one face may have very many.
static int count_face_edges(orvel_cad *cad, int face_count, int &edge_count)
{
    edge_count = 0;
    for (int i = 1; i <= face_count; i++) {
        orvel_cad_face *face = nullptr;
        int32_t count = 0;
        TRY(orvel_cad_get_face(cad, i, &face));
        if (!face)
            return status_error;
        TRY(orvel_cad_face_get_edge_count(face, &count));
        edge_count += count;
    }
    return status_ok;
}

// A face may be one given element, too.
static int find_fixed_sides(dcm &model, const dcm_face &face)
{
    int32_t fixed = 0;
    TRY(orvel_cad_face_geometry_is_imposed(face.cad, &fixed));
    for (const dcm_edge &edge : face.edges)
        if (fixed)
            TRY(hash_stored(hash_insert(model.fixed_sides, edge.id)));
    return status_ok;
}

// Makes a face known to the model, with what this knows of its edges.
static int enter_face(dcm &model, dcm_face &face)
{
    widen(face.min, model.min, model.max);
    widen(face.max, model.min, model.max);
    for (int i = 0; i < face.edges.count; i++) {
        dcm_edge &edge = face.edges[i];
        orvel_dcad_edge_discretization *imposed = nullptr;
        TRY(hash_stored(multimap_insert(model.curves, edge.id, {face.index, i})));
        if (model.dcad)
            TRY(orvel_dcad_query_edge_discretization(model.dcad, edge.cad, &imposed));
        if (imposed) {
            edge.flags |= dcm_edge_imposed;
            model.flags |= dcm_imposed;
        }
    }
    return find_fixed_sides(model, face);
}

static int import_faces(dcm &model)
{
    int32_t count = 0;
    int edge_count = 0;
    TRY(orvel_cad_get_face_count(model.cad, &count));
    if (count == 0)
        return status_ok;
    TRY(count_face_edges(model.cad, count, edge_count));
    TRY(multimap_init(model.curves, std::max(count, edge_count), edge_count, 2, 1));
    TRY(model.faces.make(count));
    TRY(size_in_parallel(*model.run, model.run->params.thread_safe, count,
                         [&](int i) { return import_face(model, i); }));
    for (dcm_face &face : model.faces)
        TRY(enter_face(model, face));
    return status_ok;
}

// ---- Polygonal faces and wires ----

static int import_polygonal_faces(dcm &model)
{
    constexpr int slots = 4;
    int32_t count = 0;
    TRY(orvel_cad_get_polygonal_face_count(model.cad, &count));
    if (count == 0)
        return status_ok;
    TRY(model.polygonal_faces.reserve_exact(count));
    for (int i = 1; i <= count; i++) {
        dcm_polygonal_face face;
        int32_t edge_ids[slots] = {0};
        TRY(orvel_cad_get_polygonal_face(model.cad, i, &face.cad));
        if (!face.cad)
            return status_error;
        TRY(orvel_cad_polygonal_face_get_id(face.cad, &face.id));
        TRY(orvel_cad_polygonal_face_get_side_count(face.cad, &face.side_count));
        if (face.side_count < 3 || face.side_count > slots)
            return status_error;
        TRY(orvel_cad_polygonal_face_get_edges_ids(face.cad, edge_ids));
        TRY(orvel_cad_polygonal_face_get_points_ids(face.cad, face.point_ids));
        TRY(orvel_cad_polygonal_face_get_points_tags(face.cad, face.tags));
        TRY(orvel_cad_polygonal_face_get_points_required_properties(face.cad, face.required));
        TRY(orvel_cad_polygonal_face_get_points_corner_properties(face.cad, face.corners));
        for (int k = 0; k < face.side_count; k++)
            TRY(hash_stored(hash_insert(model.fixed_sides, edge_ids[k])));
        TRY(model.polygonal_faces.append(face));
    }
    return status_ok;
}

static int import_wire(dcm &model, int index)
{
    dcm_wire &wire = model.wires[index];
    wire.model = &model;
    TRY(orvel_cad_get_wire(model.cad, index + 1, &wire.cad));
    if (!wire.cad)
        return status_error;
    TRY(orvel_cad_wire_get_id(wire.cad, &wire.id));
    TRY(orvel_cad_wire_get_extremities(wire.cad, &wire.vertex_ids[0], &wire.vertex_ids[1]));
    const double *xyz = nullptr;
    TRY(orvel_cad_wire_get_support_vertices(wire.cad, &wire.support_count, &wire.support_t, &xyz));
    if (wire.support_count < 2 || !wire.support_t || !xyz)
        return status_error;
    wire.support_xyz = reinterpret_cast<const vec3 *>(xyz);
    TRY(measure(wire.support_xyz, wire.support_count, wire.support_length));
    for (int i = 0; i < wire.support_count; i++)
        widen(wire.support_xyz[i], model.min, model.max);
    wire.flags = dcm_wire_remesh;
    if (model.dcad) {
        orvel_dcad_wire_discretization *imposed = nullptr;
        TRY(orvel_dcad_query_wire_discretization(model.dcad, wire.cad, &imposed));
        if (imposed) {
            wire.flags |= dcm_wire_imposed;
            model.flags |= dcm_imposed;
        }
    }
    return status_ok;
}

static int import_wires(dcm &model)
{
    int32_t count = 0;
    TRY(orvel_cad_get_wire_count(model.cad, &count));
    TRY(model.wires.make(count));
    for (int i = 0; i < count; i++)
        TRY(import_wire(model, i));
    return status_ok;
}

// ---- Model points of the CAD vertices ----

// Gives a CAD vertex or embedded point the next number when it is met first.
static int number_vertex(dcm &model, id_map &numbers, int id, int &point)
{
    if (const int *known = hash_value(numbers, id)) {
        point = *known;
        return status_ok;
    }
    point = model.vertex_points.count;
    dcm_vertex_point vertex{};
    vertex.id = id;
    TRY(model.vertex_points.append(vertex));
    return hash_stored(hash_set(numbers, id, point));
}

static int dcm_number_vertex_points(dcm &model)
{
    id_map numbers;
    const int room = std::max(model.curve_count() + 2 * model.wires.count, 11);
    TRY(hash_resize(numbers, room, room));
    for (dcm_face &face : model.faces) {
        for (dcm_edge &edge : face.edges)
            for (int i = 0; i < 2; i++)
                TRY(number_vertex(model, numbers, edge.vertex_ids[i], edge.vertex_points[i]));
        for (dcm_face_point &point : face.embedded_points)
            TRY(number_vertex(model, numbers, point.id, point.point));
    }
    for (dcm_polygonal_face &face : model.polygonal_faces)
        for (int i = 0; i < face.side_count; i++)
            TRY(number_vertex(model, numbers, face.point_ids[i], face.points[i]));
    for (dcm_wire &wire : model.wires)
        for (int i = 0; i < 2; i++)
            TRY(number_vertex(model, numbers, wire.vertex_ids[i], wire.vertex_points[i]));

    TRY(dcm_points_resize(model, model.vertex_points.count));
    for (const dcm_polygonal_face &face : model.polygonal_faces) {
        vec3 corners[4];
        TRY(orvel_cad_polygonal_face_get_points_coordinates(face.cad, corners[0].data()));
        for (int i = 0; i < face.side_count; i++)
            model.xyz[face.points[i]] = corners[i];
    }
    for (const dcm_face &face : model.faces)
        for (const dcm_face_point &point : face.embedded_points)
            TRY(cad_eval_face_point(face.cad, point.uv, model.xyz[point.point]));
    return status_ok;
}

// ---- The whole ----

// By the code of the run, which is none of these when a map tells it for each face.
static wanted_elements elements_of_run(const veldra_process &run)
{
    for (const wanted_elements e : {wanted_elements::mostly_quadrangles, wanted_elements::quadrangles})
        if (std::strcmp(run.element_code, element_codes[static_cast<int>(e)]) == 0)
            return e;
    return wanted_elements::triangles;
}

static int read_elements(dcm &model)
{
    veldra_process &run = *model.run;
    orvel_element_generation_fn function = nullptr;
    void *data = nullptr;
    if (run.element_generation) {
        TRY(orvel_element_generation_map_get_function(run.element_generation, &function));
        TRY(orvel_element_generation_map_get_user_data(run.element_generation, &data));
        if (!function)
            return status_error;
    }
    for (dcm_face &face : model.faces) {
        face.elements = elements_of_run(run);
        if (function) {
            int32_t answer = -1;
            TRY(function(face.id, &answer, data));
            if (answer < 0 || answer >= static_cast<int32_t>(std::size(element_codes))) {
                veldra_message_emit(run, 0, "Error : unknown element type required\n");
                return status_error;
            }
            face.elements = static_cast<wanted_elements>(answer);
        }
        face.coarsest = size_to_show_shape(face);
    }
    return status_ok;
}

// Counts the face sides that meet at every curve; an edge that its face sees from both sides stands for two.
static void dcm_count_curve_sides(dcm &model)
{
    for (int curve = 1; curve <= model.curve_count(); curve++) {
        int sides = 0;
        for (const int_pair &use : multimap_items_of_id(model.curves, curve))
            sides += dcm_edge_of(model, use).flags & dcm_edge_both_sides ? 2 : 1;
        for (const int_pair &use : multimap_items_of_id(model.curves, curve))
            dcm_edge_of(model, use).curve_sides = sides;
    }
}

int dcm_import_cad(dcm &model)
{
    if (!model.run || !model.cad)
        return status_error;
    model.min = {INFINITY, INFINITY, INFINITY};
    model.max = -model.min;
    TRY(import_faces(model));
    TRY(import_polygonal_faces(model));
    TRY(import_wires(model));
    if (model.faces.empty() && model.wires.empty())
        model.min = model.max = {};
    model.extent = model.max - model.min;
    model.size = length(model.extent);

    TRY(dcm_read_face_specs(model));
    TRY(dcm_read_curve_specs(model));
    TRY(dcm_number_vertex_points(model));
    TRY(read_elements(model));
    dcm_count_curve_sides(model);
    model.flags &= ~dcm_periodic;
    return size_boundary_layer_build(model);
}
