// The sizes of an update: the size maps that the caller gave anew are asked at every point of the model, and where the
// sizes change the meshes do.

#include "run/run.h"

#include "run/periodic_mesh.h"
#include "sizing/line_maps.h"
#include "sizing/process.h"
#include "sizing/size_rules.h"
#include "sizing/size_update.h"

#include <algorithm>

// Calls visit(a, b) for the points at the ends of every side of the meshes, once for each element that has it.
template <class function> static int for_each_side(const dcm &model, function &&visit)
{
    for (const dcm_face &face : model.faces)
        for (int e = 0; face.mesh && e < face.mesh->face_element_count; e++) {
            const dcm_element &element = face.mesh->elements[e];
            for (int k = 0; k < element.kind; k++)
                TRY(visit(face.point_of(element.vertices[k]), face.point_of(element.vertices[(k + 1) % element.kind])));
        }
    for (const dcm_wire &wire : model.wires)
        for (int k = 1; k < wire.points.count; k++)
            TRY(visit(wire.points[k - 1], wire.points[k]));
    return status_ok;
}

// ---- The maps ----

// Whether a size is another one than before, but for rounding.
static bool differs(bool anisotropic, const aniso_metric &a, const aniso_metric &b)
{
    constexpr double rounding = 1e-5;
    if (!anisotropic)
        return a.size() != b.size();
    const vec3 e1 = metric_direction1(a), e2 = metric_direction2(a), axes[3] = {e1, e2, cross(e1, e2)};
    for (int i = 0; i < 3; i++) {
        const auto size = static_cast<double>(a.sizes[i]);
        if (!(std::abs(metric_size_along(b, axes[i]) - size) <= rounding * size))
            return true;
    }
    return false;
}

// The caller's mesh lacks some points, since they went into a neighbour there. Finds for every point the nearest one
// that has a vertex, itself where it has; -1 where none is near.
static int find_points_with_vertices(const dcm &model, buffer<int> &points)
{
    constexpr int none = -1, most_steps = 3; // to a neighbour that is there
    const buffer<int> &vertices = model.run->params.output_vertices;
    buffer<int> found;
    buffer<double> nearest; // squared distance
    TRY(points.resize(vertices.count));
    for (int point = 0; point < vertices.count; point++)
        points[point] = vertices[point] ? point : none;
    TRY(nearest.resize(vertices.count));
    nearest.fill(INFINITY);
    const auto replace = [&](int lost, int neighbour) {
        const double distance = length2(model.xyz[lost] - model.xyz[neighbour]);
        if (points[lost] != none || points[neighbour] == none || distance >= nearest[lost])
            return;
        nearest[lost] = distance;
        found[lost] = points[neighbour];
    };
    for (int step = 0; step < most_steps && std::find(points.begin(), points.end(), none) != points.end(); step++) {
        TRY(found.copy_from(points));
        TRY(for_each_side(model, [&](int a, int b) {
            replace(a, b);
            replace(b, a);
            return status_ok;
        }));
        points.swap(found);
    }
    return status_ok;
}

// Leaves the sizes of a model without periodicities alone.
static int synchronise_periodic_sizes(dcm &model, buffer<aniso_metric> &sizes)
{
    double change = 0;
    if (!model.run->params.anisotropic())
        return periodic_mesh_sync_iso_sizes(model, sizes.data, change);
    return periodic_mesh_sync_aniso_sizes(model, sizes.data, nullptr, 0, change);
}

// Takes the size that a vertex of the caller's mesh was given, when it was.
static int take_vertex_size(const veldra_params &params, int vertex, aniso_metric &size)
{
    if (!params.anisotropic()) {
        double wanted = 0;
        TRY(params.ask(params.sizes.vertex_size, vertex, &wanted));
        if (wanted > 0)
            size.size() = static_cast<float>(size_clamp_given(params, wanted));
        return status_ok;
    }
    map_tensor tensor;
    bool given = false;
    aniso_metric wanted;
    TRY(params.ask(params.sizes.vertex_metric, vertex, tensor.data()));
    TRY(size_user_metric(params, tensor, 1, given, wanted));
    if (given)
        size = wanted;
    return status_ok;
}

static bool asks_at_vertices(const veldra_params &params)
{
    return params.anisotropic() ? bool(params.sizes.vertex_metric) : bool(params.sizes.vertex_size);
}

