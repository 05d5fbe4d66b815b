// The Delaunay kernel of the face mesher: point location, insertion of points by cavities, edge swaps. All geometry is
// that of the normalised plane.
#pragma once

#include "facemesh/mesh2d.h"

enum class mesh2d_criterion { isotropic, metric };

constexpr int mesh2d_cavity_built = 0;
constexpr int mesh2d_cavity_not_located = 1;
constexpr int mesh2d_cavity_colour = 2;      // the point lies in a triangle of another colour
constexpr int mesh2d_cavity_constrained = 3; // or on a constrained edge

// A side of a cavity, with the triangle there: the old one, and after the filling the new one.
struct mesh2d_cavity_side {
    int triangle;
    int corner;      // of the triangle, opposite the side
    int first, last; // its vertices, counter-clockwise
};

// A point to insert, with what the kernel keeps from one insertion to the next.
struct mesh2d_insert_workspace {
    int point = 0;
    mesh2d_metric2d metric; // at the point, for the metric criterion
    mesh2d_criterion criterion = mesh2d_criterion::isotropic;
    int start = 0;  // triangle near the point; unused while the mesh has a location grid
    int colour = 0; // of the triangles that the cavity may take, when triangles have colours
    int status = 0; // mesh2d_cavity_, of the last cavity
    int stamp = 0;  // carried by its triangles

    buffer<int> cavity;
    buffer<mesh2d_cavity_side> sides; // of the cavity, from 1, in its order
};

[[nodiscard]] int mesh2d_insert_workspace_init(mesh2d_insert_workspace &workspace);

// Whether a place lies strictly inside a triangle's circumcircle in the mean metric of the triangle's corners plus its
// own.
[[nodiscard]] int mesh2d_in_circle_metric(mesh2d &mesh, const mesh2d_metric2d &metric, const vec2 &uv, int triangle,
                                          int &inside);

// Gathers the triangles that inserting the workspace's point removes. ok is 1 when the point can be inserted; 0 when
// the cavity could not be built (see the workspace's status) or has a corner whose signed area to the point is under
// the tolerance. With allow_shrink the cavity gives triangles up first, and points on edges are located too.
[[nodiscard]] int mesh2d_delaunay_cavity(mesh2d &mesh, mesh2d_insert_workspace &workspace, float tolerance,
                                         int allow_shrink, int &ok);

// Finds the sides of a cavity that the caller has put together: its triangles carry the workspace's stamp.
[[nodiscard]] int mesh2d_find_cavity_sides(const mesh2d &mesh, mesh2d_insert_workspace &workspace);

// Fills the cavity with triangles around the point.
[[nodiscard]] int mesh2d_delaunay_fill(mesh2d &mesh, mesh2d_insert_workspace &workspace);

// Both, and when ok the point is marked inserted and registered in the location grid.
[[nodiscard]] int mesh2d_insert_point(mesh2d &mesh, mesh2d_insert_workspace &workspace, float tolerance,
                                      int allow_shrink, int &ok);

// Walks from a triangle (0: any) to the one that strictly contains a place and appends it to the list; last is where
// the walk ended. A place on an edge leaves the list as it is.
[[nodiscard]] int mesh2d_locate_point(mesh2d &mesh, const vec2 &uv, int start, buffer<int> &list, int &last);

// Finds the triangle or the two triangles that hold a place, or the nearest triangle, by a search with backtracking.
[[nodiscard]] int mesh2d_locate_point_robust(mesh2d &mesh, const vec2 &uv, int start, buffer<int> &list);

// A triangle that holds both vertices, 0 when there is none.
[[nodiscard]] int mesh2d_find_edge(mesh2d &mesh, int a, int b, int &triangle);

// Builds the location grid anew, unless the one there is has the right size.
[[nodiscard]] int mesh2d_build_location_grid(mesh2d &mesh);
void mesh2d_free_location_grid(mesh2d &mesh);

// The circumcircle of a triangle; that of a flat one has an infinite radius.
mesh2d_circle mesh2d_circumcircle(const mesh2d &mesh, int triangle);

// ---- Swaps ----

// What a swap must satisfy. A zero field switches its criterion off, so the empty record allows every swap.
struct mesh2d_swap_criteria {
    double acceptable_quality = 0; // triangles within it need no gain
    double gain_factor = 0;        // worst quality before / worst quality after, on the surface
    double plane_gain_factor = 0;  // the same in the normalised plane
    double chordal_factor = 0;     // deviation from the surface before / after
    double area_tolerance = 0;     // a smaller triangle is accepted only when there was one as small
    int circumcircle = 0;          // a swap that the circumcircles ask for is made whatever the rest says
    int frozen_colour = 0;         // of triangles never to swap
};

// The corners around an edge b-c: the triangle t = (a, b, c) and its neighbour n = (b, d, c). A swap makes (a, d, c) of
// t and (a, b, d) of n.
struct mesh2d_swap_corners {
    int t, n, a, b, c, d;
};

// Finds them. free is false for an edge that is never swapped: a constrained one, or one of the border or of a triangle
// of the frozen colour.
[[nodiscard]] int mesh2d_find_swap_corners(const mesh2d &mesh, int t, int edge, int frozen_colour,
                                           mesh2d_swap_corners &corners, bool &free);

// Swaps the edge between a triangle and its neighbour when the criteria allow it.
[[nodiscard]] int mesh2d_swap_edge(mesh2d &mesh, int t, int edge, const mesh2d_swap_criteria &criteria, int &swapped);

// Swaps when the opposite corner lies inside t's circumcircle in the mean metric of the four corners. Reads the area
// tolerance and the frozen colour.
[[nodiscard]] int mesh2d_swap_metric_delaunay(mesh2d &mesh, int t, int edge, const mesh2d_swap_criteria &criteria,
                                              int &swapped);

// The swap itself, unconditionally: vertices, neighbours, edge kinds and incident triangles. Quadrangles that lose a
// half to it are dissolved, the caches of both triangles forgotten. -1 when the links around are broken.
[[nodiscard]] int mesh2d_flip_edge(mesh2d &mesh, int t, int edge);

// Swaps edges of the domain until it's Delaunay in the metric, or until the shapes in the plane are at their best.
[[nodiscard]] int mesh2d_swap_pass(mesh2d &mesh, int metric);

// Swaps every edge, whatever its region, that the circumcircles ask for.
[[nodiscard]] int mesh2d_swap_pass_circumcircle(mesh2d &mesh);
