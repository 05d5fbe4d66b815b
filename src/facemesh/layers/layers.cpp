// Structured boundary layers grow: the outermost points of the rows move outwards in small steps along the bisectors of
// their sectors, all rows in turn, and a row stops where its next step would meet another one or fold an element; the
// inner points follow by the progression of the heights.
#include "facemesh/layers/layers.h"

#include "facemesh/metric_length.h"
#include "facemesh/quadrangles/quads.h"
#include "facemesh/quality.h"
#include "facemesh/triangles/delaunay.h"

#include <algorithm>
#include <cmath>

constexpr int growth_steps = 20;      // from nothing to the full thickness
constexpr double folded_area = -1e-7; // in the normalised plane, below what rounding makes of a flat triangle

// The search for the place of a row's outermost point.
constexpr int placement_iterations = 40;
constexpr double cosine_tolerance = 0.1;
constexpr double distance_tolerance = 0.005; // relative
constexpr double straight_cosine = 0.22;     // of half the angle between edges that run nearly straight on

static int outermost_point(const mesh2d_layer_rows &layers, const mesh2d_layer_row &row)
{
    return mesh2d_layers_row_point(layers, row, row.layer_count);
}

// ---- Places ----

static int surface_at(mesh2d &mesh, const vec2 &uv, vec3 &xyz)
{
    surface_eval_move(mesh.eval, to_real(mesh, uv));
    return mesh2d_surface_point(mesh.eval, xyz);
}

// The normal has no unit length, and none at all where the surface has no derivatives.
static int surface_and_normal_at(mesh2d &mesh, const vec2 &uv, vec3 &xyz, vec3 &normal)
{
    vec3 su, sv;
    TRY(surface_at(mesh, uv, xyz));
    normal = cad_eval_get_derivatives(mesh.eval, su, sv) == status_ok ? cross(su, sv) : vec3{};
    return status_ok;
}

// The point at about a distance from a vertex along the bisector of two normals.
static int mesh2d_layers_bisector_point(mesh2d &mesh, double distance, const mesh2d_point &vertex, const vec2 &normal1,
                                        const vec2 &normal2, vec2 &uv)
{
    const vec2 direction = unit(0.5 * (normal1 + normal2));
    vec3 xyz;
    TRY(surface_at(mesh, vertex.uv + direction, xyz));
    const double reached = length(xyz - vertex.xyz);
    if (reached == 0)
        return status_error;
    uv = vertex.uv + distance / reached * direction;
    return status_ok;
}

// The point at a distance from both edges of a sector: where the lines beside them cross, which is too far away, if
// anywhere, when the edges run straight on.
static int offset_crossing(mesh2d &mesh, double distance, const mesh2d_point &vertex, const vec2 (&ends)[2],
                           const vec3 (&ends_xyz)[2], bool is_straight, vec2 &uv)
{
    // The sector lies to the left of the way from the first end over the vertex to the second.
    const vec2 along[2] = {vertex.uv - ends[0], ends[1] - vertex.uv};
    vec2 normals[2], beside[2];
    for (int i = 0; i < 2; i++)
        normals[i] = unit(vec2{-along[i].y, along[i].x});
    const double turn = cross(along[0], along[1]);
    if (turn == 0 || is_straight)
        return mesh2d_layers_bisector_point(mesh, distance, vertex, normals[0], normals[1], uv);
    for (int i = 0; i < 2; i++) {
        // The normal need not stand upright on the edge in space.
        const vec3 edge = vertex.xyz - ends_xyz[i];
        vec3 xyz;
        TRY(surface_at(mesh, ends[i] + normals[i], xyz));
        const double reached = length(cross(xyz - ends_xyz[i], edge)) / length(edge);
        if (!(reached > 0))
            return status_error;
        beside[i] = ends[i] + distance / reached * normals[i];
    }
    uv = beside[0] + cross(beside[1] - beside[0], along[1]) / turn * along[0];
    return status_ok;
}

