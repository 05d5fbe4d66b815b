// Turning the side between two quadrangles. These are pairs of triangles: with both diagonals ending where the new side
// does, it is a swap of one edge.
#include "facemesh/quadrangles/quad_sides.h"

#include "facemesh/triangles/delaunay.h"

#include <algorithm>

double mesh2d_lacking_area(const mesh2d &mesh, int a, int b, int c)
{
    constexpr double all = 1e8; // the whole plane: one that is turned over counts more than any number of flat ones
    if (mesh.points[a].pole | mesh.points[b].pole | mesh.points[c].pole)
        return is_turned_over(mesh, a, b, c) ? all : 0;
    const double area = signed_area(mesh, a, b, c);
    return area < 0 ? all - area : std::max(0.0, mesh2d_sound_area - area);
}

double mesh2d_lacking_area(const mesh2d &mesh, const int *c, int first)
{
    const int a = c[first], b = c[(first + 2) % 4];
    return mesh2d_lacking_area(mesh, a, c[first + 1], b) + mesh2d_lacking_area(mesh, b, c[(first + 3) % 4], a);
}

// Flips an edge unless an end of it would be left with two triangles, which share two edges then.
static int flip_edge(mesh2d &mesh, int t, int k, bool &done)
{
    const mesh2d_triangle &triangle = mesh.triangles[t], &other = mesh.triangles[triangle.neighbours[k]];
    const int back = edge_towards(other, t);
    done = triangle.neighbours[previous_corner(k)] != other.neighbours[next_corner(back)] &&
           triangle.neighbours[next_corner(k)] != other.neighbours[previous_corner(back)];
    return done ? mesh2d_flip_edge(mesh, t, k) : status_ok;
}

int mesh2d_draw_diagonal_to(mesh2d &mesh, int t, int corner, bool &done)
{
    const int k = partner_edge(mesh.triangles[t]), n = partner(mesh.triangles[t]);
    done = corner_of(mesh.triangles[t], corner) >= 0 && corner_of(mesh.triangles[n], corner) >= 0;
    if (done)
        return status_ok;
    TRY(flip_edge(mesh, t, k, done));
    if (done)
        mesh2d_pair(mesh, t, edge_towards(mesh.triangles[t], n));
    return status_ok;
}

void mesh2d_cut_ring(const quad_neighbours &quads, int from, int (&first)[4], int (&second)[4])
{
    for (int i = 0; i < 4; i++) {
        first[i] = quads.ring[(from + i) % 6];
        second[i] = quads.ring[(from + 3 + i) % 6];
    }
}

bool mesh2d_find_quad_neighbours(const mesh2d &mesh, int t, int k, quad_neighbours &quads)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int n = triangle.neighbours[k], other = partner(mesh.triangles[n]);
    if (k == partner_edge(triangle) || triangle.kinds[k] || !other || !in_domain(mesh, mesh.triangles[n]) ||
        !may_dissolve(mesh, t) || !may_dissolve(mesh, n))
        return false;
    const int from = triangle.vertices[next_corner(k)], to = triangle.vertices[previous_corner(k)];
    int first[4], second[4];
    mesh2d_pair_corners_from(mesh, t, partner_edge(triangle), to, first);
    mesh2d_pair_corners_from(mesh, n, partner_edge(mesh.triangles[n]), from, second);
    quads = {{t, partner(triangle), n, other}, {to, first[1], first[2], from, second[1], second[2]}};
    for (int i = 0; i < 6; i++)
        if (std::find(quads.ring, quads.ring + i, quads.ring[i]) != quads.ring + i)
            return false; // they share two sides
    return true;
}

// Pairs those two of the four triangles that make up a quadrangle.
static int join_halves(mesh2d &mesh, const int (&halves)[4], const int (&corners)[4])
{
    const auto belongs = [&](int t) {
        const int *v = mesh.triangles[t].vertices;
        return std::all_of(v, v + 3, [&](int p) { return std::find(corners, corners + 4, p) != corners + 4; });
    };
    const int *t = std::find_if(halves, halves + 4, belongs), *n = std::find_if(t + 1, halves + 4, belongs);
    mesh2d_pair(mesh, *t, edge_towards(mesh.triangles[*t], *n));
    bool done;
    return mesh2d_draw_diagonal_to(mesh, *t, corners[mesh2d_lacking_area(mesh, corners, 0) > 0 ? 1 : 0], done);
}

int mesh2d_turn_common_side(mesh2d &mesh, const quad_neighbours &quads, int from, bool &turned)
{
    TRY(mesh2d_draw_diagonal_to(mesh, quads.halves[0], quads.ring[from], turned));
    if (turned)
        TRY(mesh2d_draw_diagonal_to(mesh, quads.halves[2], quads.ring[from + 3], turned));
    if (!turned)
        return status_ok;
    const auto has_side = [&](int t) {
        return corner_of(mesh.triangles[t], quads.ring[0]) >= 0 && corner_of(mesh.triangles[t], quads.ring[3]) >= 0;
    };
    const int t = quads.halves[has_side(quads.halves[0]) ? 0 : 1];
    const mesh2d_triangle &triangle = mesh.triangles[t];
    TRY(flip_edge(mesh, t, third_corner(corner_of(triangle, quads.ring[0]), corner_of(triangle, quads.ring[3])),
                  turned));
    if (!turned)
        return status_ok;
    for (const int half : quads.halves)
        mesh2d_unpair(mesh, half);
    int first[4], second[4];
    mesh2d_cut_ring(quads, from, first, second);
    TRY(join_halves(mesh, quads.halves, first));
    return join_halves(mesh, quads.halves, second);
}
