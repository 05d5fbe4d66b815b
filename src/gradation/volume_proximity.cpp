// Sizes where walls face each other through the volume: the distance between them, shared among the wanted layers.
#include "gradation/gradation.h"

#include "proximity/proximity.h"
#include "sizing/process.h"
#include "sizing/size_rules.h"

#include <algorithm>
#include <memory>

// ---- The session ----

// A value out of range leaves the default.
static void set_params(prox_session &session, const veldra_process &run)
{
    const veldra_params &params = run.params;
    char number[64];
    (void)prox_session_set_param(session, run.debug ? "debug" : "verbose", run.debug ? "5" : "0");
    if (run.volume_proximity_algorithm == volume_algorithm_octree)
        (void)prox_session_set_param(session, "accelerator", "o");
    (void)prox_session_set_param(session, "holes", "0");
    if (params.gradation > 0) {
        format_text(number, "%f", params.gradation);
        (void)prox_session_set_param(session, "gradation", number);
    }
    if (run.volume_proximity_layers != 0) {
        format_text(number, "%ld", run.volume_proximity_layers);
        (void)prox_session_set_param(session, "nb_layer", number);
    }
    (void)prox_session_set_param(session, "mark_intersections", "1");
    session.params.thread_count = run.max_number_of_threads;
}

// No wall has to be looked for where the sizes are smaller already.
static int set_largest_sizes(const dcm &model, buffer<double> &largest)
{
    const veldra_params &params = model.run->params;
    TRY(largest.resize(model.point_count() + 1));
    for (int p = 0; p < model.point_count(); p++) {
        const aniso_metric &size = model.sizes[p];
        const float most = params.anisotropic() ? *std::max_element(size.sizes, size.sizes + 3) : size.size();
        largest[p + 1] = static_cast<double>(most) / model.run->volume_proximity_ratio;
    }
    return status_ok;
}

// ---- The sizes ----

static void lower_size(const veldra_params &params, double wanted, float &size)
{
    if (wanted < static_cast<double>(size))
        size = static_cast<float>(std::max(wanted, params.min_size));
}

static void lower_metric(const veldra_params &params, double wanted, aniso_metric &metric)
{
    if (gradation_is_ignored(metric))
        return;
    size_combine_metrics(params, metric, size_isotropic_metric(std::max(wanted, params.min_size), 0), metric);
}

static void apply(prox_session &session, dcm &model)
{
    const veldra_params &params = model.run->params;
    for (int p = 0; p < model.point_count(); p++) {
        double proximity = 0;
        if (prox_session_get_vertex_size(session, p + 1, proximity) != status_ok || proximity == prox_none)
            continue;
        const double wanted = model.run->volume_proximity_ratio * proximity;
        if (params.anisotropic())
            lower_metric(params, wanted, model.sizes[p]);
        else
            lower_size(params, wanted, model.sizes[p].size());
    }
}

int sizes_apply_volume_proximity(dcm &model)
{
    veldra_process &run = *model.run;
    surface_input input;
    TRY(gradation_surface_input(model, input));
    TRY(orvel_context_set_interrupt_callback(input.context, run.interrupt, run.interrupt_data));
    const std::unique_ptr<prox_session, void (*)(prox_session *)> session(prox_session_new(input.context),
                                                                          prox_session_delete);
    if (!session)
        return status_no_memory;
    prox_session_set_mesh(*session, input.mesh);
    set_params(*session, run);
    TRY(set_largest_sizes(model, session->params.largest_sizes));
    if (run.debug)
        (void)orvel_mesh_write_mesh(input.mesh, "debug_new.mesh"); // the run goes on without
    const int status = orvel_proximity_compute(*session);
    if (status == status_no_memory)
        return status;
    if (status != status_ok) {
        TRY(check_interrupt(run.interrupt, run.interrupt_data)); // a stop ends it as a fault does
        if (run.volume_proximity_algorithm != volume_algorithm_octree)
            (void)veldra_message_emit(run, 0, "Only volume_proximity_algorithm at \"octree\" finds facing walls\n");
        (void)veldra_message_emit(run, 0, "Warning : failure in proximity processing : keep meshing\n");
        return status_ok;
    }
    if (run.debug)
        (void)orvel_proximity_write_vertex_sizes(*session);
    apply(*session, model);
    return status_ok;
}
