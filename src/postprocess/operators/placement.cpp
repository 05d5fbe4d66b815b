// On a face, bisection ends as soon as the ratio is near enough. On a curve it goes on to the ratio itself: the faces
// beside it have parameters of their own, and only there do all of them mean the same point.

#include "postprocess/operators/placement.h"

#include "foundation/surface_inverse.h"
#include "postprocess/operators/cuts.h"
#include "postprocess/surface/poles.h"

constexpr int least_evaluations = 15; // of a bisection on a face that doesn't arrive
constexpr double shortest_bracket = 1e-5;
constexpr double near_middle[2] = {0.33, 0.66}; // a place that will do all the same
constexpr double farthest = 10;                 // from the second end, in lengths of the side

constexpr double near_line = 0.05; // of the side: as far as that from the straight line is near enough

constexpr double same_ratio = 1e-11;
constexpr double same_parameter = 1e-14;
constexpr double ratio_astray = 0.17; // on a curve

// The ratio at which x lies between a and b; NaN when all three are one point.
static double ratio_of(const vec3 &x, const vec3 &a, const vec3 &b)
{
    const double from_a = length(x - a), from_b = length(x - b);
    return from_a + from_b > 0 ? from_a / (from_a + from_b) : NAN;
}

void smesh_set_size_between(smesh &mesh, int vertex, int a, int b)
{
    const double ratio = ratio_of(mesh.vertex(vertex).xyz, mesh.vertex(a).xyz, mesh.vertex(b).xyz);
    aniso_metric &size = mesh.sizes[vertex - 1];
    size = mesh.sizes[(ratio > 0.5 ? b : a) - 1]; // directions have no mean
    if (!mesh.has_option(smesh_option_anisotropic) && std::isfinite(ratio))
        size.size() = static_cast<float>((1 - ratio) * mesh.sizes[a - 1].size() + ratio * mesh.sizes[b - 1].size());
}

// ---- On faces ----

int smesh_bisect_on_face(orvel_cad_face *face, const vec2 (&uv)[2], const vec3 &a, const vec3 &b,
                         const smesh_ratio &ratio, smesh_face_place &place)
{
    double low = 0, high = 1;
    for (int count = 1; count <= least_evaluations || high - low > shortest_bracket; count++) {
        place.s = 0.5 * (low + high);
        place.uv = uv[0] + place.s * (uv[1] - uv[0]);
        TRY(surface_point(face, place.uv, place.xyz));
        place.ratio = ratio_of(place.xyz, a, b);
        if (ratio.holds(place.ratio) || !std::isfinite(place.ratio))
            break;
        (place.ratio < ratio.wanted ? low : high) = place.s;
    }
    return status_ok;
}

bool smesh_straighten(orvel_cad_face *face, const smesh_surface_ends &ends, double ratio, smesh_face_place &place)
{
    const vec3 &a = ends.xyz[0], &b = ends.xyz[1], straight = a + ratio * (b - a);
    const double distance2 = length2(place.xyz - straight);
    if (distance2 <= near_line * near_line * length2(b - a))
        return true;
    surface_projection search;
    search.near[0] = &ends.uv[0];
    search.near[1] = &ends.uv[1];
    search.near_enough2 = distance2;
    vec2 uv = place.uv;
    vec3 xyz;
    if (surface_newton_project(face, straight, uv, xyz, 0, &search) != status_ok || !(search.residual < distance2))
        return false;
    place.uv = uv;
    place.xyz = xyz;
    place.ratio = ratio_of(xyz, a, b);
    return true;
}

int smesh_add_face_vertex(smesh &mesh, orvel_cad_face *face, const vec2 &uv, const vec3 &xyz)
{
    TRY(smesh_reserve(mesh, 1, 0, 0));
    const int vertex = smesh_new_vertex(mesh);
    mesh.vertex(vertex).xyz = xyz;
    const int status = smesh_vertex_add_face_support(mesh, vertex, face, uv);
    if (status != status_ok)
        smesh_withdraw_vertex(mesh);
    return status;
}

// Whether parameters lie among those of a face. Beyond a pole the surface goes on, on the other side.
static bool holds(const smesh_face_info &face, const vec2 &uv)
{
    return uv.x >= face.uv_min.x && uv.x <= face.uv_max.x && uv.y >= face.uv_min.y && uv.y <= face.uv_max.y;
}

