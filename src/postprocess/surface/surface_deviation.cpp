// A Gauss-Newton search with Broyden's rank-one correction finds a nearest point, but perhaps only that of its own
// surroundings. So it sets out again from there in eight directions, until none leads any nearer.

#include "postprocess/surface/surface_deviation.h"

#include "foundation/geometry.h"
#include "foundation/status.h"
#include "foundation/surface_inverse.h"

#include <algorithm>

constexpr int most_steps = 150; // in one direction
constexpr int most_halvings = 15;
constexpr int most_evaluations = 2000;

namespace
{

struct deviation_search {
    orvel_cad_face *face;
    const vec3 &target;
    double tolerance2;
    smesh_surface_point &best;
    vec3 su{}, sv{};
    int evaluations = 0;

    bool is_over() const { return best.distance2 <= tolerance2 || evaluations >= most_evaluations; }
};

} // namespace

static bool newton_step(const deviation_search &s, vec2 &step)
{
    const double jacobian[6] = {s.su.x, s.sv.x, s.su.y, s.sv.y, s.su.z, s.sv.z};
    return smesh_solve_3x2_lsq(jacobian, step, s.target - s.best.xyz);
}

// Goes a step or, where that leads no nearer, a part of it; false when no part does. Where the surface can't be
// evaluated nothing is near.
static bool go(deviation_search &s, vec2 step)
{
    for (int k = 0; k <= most_halvings && s.evaluations < most_evaluations; k++, step *= 0.5) {
        smesh_surface_point next;
        next.uv = s.best.uv + step;
        s.evaluations++;
        if (surface_point(s.face, next.uv, next.xyz) != status_ok)
            continue;
        next.distance2 = length2(next.xyz - s.target);
        if (!(next.distance2 < s.best.distance2))
            continue;
        const vec3 unforeseen = (next.xyz - s.best.xyz - step.x * s.su - step.y * s.sv) / length2(step);
        s.su += step.x * unforeseen;
        s.sv += step.y * unforeseen;
        s.best = next;
        return true;
    }
    return false;
}

int smesh_surface_deviation(orvel_cad_face *face, const vec2 (&corners)[3], const vec3 &target, double tolerance2,
                            smesh_surface_point &nearest)
{
    deviation_search s{face, target, tolerance2, nearest};
    TRY(orvel_cad_face_surface(face, nearest.uv.data(), nearest.xyz.data(), s.su.data(), s.sv.data(), nullptr, nullptr,
                               nullptr));
    s.evaluations = 1;
    nearest.distance2 = length2(nearest.xyz - target);
    const double h =
        std::min({length(corners[1] - corners[0]), length(corners[2] - corners[1]), length(corners[0] - corners[2])});
    vec2 ways[9] = {{}, {h, h}, {h, -h}, {-h, h}, {-h, -h}, {0, h}, {0, -h}, {h, 0}, {-h, 0}};
    if (!s.is_over() && !newton_step(s, ways[0]))
        return status_error;
    for (int way = 0; way < 9 && !s.is_over(); way++) {
        vec2 step = ways[way];
        for (int k = 0; k < most_steps && !s.is_over() && go(s, step); k++) {
            way = 0; // try them all again
            if (!newton_step(s, step))
                break;
        }
    }
    return status_ok;
}
