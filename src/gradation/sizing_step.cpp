// What happens to the sizes between two passes. They fall where walls or boundaries come close. The gradation along the
// mesh and the one through the volume take turns, since each may undo what the other reached; then the faces and curves
// whose sizes changed are marked to be meshed anew.
#include "gradation/gradation.h"

#include "foundation/mesh_dump.h"
#include "run/periodic_mesh.h"
#include "run/run.h"
#include "sizing/cad_properties.h"
#include "sizing/process.h"
#include "sizing/size_rules.h"

constexpr int most_rounds = 3;
constexpr double volume_at_rest = 0.05; // relative change that ends the rounds

// ---- Free points ----

static void set_size(dcm &model, int point, double size)
{
    if (model.run->params.anisotropic())
        model.sizes[point] = size_isotropic_metric(size, 0);
    else
        model.sizes[point].size() = static_cast<float>(size);
}

static void unset_free_points(dcm &model, const int_set &free_points)
{
    for (int id = 1; id <= free_points.count(); id++)
        set_size(model, free_points.key(id), -1);
}

// Those that no edge reaches have no size yet.
static void fill_free_points(dcm &model, const int_set &free_points)
{
    for (int id = 1; id <= free_points.count(); id++) {
        const aniso_metric &size = model.sizes[free_points.key(id)];
        if ((model.run->params.anisotropic() ? size.sizes[0] : size.size()) == -1)
            set_size(model, free_points.key(id), model.run->params.max_size);
    }
}

// ---- Rounds ----

static int collect_surface_edges(const dcm &model, gradation_graph &graph)
{
    for (const dcm_face &face : model.faces)
        if (!(face.flags & dcm_face_not_meshed))
            TRY(gradation_graph_add_face_edges(graph, face));
    TRY(gradation_graph_add_polygon_edges(graph, model));
    return gradation_graph_add_wire_edges(graph, model);
}

int gradation_run(dcm &model, gradation_graph &graph, const int_set &free_points)
{
    const veldra_params &params = model.run->params;
    buffer<int_pair> pairs;
    if (params.volume_gradation != 0 && !model.faces.empty())
        TRY(gradation_volume_pairs(model, pairs));
    unset_free_points(model, free_points);
    for (int round = 0; round < most_rounds; round++) {
        double move = 0;
        if (params.gradation != 0)
            TRY(collect_surface_edges(model, graph));
        TRY(gradation_apply(model, graph, move));
        graph.edges.clear();
        if (pairs.empty())
            break;
        TRY(gradation_graph_add_volume_pairs(graph, model, pairs));
        TRY(gradation_apply(model, graph, move));
        graph.edges.clear();
        if (move <= volume_at_rest)
            break;
    }
    fill_free_points(model, free_points);
    return status_ok;
}

// ---- Dumps ----

static int gradation_dump_size_iso(int32_t vertex, double *size, void *data)
{
    *size = static_cast<double>(static_cast<const dcm *>(data)->sizes[vertex - 1].size());
    return 0;
}

static int gradation_dump_size_aniso(int32_t vertex, double *metric, void *data)
{
    symmetric3 tensor;
    (void)metric_to_tensor(static_cast<const dcm *>(data)->sizes[vertex - 1], tensor);
    std::copy_n(map_tensor(tensor).data(), 6, metric);
    return 0;
}

// Writes the current meshes with their sizes into two files of the debug directory.
static int gradation_write_sizes_debug(dcm &model, const char *name)
{
    const bool metrics = model.run->params.anisotropic();
    mesh_dump dump;
    text_buffer path;
    TRY(pass_fill_mesh_dump(model, dump));
    TRY(path.append_format("%s/%s", model.run->debug_path(), name));
    TRY(dump.try_write("%s.mesh", path.c_str()));
    orvel_sizemap *sizes = orvel_sizemap_new(
        dump.mesh, metrics ? sizemap_mesh_vertex_metric : sizemap_mesh_vertex,
        reinterpret_cast<orvel_any_fn>(metrics ? gradation_dump_size_aniso : gradation_dump_size_iso), &model);
    if (!sizes)
        return status_no_memory;
    const int status = path.append(".sol");
    if (status == status_ok)
        (void)orvel_sizemap_write_sol(sizes, path.c_str()); // the run goes on without
    orvel_sizemap_delete(sizes);
    return status;
}

// ---- The step ----

int gradation_compute_sizes(dcm &model, bool walls)
{
    const veldra_process &run = *model.run;
    const auto dump = [&](const char *name) {
        return run.debug ? gradation_write_sizes_debug(model, name) : status_ok;
    };
    gradation_graph graph;
    int_set free_points;
    if (model.flags & dcm_imposed) {
        TRY(gradation_collect_dcad_free_points(model, free_points));
        TRY(gradation_freeze_discrete_points(model, free_points, graph));
    }
    buffer<aniso_metric> reference;
    TRY(reference.copy_from(model.sizes));
    TRY(dump("gradation00"));
    TRY(dump("gradation0"));
    if (walls && run.use_volume_proximity && !model.faces.empty())
        TRY(sizes_apply_volume_proximity(model));
    TRY(dump("prox"));
    if (walls && run.use_surface_proximity && !model.faces.empty())
        TRY(sizes_apply_surface_proximity(model));
    TRY(dump("prox-2d"));
    TRY(gradation_run(model, graph, free_points));
    TRY(gradation_mark_changed_sizes(model, reference));
    TRY(periodic_mesh_propagate_remesh_flags(model));
    return dump("gradation");
}
