// From parameters on a face to the point in space, and back.
#pragma once

#include "foundation/vec.h"
#include "orvel_cad.h"

[[nodiscard]] inline int surface_point(orvel_cad_face *face, const vec2 &uv, vec3 &xyz)
{
    return orvel_cad_face_surface(face, uv.data(), xyz.data(), nullptr, nullptr, nullptr, nullptr, nullptr);
}

// The parametric range of a face with a margin, and a whole period beyond it where the surface is periodic: curves
// cross its borders.
struct surface_reach {
    vec2 low{-INFINITY, -INFINITY}, high{INFINITY, INFINITY}, period;
};
[[nodiscard]] int surface_get_reach(orvel_cad_face *face, surface_reach &reach);

// How far a projection may go, and what it answers besides the point. It searches the face's reach, and as far around
// `near` where that lies beyond; a start outside stays, with an infinite residual.
struct surface_projection {
    const vec2 *near[2] = {nullptr, nullptr}; // parameters to keep in reach, or null
    const surface_reach *reach = nullptr;     // of the face, where many projections share it
    const vec2 *window = nullptr;             // lowest and highest uv to search in place of all that
    int max_steps = 50;
    bool stop_without_gain = false; // at the first step that comes no nearer
    double near_enough2 = 0;        // squared distance within which a step of little gain is the last

    double residual = INFINITY; // squared distance left
    double gain = 0;            // by how much it fell
    bool settled = false;       // it ended since little was to gain
    vec2 rest; // what uv lacks of the very foot, as far as the derivatives tell, when it is in tolerance
};

// Moves uv, the start, to the point of the face's surface nearest to p, and writes that point; ends early within
// `tolerance2`, a squared distance. Without `how` the start is brought into the parametric range, which is all that is
// searched. Returns the status of the surface's evaluation; after a failure nothing is written.
[[nodiscard]] int surface_newton_project(orvel_cad_face *face, const vec3 &p, vec2 &uv, vec3 &xyz, double tolerance2,
                                         surface_projection *how = nullptr);

// A point of a curve that lies on a face.
struct curve_sample {
    double t = 0; // parameter on the curve
    vec2 uv;
    vec3 xyz;
};

// The sampled curves of a face, wherever its owner keeps them: `curve(owner, i, count)`, i from 0, answers the samples
// of a curve in a row and their number, which is 0 for a curve that is not to be considered.
struct face_curves {
    const void *owner = nullptr;
    int count = 0;
    const curve_sample *(*curve)(const void *owner, int i, int &count) = nullptr;
};

// The uv on a face nearest to p and the squared distance: on the surface when it is periodic in u and in v, else on the
// face's curves. Answers -1 when there is no usable curve or the surface can be evaluated nowhere.
[[nodiscard]] int face_point_inverse(const vec3 &p, orvel_cad_face *face, const face_curves &curves, double &distance2,
                                     vec2 &uv);