// The far ends of the edges beside a row, the second edge first; where one is missing, the point straight ahead of the
// other.
static int find_sector_ends(mesh2d &mesh, const mesh2d_layer_row &row, vec2 (&ends)[2], vec3 (&ends_xyz)[2])
{
    for (int i = 0; i < 2; i++)
        if (const int n = row.neighbours[1 - i]) {
            ends[i] = mesh.points[n].uv;
            ends_xyz[i] = mesh.points[n].xyz;
        } else {
            ends[i] = 2 * mesh.points[row.vertex].uv - mesh.points[row.neighbours[i]].uv;
            TRY(surface_at(mesh, ends[i], ends_xyz[i]));
        }
    return status_ok;
}

// A place for the outermost point of a row, at a distance from both edges and in the middle between them.
static int place_point(mesh2d &mesh, const mesh2d_layer_row &row, double distance, vec2 &uv, bool &found)
{
    const mesh2d_point &vertex = mesh.points[row.vertex];
    vec2 ends[2];
    vec3 ends_xyz[2];
    found = false;
    const bool is_straight = std::fabs(row.half_angle_cosine) < straight_cosine;
    TRY(find_sector_ends(mesh, row, ends, ends_xyz));
    TRY(offset_crossing(mesh, distance, vertex, ends, ends_xyz, is_straight, uv));

    // The plane distorts lengths and angles, so the place is corrected until it's right in space. Only where the edges
    // run straight on is the distance from the vertex corrected, too.
    const double from_vertex = distance / std::sqrt(1 - row.half_angle_cosine * row.half_angle_cosine);
    const vec2 along = (vertex.uv - ends[0]) / length(vertex.xyz - ends_xyz[0]); // by unit length in space
    for (int iteration = 0;; iteration++) {
        vec3 xyz;
        if (!mesh2d_point_in_box(mesh, uv))
            return status_ok;
        TRY(surface_at(mesh, uv, xyz));
        const double reached = length(xyz - vertex.xyz);
        const double lean =
            angle_cosine_3d(xyz, vertex.xyz, ends_xyz[0]) - angle_cosine_3d(xyz, vertex.xyz, ends_xyz[1]);
        const bool is_off = is_straight && std::fabs(reached - from_vertex) > distance_tolerance * from_vertex;
        const bool is_leaning = std::fabs(lean) > cosine_tolerance;
        found = !is_off && !is_leaning;
        if (found || iteration == placement_iterations || reached == 0)
            return status_ok;
        const vec2 at_distance = is_off ? vertex.uv + from_vertex / reached * (uv - vertex.uv) : uv;
        const double sideways = 0.5 * lean * reached; // upright over edges that run straight on
        const vec2 balanced = is_leaning ? uv + sideways * along : at_distance;
        uv = 0.5 * (at_distance + balanced);
    }
}

// Whether there is such a place; there's none where the surface can't be evaluated.
static bool mesh2d_layers_place_points(mesh2d &mesh, const mesh2d_layer_row &row, double distance, vec2 &uv)
{
    bool found;
    return distance > 0 && place_point(mesh, row, distance, uv, found) == status_ok && found;
}

// ---- Growth ----

struct growth {
    mesh2d &mesh;
    double least2 = 0;     // squared distance from which points may come no nearer to each other
    bool is_first = true;  // step, without which a row is lost: it goes into narrow places too
    buffer<int> ball{};    // the triangles around the point at hand
    buffer<int> located{}; // those at its next place
};

// The halves of concave quadrangles around the point at hand, other than those of the layers.
static int count_concave(const growth &g)
{
    int count = 0;
    for (int t : g.ball) {
        const mesh2d_triangle &triangle = g.mesh.triangles[t];
        count += triangle.pair && triangle.mark != mesh2d_mark_layer &&
                 !mesh2d_pair_convex_uv(g.mesh, t, partner_edge(triangle));
    }
    return count;
}