// Takes the sizes of all vertices, but not those that come back as they were told. A point without a vertex follows the
// nearest that has one, when that gets another size.
static int take_vertex_sizes(dcm &model)
{
    const veldra_params &params = model.run->params;
    const bool anisotropic = params.anisotropic();
    buffer<int> points;
    buffer<aniso_metric> before;
    TRY(find_points_with_vertices(model, points));
    TRY(before.copy_from(model.sizes));
    for (int point = 0; point < points.count; point++) {
        if (points[point] != point)
            continue;
        aniso_metric size = params.told.empty() ? before[point] : params.told[point];
        TRY(take_vertex_size(params, params.output_vertices[point], size));
        if (params.told.empty() || differs(anisotropic, size, params.told[point]))
            model.sizes[point] = size;
    }
    for (int point = 0; point < points.count; point++)
        if (const int followed = points[point];
            followed >= 0 && followed != point && differs(anisotropic, model.sizes[followed], before[followed]))
            model.sizes[point] = model.sizes[followed];
    return status_ok;
}

int pass_update_point_sizes(dcm &model, bool first)
{
    const veldra_params &params = model.run->params;
    // Vertices are asked about while the mesh is still the one that the caller has.
    if (first && asks_at_vertices(params))
        TRY(take_vertex_sizes(model));
    for (int point = 0; point < model.point_count(); point++)
        TRY(size_take_update(params, model.xyz[point], false, model.sizes[point]));
    return synchronise_periodic_sizes(model, model.sizes);
}

// ---- What changes ----

// The function in space may want small elements between points that know nothing of them. Sides that are far too long
// there tell of it: their ends count as changed.
static int find_overlooked_sizes(const dcm &model, buffer<aniso_metric> &reference)
{
    constexpr double most = 3; // sizes that a side spans
    const veldra_params &params = model.run->params;
    if (!params.sizes.xyz_size && !params.sizes.xyz_metric)
        return status_ok;
    const auto look = [&](int a, int b) {
        const vec3 way = model.xyz[b] - model.xyz[a];
        bool given = false;
        aniso_metric wanted;
        TRY(size_in_space(params, 0.5 * (model.xyz[a] + model.xyz[b]), given, wanted));
        if (!given || length2(way) == 0)
            return status_ok;
        const double size =
            params.anisotropic() ? metric_size_along(wanted, unit(way)) : static_cast<double>(wanted.size());
        if (length(way) > most * size)
            reference[a] = reference[b] = {};
        return status_ok;
    };
    return for_each_side(model, look);
}

// Sizes at vertices go with their mesh. A small one would be lost where the next mesh has vertices around it only: its
// neighbours must know of it before. Walls are looked for in the next mesh, as this one is refined beside them already.
static int grade_vertex_sizes(dcm &model, records<dcm_curve_spec> &on_curves)
{
    veldra_process &run = *model.run;
    if (!asks_at_vertices(run.params) || !run.params.graded() || !run.grade_sizes)
        return status_ok;
    TRY(veldra_checked(run, run.grade_sizes(model, false), "Failure in gradation of the mesh\n"));
    return dcm_keep_curve_sizes(model, on_curves);
}

int pass_begin_update(dcm &model, bool &changed, records<dcm_curve_spec> &on_curves)
{
    // The caller knows the sizes that the face meshers had. After a gradation those of the points are others.
    for (int point = 0; point < std::min(model.point_count(), model.boundary_sizes.count); point++)
        if (model.boundary_sizes[point].size() > 0)
            model.sizes[point] = model.boundary_sizes[point];
    buffer<aniso_metric> reference;
    TRY(reference.copy_from(model.sizes));
    TRY(synchronise_periodic_sizes(model, reference)); // as the new ones will be
    TRY(pass_update_point_sizes(model, true));
    TRY(find_overlooked_sizes(model, reference));
    changed = false;
    for (int point = 0; point < model.point_count(); point++) {
        if (differs(model.run->params.anisotropic(), model.sizes[point], reference[point]))
            changed = true;
        else
            reference[point] = model.sizes[point];
    }
    pass_clear_flags(model);
    if (changed) {
        TRY(grade_vertex_sizes(model, on_curves));
        pass_try_missing_faces_again(model);
    }
    TRY(gradation_mark_changed_sizes(model, reference));
    return model.flags & dcm_periodic ? periodic_mesh_propagate_remesh_flags(model) : status_ok;
}
