// Models of the preprocessing made by hand, without the import of a CAD: plain polylines on analytic surfaces.
//
//     kordo_fixture fixture;
//     kordo_face *face = add_kordo_face(fixture, {}, kordo_rectangle({0, 0}, {1, 1}));
//     ... what the test needs: flags, ids of the CAD on face->curves[i]->cad_edge ...
//     number_kordo_model(fixture);
//     EXPECT_EQ(check_kordo_model(fixture.model), "");
#pragma once

#include "kordo/core/kordo_model.h"
#include "support/messages.h"
#include "support/models.h"

#include <gtest/gtest.h>

using kordo_polyline = std::vector<vec2>;

// A context, a process with its options and a model; the tolerances are absolute: 5e-4, 2e-3 and 1e-5 of a model of
// size 1, until a test sets others. Messages go to `texts`.
struct kordo_fixture {
    orvel_context *context;
    kordo_process *process; // belongs to the context
    kordo_model &model;     // belongs to the process
    orvel_cad *cad;
    std::deque<model_surface> surfaces;
    int edge_count = 0; // of the CAD
    message_texts texts;

    kordo_fixture();
    kordo_fixture(const kordo_fixture &) = delete;
    ~kordo_fixture();
};

// A face on a surface of which the CAD knows range and periods. Every polyline, in its parameter plane, becomes a
// boundary curve with these very samples, and an edge of the CAD with orientation 1: run counter-clockwise round the
// face. The ids of faces and edges in the CAD count from 1.
kordo_face *add_kordo_face(kordo_fixture &fixture, const model_surface &surface,
                           const std::vector<kordo_polyline> &polylines);

// A surface that can't be evaluated any more after so many calls, for evaluate_or_fail.
struct failing_surface {
    model_surface surface;
    int calls_left = 0;
};
int evaluate_or_fail(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                     double dvv[3], void *data);

// Points on the segment from a to b that part it into n equal steps, and the sides of a rectangle from its lowest
// corner.
kordo_polyline kordo_segment(const vec2 &a, const vec2 &b, int n = 1);
std::vector<kordo_polyline> kordo_rectangle(const vec2 &low, const vec2 &high, int n = 1);

// Gives all faces, curves and ends their first identities; everything is apart.
void number_kordo_model(kordo_fixture &fixture);

// Empty when the model is sound, else a line for every fault: after every operation of a test. See kordo_model_check.
std::string check_kordo_model(const kordo_model &model);

// The area that the boundary curves of a face enclose, whichever way they run, in the parameters of the caller.
double kordo_enclosed_area(const kordo_face &face);