// Whether a triangle around the point at hand is turned over, also one that was flat before the point moved.
static bool folds_triangle(const growth &g)
{
    return std::any_of(g.ball.begin(), g.ball.end(), [&](int t) {
        const int *v = g.mesh.triangles[t].vertices;
        return signed_area(g.mesh, v[0], v[1], v[2]) < folded_area;
    });
}

// Whether a triangle has a side on a wall or on a layer, which stays there.
static bool is_beside_wall(const mesh2d &mesh, const mesh2d_triangle &triangle)
{
    for (int k = 0; k < 3; k++)
        if (triangle.kinds[k] || mesh.triangles[triangle.neighbours[k]].mark == mesh2d_mark_layer)
            return true;
    return false;
}

// Whether a step turns over in space what is sound in the plane, as slender triangles on a curved surface may be: an
// element of the layers, or one between them and a wall. The surface may bend from the point, where its normal is `up`,
// to the middle of the element: both count.
static bool folds_in_space(const growth &g, int id, const vec3 &before, const vec3 &up)
{
    constexpr double level = 0.7; // cosine between an element and the surface from which it's sound all over
    mesh2d &mesh = g.mesh;
    return std::any_of(g.ball.begin(), g.ball.end(), [&](int t) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        const bool in_layer = triangle.mark == mesh2d_mark_layer;
        if (!in_layer && !(in_domain(mesh, triangle) && is_beside_wall(mesh, triangle)))
            return false;
        const int k = corner_of(triangle, id);
        const mesh2d_point &point = mesh.points[id];
        const mesh2d_point &a = mesh.points[triangle.vertices[next_corner(k)]];
        const mesh2d_point &b = mesh.points[triangle.vertices[previous_corner(k)]];
        const vec3 own = cross(a.xyz - point.xyz, b.xyz - point.xyz);
        if (dot(own, up) > level * length(own) * length(up))
            return false;
        const auto turns = [&](const vec3 &normal) {
            const auto is_turned = [&](const vec3 &at) { return dot(cross(a.xyz - at, b.xyz - at), normal) < 0; };
            return is_turned(point.xyz) && (in_layer || !is_turned(before));
        };
        vec3 middle, up_there;
        return turns(up) || (surface_and_normal_at(mesh, (point.uv + a.uv + b.uv) / 3, middle, up_there) == status_ok &&
                             turns(up_there));
    });
}

// Whether a point that moved comes too near a corner of the elements around it.
static bool is_crowded(const growth &g, int id, const vec3 &before)
{
    const mesh2d &mesh = g.mesh;
    const vec3 &now = mesh.points[id].xyz;
    const auto comes_near = [&](int other) {
        const vec3 &at = mesh.points[other].xyz;
        return other && other != id && length2(now - at) < g.least2 && length2(now - at) < length2(before - at);
    };
    return std::any_of(g.ball.begin(), g.ball.end(), [&](int t) {
        const int *v = mesh.triangles[t].vertices, *w = mesh.triangles[partner(mesh.triangles[t])].vertices;
        return std::any_of(v, v + 3, comes_near) || std::any_of(w, w + 3, comes_near);
    });
}

// The squared length of the shorter edge beside a row.
static double segment_length2(const mesh2d &mesh, const mesh2d_layer_row &row)
{
    double shortest2 = INFINITY;
    for (int n : row.neighbours)
        if (n)
            shortest2 = std::min(shortest2, length2(mesh.points[n].xyz - mesh.points[row.vertex].xyz));
    return shortest2;
}

static bool is_convex_in_space(const mesh2d &mesh, const int (&corners)[4], const vec3 &up)
{
    for (int k = 0; k < 4; k++) {
        const vec3 &at = mesh.points[corners[k]].xyz;
        const vec3 next = mesh.points[corners[(k + 1) % 4]].xyz - at, last = mesh.points[corners[(k + 3) % 4]].xyz - at;
        if (dot(cross(next, last), up) < 0)
            return false;
    }
    return true;
}

