// CADs whose edges are functions, as a user program has them: segments of the parameter plane, with t from 0 to 10.
#pragma once

#include "session_on_model.h"

struct function_edge {
    vec2 a, b;
    static constexpr double range = 10;

    static int at(double t, double *uv, double *duv, double *dduv, void *data)
    {
        const auto &edge = *static_cast<function_edge *>(data);
        for (int k = 0; k < 2; k++) {
            uv[k] = edge.a[k] + t / range * (edge.b[k] - edge.a[k]);
            if (duv)
                duv[k] = (edge.b[k] - edge.a[k]) / range;
            if (dduv)
                dduv[k] = 0;
        }
        return 0;
    }
    orvel_cad_edge *add_to(orvel_cad_face *face, int id, int first, int last)
    {
        orvel_cad_edge *edge = orvel_cad_edge_new(face, id, 0, range, at, this);
        orvel_cad_edge_set_extremities(edge, first, last);
        return edge;
    }
};

// A model without anything, to which a test adds faces.
inline cad_model_ptr empty_model(orvel_context *context, const model_options &)
{
    auto model = std::make_unique<cad_model>();
    model->cad = orvel_cad_new(context);
    return model;
}
