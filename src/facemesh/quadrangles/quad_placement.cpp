// The advancing front of the quadrangle modes: it moves by rows of quadrangles. Over each edge two points are placed
// square to it at unit metric length, and the two triangles between them are forced into the mesh, frozen and paired.
#include "facemesh/triangles/boundary.h"
#include "facemesh/triangles/front.h"

#include <cmath>

constexpr int placement_limit = 40;
constexpr double length_tolerance = 0.005;
constexpr double cosine_tolerance = 0.1; // of the angle between the edge and a new side
constexpr double side_step = 0.13;       // part of the edge by which a slanting side moves
constexpr double flow_cosine_tolerance = 0.002;
constexpr double flow_side_step = 0.07;
constexpr double flow_length_step = 0.1; // of the length wanted, by how much the frame leans
constexpr double flow_lean = 0.4;
constexpr double along_frame = 0.5; // cosine from which the frame follows the edge
constexpr double first_ratio_bound = 3.0;
constexpr double ratio_bound = 1.1;
constexpr int ratio_trials = 10;
constexpr double widest_spread = 10;

// ---- Placement ----

// One side of the quadrangle over an edge: from an end of the edge to its new point.
struct quad_side {
    mesh2d_length_end end; // of the edge
    vec2 other_uv;         // the edge's other end
    vec3 other_xyz;
    mesh2d_front_point &point;
    double cosine = 0; // of the angle at the end between the edge and the side
};

// Moves the point of a side and measures the side; polyline A holds it afterwards. placed is false outside the boxes.
static int move_point(mesh2d &mesh, quad_side &side, const vec2 &uv, bool &placed)
{
    placed = mesh2d_point_in_box(mesh, uv);
    if (!placed)
        return status_ok;
    mesh2d_front_point &point = side.point;
    point.uv = uv;
    TRY(mesh2d_metric_at_uv(mesh, mesh.eval, uv, &point.metric, point.size));
    TRY(mesh2d_surface_point(mesh.eval, point.xyz));
    TRY(mesh2d_integrate_length(mesh, side.end, mesh2d_front_point_end(point), mesh.polylines[0]));
    side.cosine = mesh2d_corner_measure(side.end.xyz, side.other_xyz, point.xyz);
    return status_ok;
}

static double side_length(const mesh2d &mesh)
{
    return mesh.polylines[0].samples.back().length_2d;
}

// What a side aims at.
struct side_aim {
    double length = 1, cosine = 0;
    double cosine_tolerance = ::cosine_tolerance, step = side_step;
};

// Turns and stretches a side until it is right: every step goes halfway to the place at the right length, or halfway to
// it and a little along the edge.
static int relax_side(mesh2d &mesh, quad_side &side, const side_aim &aim, bool &placed, bool &right)
{
    placed = true;
    right = false;
    for (int i = 1; i < placement_limit; i++) {
        const double slant = side.cosine - aim.cosine;
        right =
            std::fabs(side_length(mesh) - aim.length) <= length_tolerance && std::fabs(slant) <= aim.cosine_tolerance;
        if (right)
            break;
        const vec2 at_length = mesh2d_polyline_place(mesh.polylines[0], &mesh2d_length_sample::length_2d, aim.length,
                                                     side.end.uv, side.point.uv);
        const vec2 along = aim.step * (side.other_uv - side.end.uv);
        const vec2 turned = slant < -aim.cosine_tolerance  ? side.point.uv + along
                            : slant > aim.cosine_tolerance ? side.point.uv - along
                                                           : at_length;
        TRY(move_point(mesh, side, 0.5 * (at_length + turned), placed));
        if (!placed)
            return status_ok;
    }
    return status_ok;
}

// The axis of a frame, in one sense or the other, that lies nearest to the direction from p to q: as a point at unit
// distance from p.
static int mesh2d_metric_frame_direction(const vec3 &p, const aniso_metric &frame, const vec3 &q, vec3 &result)
{
    const double distance = length(q - p);
    if (!(distance > 0))
        return status_error;
    const vec3 sought = p + (q - p) / distance;
    const vec3 d1 = metric_direction1(frame), d2 = metric_direction2(frame), d3 = cross(d1, d2);
    double nearest = INFINITY;
    for (const vec3 &axis : {d1, -d1, d2, -d2, d3, -d3})
        if (const double d = length2(p + axis - sought); d < nearest) {
            nearest = d;
            result = p + axis;
        }
    return status_ok;
}

