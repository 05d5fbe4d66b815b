// Which faces, edges and wires the next pass meshes anew: those where the sizes changed, and their neighbours across
// edges that are cut anew.

#include "run/run.h"

#include "linemesh/line_mesher.h"
#include "sizing/process.h"

void pass_clear_flags(dcm &model)
{
    for (dcm_face &face : model.faces) {
        if (face.flags & dcm_face_some_triangles) // other sizes may do without them
            face.elements = wanted_elements::quadrangles;
        face.flags &= ~(dcm_face_to_mesh | dcm_face_some_triangles);
        for (dcm_edge &edge : face.edges)
            edge.flags &= ~dcm_edge_remesh;
    }
    for (dcm_wire &wire : model.wires)
        wire.flags &= ~dcm_wire_remesh;
}

static void mark_curve(dcm &model, const dcm_edge &edge)
{
    for (const int_pair &use : multimap_items(model.curves, edge.id))
        dcm_edge_of(model, use).flags |= dcm_edge_remesh;
}

// The boundary of a face that could not be meshed is left as it is by the repairs, and its neighbours get a new one.
void pass_mark_around_missing_faces(dcm &model)
{
    line_mesher *mesher = model.run->lines;
    for (const dcm_face &face : model.faces) {
        if (!(face.flags & dcm_face_not_meshed))
            continue;
        if (mesher && face.index < mesher->faces.count)
            mesher->faces[face.index].flags |= line_face_unmeshed;
        for (const dcm_edge &edge : face.edges)
            mark_curve(model, edge);
    }
}

void pass_try_missing_faces_again(dcm &model)
{
    for (dcm_face &face : model.faces) {
        if (!(face.flags & dcm_face_not_meshed))
            continue;
        face.flags = (face.flags & ~dcm_face_not_meshed) | dcm_face_to_mesh;
        face.mesh.reset(); // it has no elements that could carry sizes
        model.run->lines->faces[face.index].flags &= ~line_face_unmeshed;
        for (const dcm_edge &edge : face.edges)
            mark_curve(model, edge);
    }
    model.flags &= ~dcm_missing_patch;
}

namespace
{

// Compares the sizes of points with those that they had.
struct size_comparison {
    dcm &model;
    const aniso_metric *reference;
    bool anisotropic;

    // Whether a point's size changed, a metric in its first `values`.
    bool changed(int point, int values) const
    {
        if (model.point_flags[point] & dcm_point_imposed_size)
            return true;
        if (!anisotropic)
            return !(model.sizes[point].size() == reference[point].size());
        const float *now = model.sizes[point].data(), *before = reference[point].data();
        for (int i = 0; i < values; i++)
            if (!(now[i] == before[i]))
                return true;
        return false;
    }
};

constexpr int face_values = 8; // a change across the face alone changes no element of it
constexpr int curve_values = 9;

} // namespace

static void compare_inside(dcm_face &face, const size_comparison &sizes)
{
    for (int k = face.mesh->boundary_point_count; k < face.points.count; k++) {
        const int point = face.points[k];
        if (!sizes.changed(point, face_values))
            continue;
        face.flags |= dcm_face_to_mesh;
        face.changed_points++;
        sizes.model.size_changed[point] = 1;
    }
}

// Whether some point of a face wants elements smaller than the largest ones. A face that has no inner points yet may
// need some then, though no size changed.
static bool wants_small_elements(const dcm_face &face, const size_comparison &sizes)
{
    const double limit = 0.95 * sizes.model.run->params.max_size;
    for (const int point : face.points) {
        const aniso_metric &size = sizes.model.sizes[point];
        if ((sizes.model.point_flags[point] & dcm_point_imposed_size) ||
            (sizes.anisotropic ? std::min(size.sizes[0], size.sizes[1]) : size.size()) < limit)
            return true;
    }
    return false;
}

static void compare_edge(dcm_face &face, dcm_edge &edge, const size_comparison &sizes)
{
    for (const int point : edge.points) {
        if (!sizes.changed(point, curve_values))
            continue;
        edge.flags |= dcm_edge_remesh;
        face.changed_points++;
        sizes.model.size_changed[point] = 1;
    }
}

int gradation_mark_changed_sizes(dcm &model, const buffer<aniso_metric> &reference)
{
    const veldra_process &run = *model.run;
    const size_comparison sizes{model, reference.data, run.params.anisotropic()};
    model.size_changed.clear();
    TRY(model.size_changed.resize(model.point_count()));
    for (dcm_face &face : model.faces) {
        if (run.optimise_meshflow) {
            face.flags |= dcm_face_to_mesh;
            continue;
        }
        face.changed_points = 0;
        if (!face.mesh)
            continue;
        compare_inside(face, sizes);
        const bool has_inner_points = face.points.count > face.mesh->boundary_point_count;
        if (!(run.flags & run_update) && !has_inner_points && wants_small_elements(face, sizes))
            face.flags |= dcm_face_to_mesh;
        for (dcm_edge &edge : face.edges) {
            if (face.flags & dcm_face_boundary_moved) {
                // The exchanged ends go back to where the CAD has them.
                edge.start_moved = edge.end_moved = 0;
                edge.flags |= dcm_edge_remesh;
            } else {
                compare_edge(face, edge, sizes);
            }
        }
    }
    for (dcm_face &face : model.faces) {
        if (!(face.flags & dcm_face_boundary_moved))
            continue;
        face.flags = (face.flags | dcm_face_to_mesh) & ~dcm_face_boundary_moved;
        for (const dcm_edge &edge : face.edges)
            mark_curve(model, edge);
    }
    for (dcm_wire &wire : model.wires)
        for (const int point : wire.points)
            if (sizes.changed(point, curve_values))
                wire.flags |= dcm_wire_remesh;
    pass_mark_around_missing_faces(model);
    dcm_mark_faces_of_flagged_edges(model);
    return status_ok;
}