int smesh_place_on_face(smesh &mesh, const int supports[2], const smesh_ratio &ratio, bool &placed)
{
    const smesh_vertex_support &first = mesh.vertex_supports[supports[0]], &second = mesh.vertex_supports[supports[1]];
    smesh_surface_ends ends{{}, {mesh.vertex(first.vertex).xyz, mesh.vertex(second.vertex).xyz}};
    const vec3 &a = ends.xyz[0], &b = ends.xyz[1];
    const smesh_face_info *face = smesh_find_face(mesh, second.face());
    smesh_face_place place;
    placed = false;
    if (!face)
        return status_error;
    smesh_get_side_uv(mesh, supports, ends.uv);
    if (smesh_bisect_on_face(face->cad, ends.uv, a, b, ratio, place) != status_ok)
        return status_ok;          // the surface is not there everywhere
    smesh_face_place foot = place; // beside a pole, round which the line runs
    if (face->flags & smesh_face_degenerate && smesh_straighten(face->cad, ends, ratio.wanted, foot) &&
        ratio.holds(foot.ratio) && holds(*face, foot.uv))
        place = foot;
    const bool is_between = place.ratio > near_middle[0] && place.ratio < near_middle[1];
    if (!(ratio.holds(place.ratio) || is_between) ||
        (first.vertex != second.vertex && length(place.xyz - b) > farthest * length(a - b)))
        return status_ok;
    TRY(smesh_add_face_vertex(mesh, face->cad, place.uv, place.xyz));
    placed = true;
    return status_ok;
}

// ---- On curves ----

namespace
{

// A CAD edge or wire between the ends of a mesh edge, for s from 0 to 1.
struct curve_path {
    orvel_cad_edge *edge = nullptr;
    orvel_cad_face *face = nullptr; // of the edge
    orvel_cad_wire *wire = nullptr;
    bool is_in_space = false; // the edge has a curve there
    double from = 0, to = 0;

    double t(double s) const { return from + s * (to - from); }
    int at(double s, vec3 &xyz) const
    {
        if (wire)
            return orvel_cad_wire_curve(wire, t(s), xyz.data(), nullptr, nullptr);
        if (is_in_space)
            return orvel_cad_edge_curve3d(edge, t(s), xyz.data());
        vec2 uv;
        TRY(orvel_cad_edge_curve(edge, t(s), uv.data(), nullptr, nullptr));
        return surface_point(face, uv, xyz);
    }
};

struct curve_place {
    double s = 0;
    vec3 xyz;
    double ratio = 0;
    double misfit = 0; // of the path's ends to the two vertices, squared
};

// The supports of a mesh edge on which a vertex is placed, and the points between which it goes.
struct curve_supports {
    int edge;
    int first, end;
    vec3 a, b;
    bool is_part; // of a merged edge: the place may well lie on another part
};

} // namespace

// False when the support doesn't know its ends.
static int find_path(const smesh &mesh, const smesh_edge_support &support, curve_path &path, bool &found)
{
    found = support.ends[0] != smesh_no_support && support.ends[1] != smesh_no_support;
    if (!found)
        return status_ok;
    path.from = mesh.vertex_supports[support.ends[0]].uv.x;
    path.to = mesh.vertex_supports[support.ends[1]].uv.x;
    if (support.kind == smesh_edge_on_wire) {
        path.wire = support.wire();
        return status_ok;
    }
    path.edge = support.cad_edge();
    int32_t has_curve = 0;
    TRY(orvel_cad_edge_has_curve3d(path.edge, &has_curve));
    path.is_in_space = has_curve != 0;
    return orvel_cad_edge_get_face(path.edge, &path.face);
}

// Finds where the ratio has its wanted value, or else the end that comes nearest to it. Steps of the regula falsi, with
// the weight of an end that stays halved; every third one halves the bracket, whatever the path is like.
static int find_on_path(const curve_path &path, const curve_supports &where, double wanted, curve_place &place)
{
    curve_place ends[2];
    double weights[2];
    for (int k = 0; k < 2; k++) {
        ends[k].s = k;
        TRY(path.at(k, ends[k].xyz));
        ends[k].ratio = ratio_of(ends[k].xyz, where.a, where.b);
        weights[k] = ends[k].ratio - wanted;
    }
    const double misfit = std::min(length2(where.a - ends[0].xyz) + length2(where.b - ends[1].xyz),
                                   length2(where.a - ends[1].xyz) + length2(where.b - ends[0].xyz));
    place = std::abs(weights[0]) < std::abs(weights[1]) ? ends[0] : ends[1];
    int stayed = -1;
    for (int step = 1; weights[0] * weights[1] < 0 && std::abs(place.ratio - wanted) > same_ratio &&
                       ends[1].s - ends[0].s > same_parameter;
         step++) {
        const double share = step % 3 == 0 ? 0.5 : weights[0] / (weights[0] - weights[1]);
        place.s = ends[0].s + share * (ends[1].s - ends[0].s);
        TRY(path.at(place.s, place.xyz));
        place.ratio = ratio_of(place.xyz, where.a, where.b);
        const double weight = place.ratio - wanted;
        const int replaced = (weight < 0) == (weights[0] < 0) ? 0 : 1;
        ends[replaced] = place;
        weights[replaced] = weight;
        if (stayed == 1 - replaced)
            weights[1 - replaced] *= 0.5;
        stayed = 1 - replaced;
    }
    place.misfit = misfit;
    return status_ok;
}