// The sine of an obtuse corner between two points; 1 of another one.
static double obtuse_sine(const vec3 &a, const vec3 &corner, const vec3 &b)
{
    const vec3 to_a = a - corner, to_b = b - corner;
    return dot(to_a, to_b) < 0 ? length(cross(to_a, to_b)) / (length(to_a) * length(to_b)) : 1;
}

constexpr double least_sine = 0.17; // of a corner that a step may leave nearly a half turn

// Whether a step of one top of two rows does so at the tops.
static bool flattens_layer(const vec3 (&feet)[2], const vec3 &top, const vec3 &before, const vec3 &other_top)
{
    const auto worst = [&](const vec3 &at) {
        return std::min(obtuse_sine(feet[0], at, other_top), obtuse_sine(feet[1], other_top, at));
    };
    constexpr double noticeable = 0.95; // at the sharp corners of a face they are flat from the start
    const double now = worst(top);
    return now < least_sine && now < noticeable * worst(before);
}

// The corners of an element, counter-clockwise; a quadrangle is given by either half.
static int element_corners(const mesh2d &mesh, int triangle, int (&corners)[4])
{
    const mesh2d_triangle &t = mesh.triangles[triangle];
    std::copy_n(t.vertices, 3, corners);
    if (!t.pair)
        return 3;
    const mesh2d_triangle &other = mesh.triangles[partner(t)];
    const int diagonal = partner_edge(t);
    corners[0] = t.vertices[diagonal];
    corners[1] = t.vertices[next_corner(diagonal)];
    corners[2] = other.vertices[edge_towards(other, triangle)];
    corners[3] = t.vertices[previous_corner(diagonal)];
    return 4;
}

// Whether a step flattens an element ahead of the layers: a quadrangle, or a triangle that is squeezed between two
// layers, or one and a wall, where nothing can part it.
static bool flattens_ahead(const growth &g, int id, const vec3 &before)
{
    const mesh2d &mesh = g.mesh;
    const auto worst_sine = [&](int triangle, const vec3 &moved) {
        const mesh2d_triangle &t = mesh.triangles[triangle];
        int corners[4];
        const int count = element_corners(mesh, triangle, corners);
        const auto place = [&](int k) { return corners[k] == id ? moved : mesh.points[corners[k]].xyz; };
        double sine = 1;
        for (int k = 0; k < count; k++) {
            const bool is_free = count == 3 && !t.kinds[k] && mesh.triangles[t.neighbours[k]].mark != mesh2d_mark_layer;
            if (!is_free)
                sine = std::min(sine, obtuse_sine(place((k + 1) % count), place(k), place((k + count - 1) % count)));
        }
        return sine;
    };
    return !g.is_first && std::any_of(g.ball.begin(), g.ball.end(), [&](int t) {
        if (mesh.triangles[t].mark == mesh2d_mark_layer || !in_domain(mesh, mesh.triangles[t]))
            return false;
        const double now = worst_sine(t, mesh.points[id].xyz);
        return now < least_sine && now < worst_sine(t, before);
    });
}

// Whether the outermost point of a row, which stands at its new place, leaves the quadrangles beside it convex.
static bool keeps_layers(const mesh2d &mesh, const mesh2d_layer_row &row, int point, const vec3 &before, const vec3 &up)
{
    for (int i = 0; i < 2; i++) {
        const mesh2d_layer_row &other = mesh.layers->rows[row.neighbour_rows[i]];
        if (!row.neighbour_rows[i] || (other.flags & mesh2d_row_no_layers))
            continue;
        const int top = outermost_point(*mesh.layers, other);
        if (!(mesh.points[top].flags & mesh2d_point_inserted))
            continue;
        int corners[4] = {row.vertex, other.vertex, top, point};
        if (i == 1) {
            std::swap(corners[0], corners[1]);
            std::swap(corners[2], corners[3]);
        }
        if (!mesh2d_quad_convex_uv(mesh, corners[0], corners[1], corners[2], corners[3]) ||
            (!is_triangle_mode(mesh) && !is_convex_in_space(mesh, corners, up)) ||
            flattens_layer({mesh.points[row.vertex].xyz, mesh.points[other.vertex].xyz}, mesh.points[point].xyz, before,
                           mesh.points[top].xyz))
            return false;
    }
    return true;
}