// Brings the metric distance of a candidate's two points between the inverse of the longest and the longest.
static int mesh2d_correct_length_ratio(mesh2d &mesh, mesh2d_front_candidate &candidate, double longest)
{
    mesh2d_front_point *points = candidate.points;
    double distance = 0;
    const auto measure = [&] {
        TRY(mesh2d_integrate_length(mesh, mesh2d_front_point_end(points[0]), mesh2d_front_point_end(points[1]),
                                    mesh.polylines[0]));
        distance = side_length(mesh);
        return status_ok;
    };
    TRY(measure());
    const double shortest = 1 / longest;
    const bool too_short = distance < shortest;
    const vec2 middle = 0.5 * (points[0].uv + points[1].uv), half = points[1].uv - middle;
    double low = too_short ? 1 : 0, high = too_short ? widest_spread : 1;
    for (int trial = 0; trial < ratio_trials && (distance < shortest || distance > longest); trial++) {
        const double factor = 0.5 * (low + high);
        const vec2 places[2] = {middle - factor * half, middle + factor * half};
        if (too_short && !(mesh2d_point_in_box(mesh, places[0]) && mesh2d_point_in_box(mesh, places[1]))) {
            high = factor;
            continue;
        }
        for (int j = 0; j < 2; j++) {
            points[j].uv = places[j];
            TRY(mesh2d_metric_at_uv(mesh, mesh.eval, places[j], &points[j].metric, points[j].size));
            TRY(mesh2d_surface_point(mesh.eval, points[j].xyz));
        }
        TRY(measure());
        (distance > longest ? high : low) = factor;
    }
    return status_ok;
}

// How the frame at an end of the edge stands to the edge, with meshflow.
struct frame_lean {
    double frame = 0; // cosine between the edge and the axis nearest to the side
    double side = 0;  // and between the edge and the side as first placed
};

// With meshflow a side runs along the axis of the frame, and is a little longer or shorter where that leans far.
static int follow_frame(const quad_side &side, side_aim &aim, frame_lean &lean)
{
    vec3 axis;
    TRY(mesh2d_metric_frame_direction(side.end.xyz, side.end.size.metric, side.point.xyz, axis));
    lean = {mesh2d_corner_measure(side.end.xyz, side.other_xyz, axis), side.cosine};
    const double slant = side.cosine - lean.frame;
    aim.length += slant > flow_lean ? flow_length_step : slant < -flow_lean ? -flow_length_step : 0;
    aim.cosine = lean.frame;
    aim.cosine_tolerance = flow_cosine_tolerance;
    aim.step = flow_side_step;
    return status_ok;
}

// Places the point over one end of an edge: first along the edge's normal, then where the side is right. placed is
// false when that leads out of the boxes.
static int place_side(mesh2d &mesh, int end, int other_end, const vec2 &edge, bool flow, mesh2d_front_point &point,
                      frame_lean &lean, bool &placed)
{
    point.flags &= ~mesh2d_front_tight;
    quad_side side = {{}, mesh.points[other_end].uv, mesh.points[other_end].xyz, point};
    side_aim aim;
    TRY(mesh2d_vertex_end(mesh, end, true, side.end));
    const mesh2d_metric2d &m = side.end.metric;
    const double edge_length = length(edge);
    const vec2 normal = vec2{-edge.y, edge.x} / (edge_length > 0 ? edge_length : 1);
    TRY(move_point(mesh, side, side.end.uv + mesh2d_size_along(m, normal) * normal, placed));
    if (!placed)
        return status_ok;
    if (flow)
        TRY(follow_frame(side, aim, lean));
    bool right;
    TRY(relax_side(mesh, side, aim, placed, right));
    if (flow || !placed || right || !mesh.poles.empty())
        return status_ok;
    // Where the plane is much distorted its normal runs along the edge in space: what is square in the metric is a
    // better start, except near a pole, where the metric changes too fast.
    const vec2 square = {-m.m12 * edge.x - m.m22 * edge.y, m.m11 * edge.x + m.m12 * edge.y};
    TRY(move_point(mesh, side, side.end.uv + mesh2d_size_along(m, square) * square, placed));
    return placed ? relax_side(mesh, side, aim, placed, right) : status_ok;
}

