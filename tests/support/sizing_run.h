// A run on an analytic model, set up as far as the size field needs it.
#pragma once

#include "sizing/cad_eval.h"
#include "sizing/dcm.h"
#include "sizing/process.h"
#include "sizing/size_edge.h"
#include "sizing/size_rules.h"
#include "support/messages.h"
#include "support/models.h"

#include <gtest/gtest.h>

// run.message_data and run.model->run hold the addresses of members, so the object has to stay
// where it was built.
struct sizing_run {
    orvel_context *context = orvel_context_new();
    cad_model_ptr cad;
    veldra_process run;
    message_texts messages;

    explicit sizing_run(cad_model_ptr (*make)(orvel_context *, const model_options &),
                        const model_options &options = {})
        : cad(make(context, options))
    {
        run.context = context;
        run.message = keep_text;
        run.message_data = &messages;
        run.model = owned<dcm>::make();
        run.model->run = &run;
        run.model->cad = cad->cad;
        // Starting values, which a test may overwrite until it calls import.
        params().min_size_relative = 1e-5;
        params().max_size_relative = 1;
        params().physical_size_relative = 0.01;
        params().surface_angle = params().curve_angle = 8;
        params().geometric_mode = size_mode_global;
    }
    ~sizing_run()
    {
        // From user to owner: the discrete model holds cad->cad, and the CAD was made in the
        // context. Members are destroyed after this body, so without these two lines they would
        // outlive the context.
        run.model = nullptr;
        cad.reset();
        orvel_context_delete(context);
    }

    veldra_params &params() { return run.params; }
    dcm &model() { return *run.model; }

    // To be called once the parameters are as the test wants them.
    int import()
    {
        TRY(dcm_import_cad(model()));
        return size_resolve_params(run);
    }
};

// Cuts a curve into n segments of one length, on every face edge that lies on it, with new model points inside.
inline int cut_curve(dcm &model, const dcm_curve_spec &spec, int n)
{
    // n segments need n - 1 inner points, shared by all uses of the curve, so n has to be at least
    // 1. With 10 points and n = 4 the model grows to 13, and i = 1, 2, 3 take the numbers 10, 11,
    // 12.
    const int first_new = model.point_count();
    const dcm_edge &reference = *spec.reference;
    TRY(dcm_points_resize(model, first_new + n - 1));
    for (const int_pair &use : multimap_items(model.curves, spec.id)) {
        dcm_edge &edge = dcm_edge_of(model, use);
        // i follows the reference and k the order of this edge, so that one i is the same model
        // point on each use. With n = 4 on a reversed edge, i = 1 is stored at k = 3.
        const bool reversed = edge.coorientation != reference.coorientation;
        int search = 0;
        edge.direction = edge.coorientation;
        edge.discretization = {};
        TRY(edge.discretization.points.resize(n + 1));
        TRY(edge.points.resize(n + 1));
        for (int i = 0; i <= n; i++) {
            const double start = reference.support_t[0], end = reference.support_t[reference.support_count - 1];
            const int k = reversed ? n - i : i;
            dcm_edge_point &point = edge.discretization.points[k];
            point.t = start + (end - start) * i / n;
            if (&edge != &reference)
                TRY(dcm_edge_map_parameter(reference, edge, start + (end - start) * i / n, search, point.t));
            TRY(orvel_cad_edge_curve(edge.cad, point.t, point.uv.data(), nullptr, nullptr));
            edge.points[k] = i == 0   ? reference.vertex_points[0]
                             : i == n ? reference.vertex_points[1]
                                      : first_new + i - 1;
            TRY(cad_eval_face_point(edge.face->cad, point.uv, model.xyz[edge.points[k]]));
        }
        // Even steps, like those in t above; the two agree where the curve runs at constant speed.
        for (int k = 0; k <= n; k++)
            TRY(edge.discretization.abscissae.append(edge.length() * k / n));
    }
    return status_ok;
}