// Whether the next place of a layer point lies in a layer.
static int meets_layer(growth &g, int point, const vec2 &uv, bool &meets)
{
    mesh2d &mesh = g.mesh;
    int last;
    g.located.clear();
    TRY(mesh2d_locate_point(mesh, uv, mesh.points[point].triangle, g.located, last));
    if (g.located.empty())
        TRY(mesh2d_locate_point_robust(mesh, uv, last, g.located));
    meets = std::any_of(g.located.begin(), g.located.end(), [&](int t) {
        // The fan of a free end may meet in this very point.
        return mesh.triangles[t].mark == mesh2d_mark_layer && corner_of(mesh.triangles[t], point) < 0;
    });
    return status_ok;
}

// Moves the outermost point of a row unless that meets another layer or folds an element, or the surface has no answer
// there.
static int move_outermost(growth &g, const mesh2d_layer_row &row, const vec2 &uv, bool &moved)
{
    mesh2d &mesh = g.mesh;
    const int id = outermost_point(*mesh.layers, row);
    mesh2d_point &point = mesh.points[id];
    bool meets;
    int ok;
    moved = false;
    TRY(meets_layer(g, id, uv, meets));
    if (meets)
        return status_ok;
    TRY(mesh2d_vertex_ball(mesh, id, g.ball));
    TRY(mesh2d_check_vertex_move_strict(mesh, id, uv, g.ball, ok));
    if (!ok)
        return status_ok;

    const mesh2d_point before = point;
    const int concave = count_concave(g);
    point.uv = uv;
    vec3 up;
    const int status = surface_and_normal_at(mesh, uv, point.xyz, up);
    moved = status == status_ok && !folds_triangle(g) && !folds_in_space(g, id, before.xyz, up) &&
            count_concave(g) <= concave && !is_crowded(g, id, before.xyz) && !flattens_ahead(g, id, before.xyz) &&
            keeps_layers(mesh, row, id, before.xyz, up);
    if (moved)
        point.flags |= mesh2d_point_inserted;
    else
        point = before;
    return status_ok;
}

// Moves a free vertex unless that folds or flattens an element or brings two vertices together.
static int shift_vertex(growth &g, int id, const vec2 &step, bool &moved)
{
    mesh2d &mesh = g.mesh;
    const vertex_place before = mesh2d_vertex_place(mesh, id);
    TRY(mesh2d_vertex_ball(mesh, id, g.ball));
    const int concave = count_concave(g);
    moved = false;
    if (mesh2d_place_vertex(mesh, id, before.uv + step) != status_ok) // where the CAD gives no answer
        return status_ok;
    moved = !folds_triangle(g) && count_concave(g) <= concave && !is_crowded(g, id, before.xyz) &&
            !flattens_ahead(g, id, before.xyz);
    if (!moved)
        mesh2d_put_vertex(mesh, id, before);
    return status_ok;
}

// Calls visit(vertex) for all other corners of the elements around a point.
template <class visitor> static int visit_around(const mesh2d &mesh, int point, visitor visit)
{
    buffer<int> around;
    TRY(mesh2d_vertex_ball(mesh, point, around));
    for (int t : around) {
        const mesh2d_triangle &triangle = mesh.triangles[t], &other = mesh.triangles[partner(triangle)];
        TRY(visit(triangle.vertices[next_corner(corner_of(triangle, point))]));
        if (triangle.pair && corner_of(other, point) < 0)
            TRY(visit(other.vertices[edge_towards(other, t)])); // beyond the diagonal of a quadrangle
    }
    return status_ok;
}

