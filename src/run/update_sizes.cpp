// The sizes of an update: the size maps that the caller gave anew are asked at every point of the model, and where the
// sizes change the meshes do.

#include "run/run.h"

#include "run/periodic_mesh.h"
#include "sizing/process.h"
#include "sizing/size_rules.h"

namespace
{

// Where the size maps of an update are asked.
struct update_place {
    const veldra_params &params;
    vec3 xyz;
    int vertex; // of the mesh that the caller has, 0 for none
};

} // namespace

// The size that the maps give, 0 for none. At a vertex of the caller's mesh, the smaller one.
static int update_size(const update_place &at, double &size)
{
    size = 0;
    if (const auto &map = at.params.sizes.xyz_size) {
        double s = 0;
        TRY(map.call(at.xyz.data(), &s, map.data));
        if (s > 0)
            size = size_clamp_given(at.params, s);
    }
    if (const auto &map = at.params.sizes.vertex_size; map && at.vertex) {
        double s = 0;
        TRY(map.call(at.vertex, &s, map.data));
        if (s > 0)
            size = size > 0 ? std::min(size, size_clamp_given(at.params, s)) : size_clamp_given(at.params, s);
    }
    return status_ok;
}

static int update_metric(const update_place &at, aniso_metric &metric, bool &given)
{
    aniso_metric at_vertex;
    bool vertex_given = false;
    given = false;
    if (const auto &map = at.params.sizes.xyz_metric) {
        map_tensor tensor;
        TRY(map.call(at.xyz.data(), tensor.data(), map.data));
        TRY(size_user_metric(at.params, tensor, 1, given, metric));
    }
    if (const auto &map = at.params.sizes.vertex_metric; map && at.vertex) {
        map_tensor tensor;
        TRY(map.call(at.vertex, tensor.data(), map.data));
        TRY(size_user_metric(at.params, tensor, 1, vertex_given, at_vertex));
    }
    if (given && vertex_given)
        size_combine_metrics(at.params, metric, at_vertex, metric);
    else if (vertex_given)
        metric = at_vertex;
    given = given || vertex_given;
    return status_ok;
}

static int synchronise_periodic_sizes(dcm &model)
{
    double change = 0;
    if (!model.run->params.anisotropic())
        return periodic_mesh_sync_iso_sizes(model, model.sizes.data, change);
    return periodic_mesh_sync_aniso_sizes(model, model.sizes.data, nullptr, 0, change);
}

int pass_update_point_sizes(dcm &model, bool first, bool &given)
{
    const veldra_params &params = model.run->params;
    given = false;
    buffer<aniso_metric> reference;
    TRY(reference.copy_from(model.sizes));
    for (int point = 0; point < model.point_count(); point++) {
        // Vertices are asked about while the mesh is still the one that the caller has.
        const bool is_known = first && point < params.output_vertices.count;
        const update_place at{params, model.xyz[point], is_known ? params.output_vertices[point] : 0};
        bool found = false;
        if (params.anisotropic()) {
            aniso_metric metric;
            TRY(update_metric(at, metric, found));
            if (found)
                model.sizes[point] = metric;
        } else {
            double size = 0;
            TRY(update_size(at, size));
            found = size > 0;
            if (found)
                model.sizes[point].size() = static_cast<float>(size);
        }
        given = given || found;
    }
    if (model.flags & dcm_periodic)
        TRY(synchronise_periodic_sizes(model));
    pass_clear_flags(model);
    TRY(gradation_mark_changed_sizes(model, reference));
    return model.flags & dcm_periodic ? periodic_mesh_propagate_remesh_flags(model) : status_ok;
}
