// Meshing a face on one thread, from its boundary to the optimised mesh: a square and a torus with a constant size.
// Items are triangles.
#include "facemesh/triangles/boundary.h"
#include "facemesh/triangles/front.h"
#include "facemesh/triangles/optimise.h"

#include <benchmark/benchmark.h>

#include <cmath>

// Times meshing of one parametric face, from an ordered loop of boundary points to an optimised
// triangle mesh. The two surface callbacks answer through a helper that skips null outputs, so
// mesh_face can ask them for points alone. mesh_face adds the points of the four sides, closes
// them with boundary edges and runs the meshing steps in their fixed order. The benchmarks turn
// the wanted number of triangles into an edge length and edge counts for the sides.
static void set(double *out, double x, double y, double z)
{
    if (out)
        out[0] = x, out[1] = y, out[2] = z;
}

static int flat_square(const double uv[2], double xyz[3], double du[3], double dv[3], double *, double *, double *, void *)
{
    set(xyz, uv[0], uv[1], 0);
    set(du, 1, 0, 0);
    set(dv, 0, 1, 0);
    return 0;
}

// The tube has radius 1 around a circle of radius 3: u turns about the axis, v around the tube.
// The distance from the axis is r = 3 + cos v, so it runs from 2 to 4.
static int torus(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                 double dvv[3], void *)
{
    const double c = std::cos(uv[0]), s = std::sin(uv[0]), cv = std::cos(uv[1]), sv = std::sin(uv[1]), r = 3 + cv;
    set(xyz, r * c, r * s, sv);
    set(du, -r * s, r * c, 0);
    set(dv, -sv * c, -sv * s, cv);
    set(duu, -r * c, -r * s, 0);
    set(duv, sv * s, -sv * c, 0);
    set(dvv, -cv * c, -cv * s, -sv);
    return 0;
}

static int constant_size(mesh2d_surface_eval &, double *size, void *data)
{
    *size = *static_cast<double *>(data);
    return 0;
}

// Meshes the square [0, side]^2 of a parameter plane with nu edges below and above and nv at the sides.
static int mesh_face(orvel_cad_surface_fn surface, double side, int nu, int nv, double size, int &triangles)
{
    const vec2 corners[5] = {{0, 0}, {side, 0}, {side, side}, {0, side}, {0, 0}};
    owned<mesh2d> mesh = mesh2d_new(nullptr, 3 * (nu + nv), 2 * (nu + nv), 3 * (nu + nv), surface, nullptr, corners[0],
                                    corners[2], 0, 0);
    if (!mesh)
        return status_no_memory;
    mesh->size = constant_size;
    // The mesh keeps the address of the parameter, which constant_size reads back as a double. It
    // stays valid because the mesh is released when this function returns.
    mesh->size_data = &size;
    mesh->optimisation_level = 1;
    int id;
    // Each side leaves out its end corner, which the next side adds as its first point, so no
    // corner comes twice. With nu = nv = 2 this makes 8 points.
    for (int k = 0; k < 4; k++)
        for (int i = 0, n = k % 2 ? nv : nu; i < n; i++) {
            const vec2 uv = corners[k] + (corners[k + 1] - corners[k]) * (static_cast<double>(i) / n);
            vec3 xyz;
            TRY(surface(uv.data(), xyz.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr));
            TRY(mesh2d_add_point(*mesh, to_normalised(*mesh, uv), xyz, id));
            mesh->points[id].flags = mesh2d_point_given;
        }
    // Ids 1 to 4 are taken before the loop above adds its points, so the boundary starts at 5. The
    // last edge returns to the first point: with 8 points the edges run 5-6 up to 11-12, then
    // 12-5.
    for (int first = 5, last = mesh->point_count, p = first; p <= last; p++) {
        mesh2d_boundary_edge edge;
        edge.vertices[0] = p;
        edge.vertices[1] = p < last ? p + 1 : first;
        edge.kind = mesh2d_kind_boundary;
        TRY(mesh2d_add_boundary_edge(mesh->edges, edge, id));
    }
    // The order matters: edges can be recovered only between inserted points, and inside can be
    // told from outside only once the boundary is closed.
    TRY(mesh2d_insert_boundary_points(*mesh));
    TRY(mesh2d_recover_boundary_edges(*mesh, nullptr));
    TRY(mesh2d_classify_domain(*mesh));
    TRY(mesh2d_generate_frontal(*mesh));
    TRY(mesh2d_optimise_triangles(*mesh));
    triangles = mesh->triangle_count;
    return status_ok;
}

// The argument is the number of triangles wanted.
static void front_plane(benchmark::State &state)
{
    // An equilateral triangle of edge 1/n has the area sqrt(3)/4/n^2, so the unit square holds
    // about 4n^2/sqrt(3) of them. For 10000 triangles n is 65.
    const int n = static_cast<int>(std::sqrt(static_cast<double>(state.range(0)) * std::sqrt(3.0) / 4));
    int triangles = 0;
    for (auto _ : state)
        if (mesh_face(flat_square, 1, n, n, 1.0 / n, triangles))
            state.SkipWithError("no mesh");
    state.SetItemsProcessed(state.iterations() * triangles);
}
BENCHMARK(front_plane)->RangeMultiplier(10)->Range(10000, 1000000)->Unit(benchmark::kMillisecond);

static void front_torus(benchmark::State &state)
{
    // The area of the torus is 2 pi 3 times 2 pi 1. Dividing it among equilateral triangles gives
    // the size, about 0.165 for 10000.
    const double area = 12 * M_PI * M_PI,
                 size = std::sqrt(area * 4 / std::sqrt(3.0) / static_cast<double>(state.range(0)));
    int triangles = 0;
    // The torus is cut open along v = 0, where the circle has radius 4 and length 8 pi, and along
    // u = 0, a tube circle of length 2 pi. For 10000 triangles that makes 151 and 37 edges.
    for (auto _ : state)
        if (mesh_face(torus, 2 * M_PI, static_cast<int>(8 * M_PI / size), static_cast<int>(2 * M_PI / size), size,
                      triangles))
            state.SkipWithError("no mesh");
    state.SetItemsProcessed(state.iterations() * triangles);
}
BENCHMARK(front_torus)->RangeMultiplier(10)->Range(10000, 1000000)->Unit(benchmark::kMillisecond);