// Shifts a free vertex, if need be once those in its way, at most so many behind each other, have been shifted too.
static int push_vertex(growth &g, int id, const vec2 &step, int depth, bool &moved)
{
    const mesh2d &mesh = g.mesh;
    constexpr double part_passed_on = 0.8;
    moved = false;
    if (!mesh2d_is_movable(mesh.points[id]))
        return status_ok;
    TRY(shift_vertex(g, id, step, moved));
    if (moved || depth == 0)
        return status_ok;
    TRY(visit_around(mesh, id, [&](int ahead) {
        bool made_way;
        return dot(mesh.points[ahead].uv - mesh.points[id].uv, step) > 0
                   ? push_vertex(g, ahead, part_passed_on * step, depth - 1, made_way)
                   : status_ok;
    }));
    return shift_vertex(g, id, step, moved);
}

// Shifts the free vertices around a layer point by a little more than its next step, or as far away from it. There are
// some when the face was meshed before its layers grow.
static int make_way(growth &g, int point, const vec2 &step)
{
    const mesh2d &mesh = g.mesh;
    constexpr int most_pushed = 3; // one behind the other
    return visit_around(mesh, point, [&](int id) {
        bool moved;
        TRY(push_vertex(g, id, step, most_pushed, moved));
        const vec2 away = mesh.points[id].uv - mesh.points[point].uv;
        return moved ? status_ok : push_vertex(g, id, length(step) * unit(away), 0, moved);
    });
}

// Merges the layer points of a row into its vertex.
static int remove_layers(mesh2d &mesh, mesh2d_layer_row &row)
{
    for (int level = row.layer_count; level > 0; level--) {
        const int point = mesh2d_layers_row_point(*mesh.layers, row, level);
        const int onto = level > 1 ? mesh2d_layers_row_point(*mesh.layers, row, level - 1) : row.vertex;
        int done;
        TRY(mesh2d_collapse_vertex(mesh, point, onto, nullptr, 1, done));
        if (!done)
            return status_error;
    }
    row.flags |= mesh2d_row_no_layers;
    return status_ok;
}

// Moves the outermost point of a row to a distance from the boundary, once the free vertices there have made way if
// need be.
static int grow_row(growth &g, const mesh2d_layer_row &row, double distance, bool &grown)
{
    constexpr double nearest = 0.2; // over the edges beside a row
    vec2 uv;
    grown = false;
    if (!mesh2d_layers_place_points(g.mesh, row, distance, uv))
        return status_ok;
    g.least2 = nearest * nearest * segment_length2(g.mesh, row);
    TRY(move_outermost(g, row, uv, grown));
    if (grown)
        return status_ok;
    const int outermost = outermost_point(*g.mesh.layers, row);
    constexpr double more_than_step = 1.2;
    TRY(make_way(g, outermost, more_than_step * (uv - g.mesh.points[outermost].uv)));
    return move_outermost(g, row, uv, grown);
}

// All rows take every step in turn. One that can't take its first step loses its layers, a later one freezes it.
static int grow_rows(mesh2d &mesh)
{
    growth g{mesh};
    mesh2d_layer_rows &layers = *mesh.layers;
    bool any = true;
    for (int step = 1; step <= growth_steps && any; step++) {
        any = false;
        g.is_first = step == 1;
        for (int r = 1; r < layers.rows.count; r++) {
            mesh2d_layer_row &row = layers.rows[r];
            if (row.flags)
                continue;
            const double thickness = mesh.layer_specs[row.specification].thickness;
            bool grown;
            TRY(grow_row(g, row, thickness * step / growth_steps, grown));
            any |= grown;
            if (!grown && step == 1)
                TRY(remove_layers(mesh, row));
            else if (!grown)
                row.flags |= mesh2d_row_frozen;
        }
    }
    return status_ok;
}

