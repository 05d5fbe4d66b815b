// The straight line in the parameter plane usually gives a point near the middle of the straight line in space. Beside
// a pole it runs round the pole, and the foot of the middle is better. Where that is no better either, the surface may
// be bent so much that only a search for the shortest way tells.

#include "postprocess/operators/placement.h"
#include "postprocess/surface/poles.h"
#include "postprocess/surface/surface_path.h"

constexpr int points_a_side = 30;  // of the square lattice
constexpr int square_samples = 10; // of each half of the line, to compare it with a way over a lattice
constexpr int strip_samples = 16;

constexpr double most_shift = 0.05; // of the ratio, for a place nearer to the straight line

constexpr double derivative_step = 1e-4; // of the line
constexpr double least_bend = 1e-3;      // of the line's direction over its length
constexpr double least_slant = 1e-3;     // between the derivatives of the surface
constexpr double least_cosine = 0.3;     // between the normals of the line and of the surface

namespace
{

struct face_side {
    const smesh_face_info *face = nullptr;
    smesh_surface_ends ends;

    vec2 uv(double s) const { return ends.uv[0] + s * (ends.uv[1] - ends.uv[0]); }
    int evaluate(const vec2 &uv, vec3 &xyz, vec3 *su = nullptr, vec3 *sv = nullptr) const
    {
        return orvel_cad_face_surface(face->cad, uv.data(), xyz.data(), su ? su->data() : nullptr,
                                      sv ? sv->data() : nullptr, nullptr, nullptr, nullptr);
    }
};

} // namespace

// ---- Where the line goes astray ----

// Whether the surface shrinks to a point at an end of the side.
static int is_degenerate(const face_side &side, bool &degenerate)
{
    degenerate = false;
    for (const vec2 &uv : side.ends.uv) {
        vec3 xyz, derivatives[2];
        TRY(side.evaluate(uv, xyz, &derivatives[0], &derivatives[1]));
        for (const vec3 &d : derivatives)
            degenerate |= std::abs(d.x) + std::abs(d.y) + std::abs(d.z) < side.face->degeneracy;
    }
    return status_ok;
}

// Whether the line in the parameter plane goes straight on over the surface: where it bends, it must bend with it.
static int smesh_uv_line_geodesic_check(const face_side &side, const smesh_face_place &place, bool &is_fair)
{
    constexpr double h = derivative_step;
    if (place.s - h < 0 || place.s + h > 1)
        return status_error;
    vec3 before, after, at, su, sv;
    TRY(side.evaluate(side.uv(place.s - h), before));
    TRY(side.evaluate(side.uv(place.s + h), after));
    TRY(side.evaluate(place.uv, at, &su, &sv));
    const vec3 tangent = (after - before) / (2 * h), change = (before - 2 * at + after) / (h * h);
    const vec3 binormal = cross(tangent, change), surface_normal = cross(su, sv);
    is_fair = length(binormal) <= least_bend * length2(tangent) ||
              length(surface_normal) <= least_slant * length(su) * length(sv);
    if (is_fair)
        return status_ok;
    const vec3 normal = cross(binormal, tangent);
    is_fair = std::abs(dot(normal, surface_normal)) > least_cosine * length(normal) * length(surface_normal);
    return status_ok;
}

// Takes the middle of a way over a lattice when the line through the place is no shorter.
static int take_shorter(const face_side &side, const smesh_surface_path &path, int samples, smesh_face_place &place)
{
    double line = 0;
    const vec2 stops[3] = {side.ends.uv[0], place.uv, side.ends.uv[1]};
    const vec3 points[3] = {side.ends.xyz[0], place.xyz, side.ends.xyz[1]};
    for (int half = 0; half < 2; half++) {
        vec3 last = points[half];
        for (int k = 1; k < samples; k++) {
            vec3 xyz;
            TRY(side.evaluate(stops[half] + static_cast<double>(k) / samples * (stops[half + 1] - stops[half]), xyz));
            line += length(xyz - last);
            last = xyz;
        }
        line += length(points[half + 1] - last);
    }
    if (path.length <= line) {
        place.uv = path.uv;
        place.xyz = path.xyz;
    }
    return status_ok;
}

// ---- The points ----

// Places a vertex on the line or near it; find_way(side, place) may put it elsewhere when neither does.
template <class function> static int place_near_line(smesh &mesh, const int supports[2], const smesh_ratio &ratio,
                                                     bool &placed, function find_way)
{
    placed = false;
    face_side side;
    side.face = smesh_find_face(mesh, mesh.vertex_supports[supports[1]].face());
    if (!side.face)
        return status_error;
    smesh_get_side_uv(mesh, supports, side.ends.uv);
    for (int k = 0; k < 2; k++)
        TRY(side.evaluate(side.ends.uv[k], side.ends.xyz[k]));
    smesh_face_place place;
    TRY(smesh_bisect_on_face(side.face->cad, side.ends.uv, side.ends.xyz[0], side.ends.xyz[1], ratio, place));
    if (!std::isfinite(place.ratio))
        return status_ok;
    smesh_face_place foot = place;
    if (!smesh_straighten(side.face->cad, side.ends, ratio.wanted, foot))
        TRY(find_way(side, place));
    else if (std::abs(foot.ratio - ratio.wanted) <= std::max(most_shift, std::abs(place.ratio - ratio.wanted)))
        place = foot; // where the surface bends much it may lie near one end
    TRY(smesh_add_face_vertex(mesh, side.face->cad, place.uv, place.xyz));
    placed = true;
    return status_ok;
}

int smesh_face_split_point(smesh &mesh, const int supports[2], const smesh_ratio &ratio, bool &placed)
{
    return place_near_line(mesh, supports, ratio, placed, [](const face_side &side, smesh_face_place &place) {
        bool degenerate = false;
        TRY(is_degenerate(side, degenerate));
        smesh_surface_path path;
        return degenerate && smesh_face_path_point(*side.face, side.ends, points_a_side, path)
                   ? take_shorter(side, path, square_samples, place)
                   : status_ok;
    });
}

int smesh_face_split_point_new(smesh &mesh, const int supports[2], const smesh_ratio &ratio, bool &placed)
{
    return place_near_line(mesh, supports, ratio, placed, [](const face_side &side, smesh_face_place &place) {
        bool is_fair = true;
        TRY(smesh_uv_line_geodesic_check(side, place, is_fair));
        smesh_surface_path path;
        return !is_fair && smesh_lattice_path_point(*side.face, side.ends, path)
                   ? take_shorter(side, path, strip_samples, place)
                   : status_ok;
    });
}
