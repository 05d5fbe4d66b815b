// Points on curves whose discretisation is imposed: they keep their sizes, which are the lengths of the segments that
// the caller wants there. Only at ends that the caller leaves free do the sizes follow from those around them.
#include "gradation/gradation.h"

#include "sizing/cad_properties.h"
#include "sizing/process.h"
#include "sizing/size_face.h"

// ---- Free ends ----

struct free_ends {
    int32_t first = 0, last = 0;
};

static int query_free_ends(const dcm &model, const dcm_edge &edge, free_ends &ends)
{
    orvel_dcad_edge_discretization *imposed = nullptr;
    TRY(orvel_dcad_query_edge_discretization(model.dcad, edge.cad, &imposed));
    if (!imposed)
        return status_ok;
    TRY(orvel_dcad_edge_discretization_query_property(imposed, dcad_first_is_inside, &ends.first));
    return orvel_dcad_edge_discretization_query_property(imposed, dcad_last_is_inside, &ends.last);
}

int gradation_collect_dcad_free_points(const dcm &model, int_set &free_points)
{
    free_points = {};
    if (model.faces.empty() || !(model.flags & dcm_imposed) || !model.dcad)
        return status_ok;
    TRY(hash_resize(free_points, 2 * model.curve_specs.count + 1, 11));
    for (const dcm_curve_spec &spec : model.curve_specs) {
        if (!spec.reference || !(spec.reference->flags & dcm_edge_imposed))
            continue;
        free_ends ends;
        TRY(query_free_ends(model, *spec.reference, ends));
        const buffer<int> &points = spec.reference->points;
        // A segment between a free end and another end says nothing about the size at either.
        const bool all = (ends.first || ends.last) && points.count <= (ends.first && ends.last ? 3 : 2);
        for (int k = 0; k < points.count; k++)
            if (all || (k == 0 && ends.first) || (k == points.count - 1 && ends.last))
                TRY(hash_stored(hash_insert(free_points, points[k])));
    }
    return status_ok;
}

// ---- Frozen points ----

// Points in boundary layers have the sizes of their layers.
static int freeze_layers(const dcm &model, buffer<char> &frozen)
{
    for (const dcm_face &face : model.faces)
        for (int k = 0; k < face.points.count && face.mesh; k++) {
            int in_layer = 0;
            aniso_metric metric;
            const int status = size_face_metric(face, face.mesh->uv[k], &model.xyz[face.points[k]], in_layer, metric);
            if (status == status_no_memory)
                return status;
            if (status == status_ok && in_layer)
                frozen[face.points[k]] = 1;
        }
    return status_ok;
}

int gradation_freeze_discrete_points(const dcm &model, const int_set &free_points, gradation_graph &graph)
{
    buffer<char> &frozen = graph.frozen;
    frozen.clear();
    TRY(frozen.resize(model.point_count()));
    for (const dcm_curve_spec &spec : model.curve_specs)
        if (spec.reference && spec.reference->flags & (dcm_edge_imposed | dcm_edge_required_count))
            for (const int point : spec.reference->points)
                frozen[point] = 1;
    for (int id = 1; id <= free_points.count(); id++)
        frozen[free_points.key(id)] = 0;
    if (model.run->params.anisotropic() && model.run->params.sizes.boundary_layer)
        TRY(freeze_layers(model, frozen));
    for (const dcm_polygonal_face &face : model.polygonal_faces)
        for (int k = 0; k < face.side_count; k++)
            frozen[face.points[k]] = 1;
    for (const dcm_wire &wire : model.wires)
        if (wire.flags & (dcm_wire_imposed | dcm_wire_required_count))
            for (const int point : wire.points)
                frozen[point] = 1;
    return status_ok;
}