static void set_place(mesh2d_front_point &point, const mesh2d_length_end &place)
{
    point.uv = place.uv;
    point.xyz = place.xyz;
    point.metric = place.metric;
    point.size = place.size;
}

// Places both points of a candidate. accepted is set when it joins the front.
static int place_points(mesh2d &mesh, mesh2d_front_candidate &candidate, int first, bool flow, int &accepted)
{
    candidate.flags &= ~mesh2d_candidate_existing_apex;
    mesh.polylines[0].flags |= mesh2d_polyline_length_2d;
    const int ends[2] = {candidate.a, candidate.b};
    mesh2d_front_point *points = candidate.points;
    const vec2 edge = mesh.points[candidate.b].uv - mesh.points[candidate.a].uv;
    bool in_layer = false;
    frame_lean lean[2];
    for (int j = 0; j < 2; j++) {
        bool placed;
        TRY(place_side(mesh, ends[j], ends[1 - j], edge, flow, points[j], lean[j], placed));
        if (!placed)
            return status_ok;
        if (mesh.eval.flags & surface_eval_in_layer) {
            points[j].size.flags |= mesh2d_size_in_layer;
            in_layer = true;
        }
    }
    if (flow && std::fabs(lean[0].frame) >= along_frame && std::fabs(lean[1].frame) >= along_frame) {
        // The frame runs along the edge: a triangle closes it.
        const int to = lean[0].side - lean[0].frame >= -along_frame ? 0 : 1;
        set_place(points[to], mesh2d_front_point_end(points[1 - to]));
    }
    if (!in_layer)
        TRY(mesh2d_correct_length_ratio(mesh, candidate, first ? first_ratio_bound : ratio_bound));
    accepted = 1;
    return status_ok;
}

// A failure leaves the edge out of the front.
static int try_to_place(mesh2d &mesh, mesh2d_front_candidate &candidate, int first, bool flow, int &accepted)
{
    accepted = 0;
    if (place_points(mesh, candidate, first, flow, accepted) != status_ok)
        mesh.flags |= mesh2d_surface_failed;
    return status_ok;
}

int mesh2d_quad_ideal_points(mesh2d &mesh, mesh2d_front_candidate &candidate, int first, int &accepted)
{
    return try_to_place(mesh, candidate, first, false, accepted);
}

int mesh2d_quad_ideal_points_meshflow(mesh2d &mesh, mesh2d_front_candidate &candidate, int first, int &accepted)
{
    const bool has_frame = mesh.flags & mesh2d_anisotropic;
    return try_to_place(mesh, candidate, first, has_frame, accepted);
}

// ---- Chains ----

// Front edge i is entry 2 i + 1 of the chain at its a and entry 2 i + 2 of that at its b; point.link heads the chains.
int mesh2d_quad_chain_candidates(mesh2d_frontal_context &context)
{
    mesh2d &mesh = *context.mesh;
    buffer<mesh2d_front_candidate> &front = context.candidates;
    if (front.empty())
        return status_ok;
    buffer<mesh2d_front_candidate> ordered;
    buffer<int> next;
    buffer<bool> taken;
    TRY(ordered.reserve_exact(front.capacity));
    TRY(next.resize(2 * front.count + 1));
    TRY(taken.resize(front.count));
    for (int i = front.count - 1; i >= 0; i--) {
        next[2 * i + 2] = std::exchange(mesh.points[front[i].b].link, 2 * i + 2);
        next[2 * i + 1] = std::exchange(mesh.points[front[i].a].link, 2 * i + 1);
    }
    for (int first = 0; first < front.count; first++) {
        int i = first, end = front[first].b;
        while (!taken[i]) {
            taken[i] = true;
            (void)ordered.append(front[i]); // there is room
            int &head = mesh.points[end].link;
            while (head && taken[(head - 1) / 2])
                head = next[head];
            if (!head)
                break;
            i = (head - 1) / 2;
            end = front[i].a == end ? front[i].b : front[i].a;
        }
    }
    for (const mesh2d_front_candidate &candidate : front)
        mesh.points[candidate.a].link = mesh.points[candidate.b].link = 0;
    front.swap(ordered);
    return status_ok;
}

// ---- Closing edges ----

