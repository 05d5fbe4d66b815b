// Builds and measures the working meshes of the face mesher.
#pragma once

#include "facemesh/mesh2d_check.h"

#include <string>
#include <vector>

// Area of the triangles inside the domain, in the real plane.
double domain_area(const mesh2d &mesh);

// The triangles of the domain as a mesh of the core library, which belongs to the context: to measure or to draw.
orvel_mesh *export_mesh2d(orvel_context *context, const mesh2d &mesh);

// The plane z = 0, and the size function that answers the double that its data points at.
int plane_surface(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                  double dvv[3], void *data);
int constant_size(mesh2d_surface_eval &at, double *size, void *data);

struct test_loop {
    std::vector<vec2> points;
    int kind = mesh2d_kind_boundary;
    bool closed = true;
};

// A mesh with the loops as boundary, points and edges in their order, not inserted yet; a plane with a constant size.
owned<mesh2d> make_domain(const std::vector<test_loop> &loops, double *size);

// Triangulates the boundary and tells the regions apart, as the patch mesher does.
int boundary_mesh(mesh2d &mesh);

// Inserts a point; -1 when the mesh has no place for it.
int insert_point(mesh2d &mesh, const vec2 &uv);

// A regular polygon, and its area.
test_loop ring(const vec2 &centre, double radius, int count, int kind = mesh2d_kind_boundary);
double ring_area(double radius, int count);

// Whatever the sense of its corners.
double polygon_area(const std::vector<vec2> &corners);
