/*
 * Gathers the inconsistencies of a triangulation as lines of text, without changing the mesh. The
 * live triangles come first, because their vertex numbers must be known to be valid before
 * anything looks up points through them; the points and the boundary edges follow. The helpers
 * write to one shared stream and carry on after a fault, so a single call can report several. An
 * empty text means that nothing was found, and any other makes the asserting entry point print it
 * and abort.
 */
#include "facemesh/mesh2d_check.h"

#include <cstdio>
#include <cstdlib>
#include <sstream>
#include <vector>

static void check_triangle(const mesh2d &mesh, int t, std::ostringstream &faults)
{
    const mesh2d_triangle &triangle = mesh.triangles[t];
    const int *v = triangle.vertices;
    const bool at_pole = mesh.points[v[0]].pole | mesh.points[v[1]].pole | mesh.points[v[2]].pole;
    // A middle of a coarse edge can lie beyond the triangle outside that it cuts, where no later step looks, and in a
    // narrow place beyond the element inside, which doesn't always unfold.
    const bool beside_cut = !mesh.midpoints.heads.empty() && (triangle.pair || !in_domain(mesh, triangle));
    // Only an area below zero counts, so a flat triangle of area 0 passes.
    if (const double area = signed_area(mesh, v[0], v[1], v[2]); area < 0 && !at_pole && !beside_cut)
        faults << "triangle " << t << " is turned over: " << area << "\n";
    for (int k = 0; k < 3; k++) {
        const int n = triangle.neighbours[k];
        const int a = v[next_corner(k)], b = v[previous_corner(k)];
        // 0 stands for no neighbour, which is right only on the rim of the box, where both ends
        // carry the box flag.
        if (n == 0) {
            if (!(mesh.points[a].flags & mesh.points[b].flags & mesh2d_point_box))
                faults << "triangle " << t << " has no neighbour across " << a << "-" << b << "\n";
            continue;
        }
        const mesh2d_triangle &other = mesh.triangles[n];
        const int back = n <= mesh.triangle_count && is_live(other) ? edge_towards(other, t) : -1;
        // Two triangles that turn the same way run along their common edge in opposite directions:
        // what goes from 5 to 8 here must go from 8 to 5 there.
        if (back < 0 || other.vertices[next_corner(back)] != b || other.vertices[previous_corner(back)] != a)
            faults << "triangles " << t << " and " << n << " disagree on their edge\n";
        else if (other.kinds[back] != triangle.kinds[k])
            faults << "edge " << a << "-" << b << " has two kinds\n";
    }
    // Going to the partner and on to its partner must lead back to t.
    if (triangle.pair && partner(mesh.triangles[partner(triangle)]) != t)
        faults << "triangle " << t << " has a partner that doesn't know it\n";
}

static void check_points(const mesh2d &mesh, std::ostringstream &faults)
{
    for (int p = 1; p <= mesh.point_count; p++) {
        const mesh2d_point &point = mesh.points[p];
        if (point.link)
            faults << "point " << p << " carries a left-over link\n";
        if ((point.flags & mesh2d_point_inserted) && !(point.flags & mesh2d_point_removed) &&
            (!point.triangle || corner_of(mesh.triangles[point.triangle], p) < 0))
            faults << "point " << p << " isn't in its triangle\n";
    }
}

// Tallies for each boundary edge the triangle sides that lie on it and carry its kind. A recovered
// edge needs 2, one from the triangle on either hand; 0 means that no side has its kind.
static void check_boundary(const mesh2d &mesh, std::ostringstream &faults)
{
    std::vector<int> sides(static_cast<size_t>(mesh.edges.count()) + 1); // with the kind of the edge
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        for (int k = 0; k < 3 && is_live(triangle); k++) {
            if (!triangle.kinds[k])
                continue;
            const int *v = triangle.vertices;
            const int id = mesh2d_find_boundary_edge(mesh.edges, v[next_corner(k)], v[previous_corner(k)]);
            // Only the low byte of the edge's kind is compared with the side's; an id of 0 means
            // that no boundary edge joins the two vertices.
            if (id && (mesh.edges[id].kind & 0xff) == triangle.kinds[k])
                sides[static_cast<size_t>(id)]++;
        }
    }
    for (int id = 1; id <= mesh.edges.count(); id++) {
        const mesh2d_boundary_edge &edge = mesh.edges[id];
        const int count = sides[static_cast<size_t>(id)];
        // An edge from a vertex to itself is let off, since it can't be the side of a proper
        // triangle.
        if ((edge.flags & mesh2d_edge_recovered) && edge.vertices[0] != edge.vertices[1] && count != 2)
            faults << "boundary edge " << id << " has " << count << " sides of its kind\n";
    }
}

std::string check_mesh2d(const mesh2d &mesh)
{
    constexpr double box_area = 1e4 * 1e4, rounding = 1e-2; // normalised
    std::ostringstream faults;
    double total = 0;
    for (int t = 1; t <= mesh.triangle_count; t++) {
        const mesh2d_triangle &triangle = mesh.triangles[t];
        if (!is_live(triangle))
            continue;
        // Returns at once and drops the faults gathered so far, as the checks below would index
        // points with a bad number.
        for (int v : triangle.vertices)
            if (v < 1 || v > mesh.point_count || !(mesh.points[v].flags & mesh2d_point_inserted) ||
                (mesh.points[v].flags & mesh2d_point_removed))
                return "triangle " + std::to_string(t) + " has a vertex that isn't in the mesh";
        // The areas are signed, so a triangle turned over is subtracted, while an overlap of
        // upright ones pushes the sum above 1e8.
        total += signed_area(mesh, triangle.vertices[0], triangle.vertices[1], triangle.vertices[2]);
        check_triangle(mesh, t, faults);
    }
    if (std::fabs(total - box_area) > rounding)
        faults << "the triangles cover " << total << "\n";
    check_points(mesh, faults);
    check_boundary(mesh, faults);
    return faults.str();
}

void mesh2d_expect_sound(const mesh2d &mesh, const char *step)
{
    const std::string faults = check_mesh2d(mesh);
    if (faults.empty())
        return;
    std::fprintf(stderr, "%s left a broken mesh:\n%s", step, faults.c_str());
    std::abort();
}