// Moves an inner point along the surface to where it stands above the straight line in space from its vertex to the
// outermost point, in so many steps. The line in the parameter plane may leave the space between the sides of a sharp
// corner.
static void straighten(mesh2d &mesh, const vec3 &on_line, int steps, mesh2d_point &point)
{
    vec2 uv = point.uv;
    point.xyz = on_line; // as long as the surface gives no answer
    for (int i = 0; i <= steps; i++) {
        vec3 xyz, su, sv;
        vec2 step;
        if (surface_at(mesh, uv, xyz) != status_ok) {
            mesh.flags |= mesh2d_surface_failed;
            return;
        }
        point.uv = uv;
        point.xyz = xyz;
        if (i == steps || cad_eval_get_derivatives(mesh.eval, su, sv) != status_ok)
            return;
        const double jacobian[6] = {su.x, sv.x, su.y, sv.y, su.z, sv.z};
        if (!smesh_solve_3x2_lsq(jacobian, step, on_line - xyz))
            return;
        uv += step * mesh.scale;
    }
}

// Puts the inner points of a row between its vertex and its outermost point: on the straight line in the parameter
// plane, and from there in so many steps towards the one in space.
static void spread_row(mesh2d &mesh, const mesh2d_layer_row &row, int steps)
{
    const mesh2d_layer_rows &layers = *mesh.layers;
    const mesh2d_layer_spec &specification = mesh.layer_specs[row.specification];
    const mesh2d_point foot = mesh.points[row.vertex], top = mesh.points[outermost_point(layers, row)];
    double layer = specification.first_height, height = 0;
    for (int level = 1; level < row.layer_count; level++, layer *= specification.growth) {
        mesh2d_point &point = mesh.points[mesh2d_layers_row_point(layers, row, level)];
        height += layer;
        const double part = height / specification.thickness;
        point.uv = foot.uv + part * (top.uv - foot.uv);
        straighten(mesh, foot.xyz + part * (top.xyz - foot.xyz), steps, point);
        point.flags |= mesh2d_point_inserted;
    }
}

// Whether an element beside the inner points of a row is turned over.
static int folds_beside(growth &g, const mesh2d_layer_row &row, bool &folds)
{
    folds = false;
    for (int level = 1; level < row.layer_count && !folds; level++) {
        TRY(mesh2d_vertex_ball(g.mesh, mesh2d_layers_row_point(*g.mesh.layers, row, level), g.ball));
        folds = folds_triangle(g);
    }
    return status_ok;
}

// Rows that are straight in space can cross where they stand beside a very short edge. They stay straight in the
// parameter plane there, where nothing crosses between straight rows.
static int spread_inner_points(mesh2d &mesh)
{
    constexpr int steps = 2;
    growth g{mesh};
    buffer<int> in_space; // the rows that are straight there
    const mesh2d_layer_rows &layers = *mesh.layers;
    for (int r = 1; r < layers.rows.count; r++)
        if (!(layers.rows[r].flags & mesh2d_row_no_layers)) {
            spread_row(mesh, layers.rows[r], steps);
            TRY(in_space.append(r));
        }
    for (int before = 0; before != in_space.count;) { // one that changes may fold the next
        before = in_space.count;
        in_space.count = 0;
        for (int i = 0; i < before; i++) {
            const int r = in_space.data[i];
            bool folds;
            TRY(folds_beside(g, layers.rows[r], folds));
            if (folds)
                spread_row(mesh, layers.rows[r], 0);
            else
                in_space[in_space.count++] = r;
        }
    }
    for (int t = 1; t <= mesh.triangle_count; t++)
        mesh2d_triangle_changed(mesh, t);
    return status_ok;
}

int mesh2d_layers_build(mesh2d &mesh, int structured)
{
    const bool coarsened = !structured && mesh2d_makes(mesh, "full_quad");
    const mesh2d_boundary_edges &edges = coarsened ? mesh.fine_edges : mesh.edges;
    if (edges.count() == 0)
        return status_error;
    mesh.layers = owned<mesh2d_layer_rows>::make();
    if (!mesh.layers)
        return status_no_memory;
    TRY(mesh2d_layers_build_rows(mesh, edges));
    if (mesh.layers->rows.count <= 1) {
        mesh.layers.reset();
        return status_ok;
    }
    TRY(mesh2d_layers_assemble(mesh, edges));
    TRY(grow_rows(mesh));
    return spread_inner_points(mesh);
}
