// A surface that is a triangulation: each of its vertices has a place in a parameter plane and one in space. A point of
// the plane is found by a grid, interpolated from the corners of its triangle, and given that triangle's derivatives.
//
// Vertices, triangles and midpoints count from 1, and 0 stands for "none". Sides of a triangle count from 0: side k
// runs from corner k to the next one.
#pragma once

#include "foundation/grid.h"
#include "foundation/hash.h"
#include "orvel_cad.h"

struct mesh2cad_context;

struct mesh2cad_discrete_vertex {
    vec2 uv;
    vec3 xyz;
    int vertex = 0; // of the working mesh
};

// Triangles of a parameter plane with a grid over them, in which a point finds its triangle.
struct mesh2cad_uv_mesh {
    buffer<mesh2cad_discrete_vertex> vertices;
    buffer<int_triple> triangles; // their corners
    grid2d grid;                  // of the triangles; without cells before it is built

    mesh2cad_discrete_vertex &vertex(int id) { return vertices[id - 1]; }
    const mesh2cad_discrete_vertex &vertex(int id) const { return vertices[id - 1]; }
    const int_triple &triangle(int id) const { return triangles[id - 1]; }
    [[nodiscard]] int copy_from(const mesh2cad_uv_mesh &other);
};

// What a triangle of a discrete face knows beside its corners.
struct mesh2cad_discrete_triangle {
    int midpoints[3] = {0, 0, 0}; // of the sides, 0 when a side has none
    int tag = 0;                  // of the working face that it was made from
    int face = 0;                 // that face
    vec3 du, dv;                  // derivatives of the place in space
    vec3 duu, duv, dvv;
    double distortion = 0; // how much the triangle is stretched in the plane
};

// Where a triangle lies on the CAD of the session whose result is meshed anew.
struct mesh2cad_triangle_origin {
    orvel_cad_face *face = nullptr;
    vec2 uv[3]; // of its corners
};

struct mesh2cad_discrete_face {
    mesh2cad_uv_mesh mesh;
    buffer<mesh2cad_discrete_triangle> triangles; // as many as the mesh has, in the same order
    buffer<vec3> midpoints;                       // of a quadratic input; counted from 1
    buffer<mesh2cad_triangle_origin> origins;     // one for each triangle, or none
};

// Builds the grid from the vertices and triangles; 0 or -5.
[[nodiscard]] int mesh2cad_uv_mesh_build_grid(mesh2cad_uv_mesh &mesh);

// The triangle that holds a point, its border included; otherwise the nearest one of the first cell around the point
// that has any; 0 without triangles.
int mesh2cad_uv_mesh_locate(const mesh2cad_uv_mesh &mesh, const vec2 &uv);

// The derivatives of the affine map from a triangle of the plane to one in space; zero for a triangle without area.
void mesh2cad_triangle_uv_jacobian(const vec2 uv[3], const vec3 xyz[3], vec3 &du, vec3 &dv);

// The steps that make a surface of a flattened patch, in this order; the second is for quadratic inputs. 0 or -5, or
// the core library's status.
[[nodiscard]] int mesh2cad_discrete_face_derivatives(mesh2cad_discrete_face &face); // with the grid
[[nodiscard]] int mesh2cad_discrete_face_midpoints(mesh2cad_discrete_face &face, const mesh2cad_context &context);
[[nodiscard]] int mesh2cad_discrete_face_damp_curvature(mesh2cad_discrete_face &face);

// The surface of a CAD face, and how the core library copies and frees it; the data is a mesh2cad_discrete_face.
// Outside of the patch the nearest triangle goes on. -1 without triangles.
int mesh2cad_flat_face_eval(const double uv[2], double *xyz, double *du, double *dv, double *duu, double *duv,
                            double *dvv, void *face);
void *mesh2cad_discrete_face_clone(void *face); // null when memory runs out
void mesh2cad_discrete_face_delete(void *face);
