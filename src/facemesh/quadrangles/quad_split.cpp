// The split of a point between two opposite free triangles and four quadrangles: the strip that they make is one row
// too narrow for quadrangles alone, so the point gives way and a second one takes the other half.
#include "facemesh/quadrangles/quad_optimise.h"

#include "facemesh/metric_length.h"

#include <algorithm>

constexpr double straight_cosine = -0.9;
constexpr int smallest_ball = 6, largest_ball = 10;

// The corners of the elements around the point in the order of its ball: those of the first free triangle, of the two
// quadrangles after it, of the other free triangle and of the last two quadrangles.
struct split_ring {
    int a, b, c, d, e, f, g, h, k, l;
    int free_side[6]; // the free triangles and the last two quadrangles: what the new point takes
};

// Whether a point has that pattern around it.
static bool find_ring(const mesh2d &mesh, int v, const buffer<int> &ball, split_ring &ring)
{
    if (ball.count < smallest_ball || ball.count > largest_ball || std::any_of(ball.begin(), ball.end(), [&](int t) {
            return !in_domain(mesh, mesh.triangles[t]) || is_pinned(mesh, t);
        }))
        return false;
    quad_element elements[largest_ball];
    if (mesh2d_elements_around(mesh, ball, elements) != 6)
        return false;
    int first = 0;
    while (first < 3 && elements[first].other)
        first++;
    for (int i = 0; i < 6; i++)
        if ((elements[i].other == 0) != (i % 3 == first))
            return false;

    // The corners of an element after the point, in its orientation.
    const auto corners = [&](int i, int(&after)[3]) {
        const quad_element &element = elements[(first + i) % 6];
        const mesh2d_triangle &t = mesh.triangles[element.triangle];
        int all[4];
        if (element.other)
            mesh2d_pair_corners(mesh, element.triangle, partner_edge(t), all);
        else
            std::copy(t.vertices, t.vertices + 3, all);
        const int count = element.other ? 4 : 3;
        const auto at = std::find(all, all + count, v) - all;
        for (int n = 1; n < count; n++)
            after[n - 1] = all[(at + n) % count];
    };
    int one[3], q1[3], q2[3], two[3], q3[3], q4[3];
    corners(0, one), corners(1, q1), corners(2, q2), corners(3, two), corners(4, q3), corners(5, q4);
    ring = {one[0], one[1], q1[1], q1[2], q2[1], two[0], two[1], q3[1], q3[2], q4[1], {}};
    const auto element = [&](int i) { return elements[(first + i) % 6]; };
    const int free_side[6] = {element(0).triangle, element(3).triangle, element(4).triangle,
                              element(4).other,    element(5).triangle, element(5).other};
    std::copy(free_side, free_side + 6, ring.free_side);
    return true;
}

// Whether the ring is close to the quadrangle (c, e, h, l).
static bool is_straight(const mesh2d &mesh, const split_ring &r)
{
    const int places[6][3] = {{r.d, r.c, r.e}, {r.k, r.l, r.h}, {r.a, r.b, r.l},
                              {r.b, r.c, r.a}, {r.f, r.e, r.g}, {r.g, r.f, r.h}};
    return std::all_of(places, places + 6, [&](const int(&p)[3]) {
        return mesh2d_corner_measure(mesh.points[p[0]].xyz, mesh.points[p[1]].xyz, mesh.points[p[2]].xyz) <=
               straight_cosine;
    });
}

// Splits a point that has the pattern around it. When no second point fits in, the first stays where it was.
static int split_vertex(mesh2d &mesh, mesh2d_insert_workspace &workspace, int v, buffer<int> &ball, int stamp,
                        bool &done)
{
    if (v <= mesh.base_point_count || mesh.points[v].layer)
        return status_ok;
    split_ring ring;
    TRY(mesh2d_vertex_ball(mesh, v, ball, largest_ball));
    if (!find_ring(mesh, v, ball, ring) || !is_straight(mesh, ring))
        return status_ok;
    const auto middle = [&](int p, int q) { return 0.5 * (mesh.points[p].uv + mesh.points[q].uv); };
    const vec2 uv = middle(ring.b, ring.f);
    int ok, added;
    TRY(mesh2d_check_vertex_move(mesh, v, uv, ball, ok));
    if (!ok)
        return status_ok;
    TRY(mesh2d_add_point(mesh, {}, {}, added));
    const vertex_place before = mesh2d_vertex_place(mesh, v);
    bool placed;
    ok = 0;
    int status = mesh2d_try_to_place_vertex(mesh, added, middle(ring.a, ring.g), placed);
    if (placed)
        status = mesh2d_try_to_place_vertex(mesh, v, uv, placed);
    if (placed)
        status = mesh2d_insert_in_region(mesh, workspace, added, ring.free_side, 6, ok);
    if (status != status_ok || !ok) {
        mesh.point_count--;
        mesh2d_put_vertex(mesh, v, before);
    }
    for (int t : ball)
        mesh2d_triangle_changed(mesh, t);
    if (status != status_ok || !ok)
        return status;
    for (int t : ring.free_side)
        mesh2d_unpair(mesh, t);
    for (int p : {v, added}) {
        TRY(mesh2d_vertex_ball(mesh, p, ball));
        for (int t : ball)
            mesh2d_stamp_triangle(mesh, t, stamp);
    }
    done = true;
    return status_ok;
}

int mesh2d_quad_split_vertex(mesh2d &mesh, int stamp, const quad_thresholds &)
{
    mesh2d_insert_workspace workspace;
    buffer<int> ball;
    TRY(mesh2d_insert_workspace_init(workspace));
    TRY(mesh2d_compact(mesh));
    int status = status_ok;
    for (int t = 1; t <= mesh.triangle_count && status == status_ok; t++) {
        bool done = false;
        for (int k = 0; k < 3 && !done && status == status_ok && is_free(mesh, t); k++)
            status = split_vertex(mesh, workspace, mesh.triangles[t].vertices[k], ball, stamp, done);
    }
    mesh.colours.release();
    return status;
}
