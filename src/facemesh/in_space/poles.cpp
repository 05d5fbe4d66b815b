// Poles: a whole side of the parameter plane that is one point in space, where the surface closes. In the plane only
// the ends of the side are vertices, and a triangle at one of them sees its other corners from there; on the surface
// they are seen from the side as it passes them. Two corners that lie behind one another for the end, but have changed
// places along the side, make a triangle that is sound in the plane and turned over in space.
#include "facemesh/in_space/poles.h"

constexpr double least_turn = 1e-6; // from one corner to the next, seen from a pole: with less they lie in a line

int mesh2d_add_pole(mesh2d &mesh, int a, int b)
{
    constexpr int most_poles = UINT8_MAX; // what a point can number; the others count as common points
    const int reference = mesh.points[a].reference;
    if (!reference || mesh.points[b].reference != reference || mesh.poles.count == most_poles ||
        length2(mesh.points[b].uv - mesh.points[a].uv) == 0)
        return status_ok;
    TRY(mesh.poles.append({mesh.points[a].uv, mesh.points[b].uv}));
    mesh.points[a].pole = mesh.points[b].pole = static_cast<uint8_t>(mesh.poles.count);
    return status_ok;
}

// Where the line through a side passes a place, in lengths of the side.
static double along(const mesh2d_pole &pole, const vec2 &place)
{
    const vec2 side = pole.b - pole.a;
    return dot(place - pole.a, side) / length2(side);
}

static vec2 foot_on(const mesh2d_pole &pole, const vec2 &place)
{
    return pole.a + along(pole, place) * (pole.b - pole.a);
}

vec2 mesh2d_seen_from(const mesh2d &mesh, int point, const vec2 &place)
{
    const mesh2d_point &p = mesh.points[point];
    if (!p.pole)
        return p.uv;
    const mesh2d_pole &pole = mesh.poles[p.pole - 1];
    return pole.a + std::clamp(along(pole, place), 0.0, 1.0) * (pole.b - pole.a);
}

bool mesh2d_turned_at_pole(const mesh2d &mesh, const int (&poles)[3], const vec2 (&corners)[3])
{
    int k = 0;
    while (!poles[k])
        k++;
    if (poles[next_corner(k)] || poles[previous_corner(k)])
        return false;
    const mesh2d_pole &pole = mesh.poles[poles[k] - 1];
    const vec2 &p = corners[next_corner(k)], &q = corners[previous_corner(k)];
    const vec2 foot = foot_on(pole, 0.5 * (p + q));
    return signed_area(foot, p, q) <= least_turn * length(p - foot) * length(q - foot);
}

// Whether the two triangles that a swap would make are sound in the plane, and how large the smaller one is.
static bool can_flip(const mesh2d &mesh, int t, int edge, double &smallest)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int n = triangle.neighbours[edge];
    if (!n || triangle.kinds[edge] || !in_domain(mesh, mesh.triangles[n]) ||
        (triangle.mark | mesh.triangles[n].mark) != mesh2d_mark_free)
        return false;
    const int a = triangle.vertices[edge], b = triangle.vertices[next_corner(edge)],
              c = triangle.vertices[previous_corner(edge)];
    const int d = mesh.triangles[n].vertices[edge_towards(mesh.triangles[n], t)];
    smallest = std::min(signed_area(mesh, a, d, c), signed_area(mesh, a, b, d));
    return smallest > 0;
}

// Takes from a pole one of the edges that bound a triangle whose other corners have changed places.
static int remove_edge(mesh2d &mesh, int t, int at, bool &done)
{
    double areas[2] = {0, 0};
    const int edges[2] = {next_corner(at), previous_corner(at)};
    const bool first = can_flip(mesh, t, edges[0], areas[0]), second = can_flip(mesh, t, edges[1], areas[1]);
    done = first || second;
    return done ? mesh2d_flip_edge(mesh, t, edges[!first || (second && areas[1] > areas[0])]) : status_ok;
}

// The direction in which the surface faces on the whole, a little way off a pole.
static int facing(mesh2d &mesh, const mesh2d_pole &pole, const vec2 &off, vec3 &axis)
{
    constexpr int places = 4;
    axis = {};
    for (int i = 0; i < places; i++) {
        vec3 su, sv;
        surface_eval_move(mesh.eval, to_real(mesh, pole.a + ((i + 0.5) / places) * (pole.b - pole.a) + off));
        TRY(cad_eval_get_derivatives(mesh.eval, su, sv));
        const vec3 normal = cross(su, sv);
        if (length2(normal) > 0)
            axis += normal / length(normal);
    }
    return status_ok;
}

// A triangle that goes more than half round the pole shows its back: the vertex beyond it parts it in two.
static int part_wide_triangle(mesh2d &mesh, int t, int at, bool &done)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const mesh2d_point &a = mesh.points[triangle.vertices[at]], &b = mesh.points[triangle.vertices[next_corner(at)]],
                       &c = mesh.points[triangle.vertices[previous_corner(at)]];
    double area;
    vec3 axis;
    done = false;
    if (!mesh.eval.surface || b.pole || c.pole || !can_flip(mesh, t, at, area))
        return status_ok;
    const mesh2d_pole &pole = mesh.poles[a.pole - 1];
    const vec2 middle = 0.5 * (b.uv + c.uv);
    if (facing(mesh, pole, 0.5 * (middle - foot_on(pole, middle)), axis) != status_ok ||
        dot(cross(b.xyz - a.xyz, c.xyz - a.xyz), axis) >= 0)
        return status_ok;
    done = true;
    return mesh2d_flip_edge(mesh, t, at);
}

int mesh2d_unfold_poles(mesh2d &mesh)
{
    constexpr int most_swaps = 100; // at one pole
    if (mesh.poles.empty())
        return status_ok;
    TRY(mesh2d_build_neighbours(mesh));
    buffer<int> ball;
    for (int p = 1; p <= mesh.base_point_count; p++) {
        bool again = mesh.points[p].pole != 0;
        for (int swaps = 0; again && swaps < most_swaps; swaps++) {
            again = false;
            TRY(mesh2d_vertex_ball(mesh, p, ball));
            for (int i = 0; i < ball.count && !again; i++) {
                const mesh2d_triangle &t = mesh.triangles[ball[i]];
                const int at = corner_of(t, p);
                if (at < 0 || !in_domain(mesh, t))
                    continue;
                TRY(is_turned_over(mesh, t.vertices[0], t.vertices[1], t.vertices[2])
                        ? remove_edge(mesh, ball[i], at, again)
                        : part_wide_triangle(mesh, ball[i], at, again));
            }
        }
    }
    return status_ok;
}