static int add_supports(smesh &mesh, int vertex, const curve_path &path, double s)
{
    if (path.wire)
        return smesh_vertex_add_wire_support(mesh, vertex, path.wire, path.t(s));
    vec2 uv;
    TRY(orvel_cad_edge_curve(path.edge, path.t(s), uv.data(), nullptr, nullptr));
    TRY(smesh_vertex_add_edge_support(mesh, vertex, path.edge, path.t(s)));
    return smesh_vertex_add_face_support(mesh, vertex, path.face, uv);
}

// Gives a vertex its place on each curve, and that in space on the curve whose ends fit best.
static int place_on_supports(smesh &mesh, int vertex, const curve_supports &where, const smesh_ratio &ratio,
                             bool &placed)
{
    double best_misfit = INFINITY;
    for (int k = where.first; k < where.end; k++) {
        curve_path path;
        curve_place place;
        bool found = false;
        TRY(find_path(mesh, mesh.support(mesh.edge(where.edge), k), path, found));
        if (!found)
            return status_ok;
        TRY(find_on_path(path, where, ratio.wanted, place));
        const bool is_near = !where.is_part && std::abs(place.ratio - ratio.wanted) <= ratio_astray;
        if (!ratio.holds(place.ratio) && (!is_near || k + 1 == where.end))
            return status_ok;
        if (place.misfit < best_misfit) {
            best_misfit = place.misfit;
            mesh.vertex(vertex).xyz = place.xyz;
        }
        TRY(add_supports(mesh, vertex, path, place.s));
    }
    placed = best_misfit < INFINITY;
    return status_ok;
}

static int smesh_place_on_edge_uv(smesh &mesh, const curve_supports &where, const smesh_ratio &ratio, bool &placed)
{
    placed = false;
    TRY(smesh_reserve(mesh, 1, 0, 0));
    const int vertex = smesh_new_vertex(mesh);
    const int status = place_on_supports(mesh, vertex, where, ratio, placed);
    if (!placed)
        smesh_withdraw_vertex(mesh);
    return status;
}

int smesh_place_on_edge_curve(smesh &mesh, int edge, int a, int b, const smesh_ratio &ratio, bool &placed)
{
    curve_supports where{edge, 0, mesh.edge(edge).supports.count, mesh.vertex(a).xyz, mesh.vertex(b).xyz, false};
    if (mesh.edge(edge).setup_support_count == mesh.edge(edge).supports.count)
        return smesh_place_on_edge_uv(mesh, where, ratio, placed);
    placed = false;
    where.end = 0;
    where.is_part = true;
    for (int k = 0; k < mesh.edge(edge).groups.count && !placed; k++) {
        where.first = where.end;
        where.end += mesh.entries(mesh.edge(edge).groups)[k];
        if (where.first < where.end)
            TRY(smesh_place_on_edge_uv(mesh, where, ratio, placed));
    }
    return status_ok;
}

int smesh_place_on_wire(smesh &mesh, int edge, const smesh_ratio &ratio, bool cuts, bool &placed)
{
    const int a = mesh.edge(edge).vertices[0], b = mesh.edge(edge).vertices[1];
    const curve_supports where{edge, 0, mesh.edge(edge).supports.count, mesh.vertex(a).xyz, mesh.vertex(b).xyz, false};
    TRY(smesh_place_on_edge_uv(mesh, where, ratio, placed));
    if (!placed)
        return status_ok;
    const int vertex = mesh.vertices.count;
    smesh_set_size_between(mesh, vertex, a, b);
    if (!cuts) {
        mesh.edge(edge).node = vertex;
        return status_ok;
    }
    const int status = smesh_cut(mesh, vertex, edge, nullptr, 0, placed);
    if (!placed)
        smesh_withdraw_vertex(mesh);
    return status;
}