static bool is_in_mesh(const mesh2d &mesh, const mesh2d_front_point &point)
{
    return (point.flags & mesh2d_front_inserted) ||
           ((point.flags & mesh2d_front_existing) && mesh.points[point.vertex].triangle);
}

// Neighbours in the chain that ended on one vertex over the far ends of both edges share the point between them.
static void share_points(buffer<mesh2d_front_candidate> &front, int index)
{
    mesh2d_front_point *points = front[index].points;
    if (index > 0 && front[index - 1].point_count == 2 && front[index - 1].points[0].vertex == points[0].vertex)
        points[0] = front[index - 1].points[1];
    if (index + 1 < front.count && front[index + 1].point_count == 2 &&
        front[index + 1].points[1].vertex == points[1].vertex)
        points[1] = front[index + 1].points[0];
}

// Forces the edges p-q and r-s; there is true when both are edges of the mesh.
static int force_edges(mesh2d_frontal_context &context, int p, int q, int r, int s, bool &there)
{
    const int first[2] = {p, q}, second[2] = {r, s};
    int missing = 1;
    if (p != q && r != s)
        TRY(mesh2d_force_edge(*context.mesh, first, second, context.frozen_colour, missing));
    there = missing == 0;
    return status_ok;
}

// The second triangle of a quadrangle, beyond the edge from b to its first new point; t is the first triangle.
static int accept_second(mesh2d_frontal_context &context, mesh2d_front_candidate &candidate, int t, bool first_accepted)
{
    mesh2d &mesh = *context.mesh;
    mesh2d_front_point &point = candidate.points[1];
    const int edge = corner_of(mesh.triangles[t], candidate.a);
    const int n = edge < 0 ? 0 : mesh.triangles[t].neighbours[edge];
    if (!n)
        return status_ok;
    candidate.flags |= mesh2d_candidate_done;
    if (corner_of(mesh.triangles[n], point.vertex) >= 0) {
        TRY(mesh2d_freeze(context, n));
        const bool may_pair = !mesh.triangles[t].kinds[edge] && !mesh.triangles[t].pair && !mesh.triangles[n].pair;
        if (first_accepted && may_pair && in_domain(mesh, mesh.triangles[n]))
            mesh2d_pair(mesh, t, edge);
        return status_ok;
    }
    point.vertex = mesh.triangles[n].vertices[edge_towards(mesh.triangles[n], t)];
    mesh2d_length_end end;
    TRY(mesh2d_vertex_end(mesh, point.vertex, true, end));
    set_place(point, end);
    return status_ok;
}

int mesh2d_quad_accept_candidate(mesh2d_frontal_context &context, int index)
{
    mesh2d &mesh = *context.mesh;
    mesh2d_front_candidate &candidate = context.candidates[index];
    if (candidate.flags & mesh2d_candidate_done)
        return status_ok;
    share_points(context.candidates, index);
    const mesh2d_front_point *points = candidate.points;
    if (!is_in_mesh(mesh, points[0]) || !is_in_mesh(mesh, points[1]) || !is_forcing_due(candidate))
        return status_ok;

    const int a = candidate.a, b = candidate.b, p0 = points[0].vertex, p1 = points[1].vertex;
    bool there;
    int t, apex;
    TRY(force_edges(context, a, p0, b, p0, there));
    if (!there) {
        TRY(force_edges(context, b, p1, a, p1, there));
        if (!there)
            return status_ok;
        TRY(mesh2d_front_inner_triangle(mesh, candidate, t, apex));
        candidate.flags |= mesh2d_candidate_done;
        return t ? mesh2d_freeze(context, t) : status_ok;
    }
    TRY(mesh2d_front_inner_triangle(mesh, candidate, t, apex));
    const bool accepted = t && apex == p0;
    if (accepted)
        TRY(mesh2d_freeze(context, t));
    if (p0 == p1) {
        if (accepted)
            candidate.flags |= mesh2d_candidate_done;
        return status_ok;
    }
    TRY(force_edges(context, b, p1, p1, p0, there));
    if (!there || !t)
        return status_ok;
    // Forcing may have turned the inner triangle when it wasn't accepted.
    TRY(mesh2d_front_inner_triangle(mesh, candidate, t, apex));
    return t ? accept_second(context, candidate, t, accepted) : status_ok;
}
