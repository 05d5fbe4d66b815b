// Poles: a whole side of the parameter plane that is one point in space, where the surface closes. In the plane only
// the ends of the side are vertices, and a triangle at one of them sees its other corners from there; on the surface
// they are seen from the side as it passes them. Two corners that lie behind one another for the end, but have changed
// places along the side, make a triangle that is sound in the plane and turned over in space.
#include "facemesh/poles.h"

int mesh2d_add_pole(mesh2d &mesh, int a, int b)
{
    constexpr int most_poles = UINT8_MAX; // what a point can number; the others count as common points
    const int reference = mesh.points[a].reference;
    if (!reference || mesh.points[b].reference != reference || mesh.poles.count == most_poles)
        return status_ok;
    TRY(mesh.poles.append({mesh.points[a].uv, mesh.points[b].uv}));
    mesh.points[a].pole = mesh.points[b].pole = static_cast<uint8_t>(mesh.poles.count);
    return status_ok;
}

double mesh2d_area_beside_pole(const mesh2d &mesh, const int (&poles)[3], const vec2 (&corners)[3])
{
    const double area = signed_area(corners[0], corners[1], corners[2]);
    int k = 0;
    while (!poles[k])
        k++;
    if (poles[next_corner(k)] || poles[previous_corner(k)])
        return area;
    const mesh2d_pole &pole = mesh.poles[poles[k] - 1];
    const vec2 &p = corners[next_corner(k)], &q = corners[previous_corner(k)], side = pole.b - pole.a;
    const vec2 passing = pole.a + (dot(0.5 * (p + q) - pole.a, side) / length2(side)) * side;
    return std::min(area, signed_area(passing, p, q));
}

// Takes from a pole one of the edges that bound a triangle which is turned over. done is false when none can go.
static int unfold(mesh2d &mesh, int t, int pole, bool &done)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int at = corner_of(triangle, pole);
    int best = -1;
    double largest = 0;
    done = false;
    for (const int k : {next_corner(at), previous_corner(at)}) {
        const int n = triangle.neighbours[k];
        if (!n || triangle.kinds[k] || !in_domain(mesh, mesh.triangles[n]) ||
            (triangle.mark | mesh.triangles[n].mark) != mesh2d_mark_free)
            continue;
        const int a = triangle.vertices[k], b = triangle.vertices[next_corner(k)],
                  c = triangle.vertices[previous_corner(k)];
        const int d = mesh.triangles[n].vertices[edge_towards(mesh.triangles[n], t)];
        const double after = std::min(signed_area(mesh, a, d, c), signed_area(mesh, a, b, d));
        if (after > largest) {
            largest = after;
            best = k;
        }
    }
    if (best < 0)
        return status_ok;
    done = true;
    return mesh2d_flip_edge(mesh, t, best);
}

int mesh2d_unfold_poles(mesh2d &mesh)
{
    if (mesh.poles.empty())
        return status_ok;
    TRY(mesh2d_build_neighbours(mesh));
    buffer<int> ball;
    for (int p = 1; p <= mesh.base_point_count; p++) {
        if (!mesh.points[p].pole)
            continue;
        for (bool again = true; again;) { // with one edge less at the pole every time
            again = false;
            TRY(mesh2d_vertex_ball(mesh, p, ball));
            for (int i = 0; i < ball.count && !again; i++) {
                const mesh2d_triangle &t = mesh.triangles[ball[i]];
                if (in_domain(mesh, t) && sound_area(mesh, t.vertices[0], t.vertices[1], t.vertices[2]) < 0)
                    TRY(unfold(mesh, ball[i], p, again));
            }
        }
    }
    return status_ok;
}
