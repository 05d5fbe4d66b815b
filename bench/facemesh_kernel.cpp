// Delaunay insertions in a plane with a constant size, on one thread: points that arrive near one another, as the front
// sends them, and in any order through the location grid; the boundary mesh of a ring, and its neighbours found again.
#include "facemesh/metric_length.h"
#include "facemesh/triangles/boundary.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

static int plane(const double uv[2], double xyz[3], double du[3], double dv[3], double *, double *, double *, void *)
{
    xyz[0] = uv[0], xyz[1] = uv[1], xyz[2] = 0;
    if (du)
        du[0] = 1, du[1] = du[2] = 0;
    if (dv)
        dv[1] = 1, dv[0] = dv[2] = 0;
    return 0;
}

static int constant_size(mesh2d_surface_eval &, double *size, void *)
{
    *size = 0.01;
    return 0;
}

// Rows of points as on a mesh of triangles, slightly shaken; row after row, to and fro.
static void insert_rows(benchmark::State &state, mesh2d_criterion criterion)
{
    const int side = static_cast<int>(std::sqrt(static_cast<double>(state.range(0))));
    for (auto _ : state) {
        owned<mesh2d> mesh = mesh2d_new(nullptr, 100, 1, 100, plane, nullptr, {0, 0}, {1, 1}, 0, 0);
        mesh->size = constant_size;
        mesh2d_free_location_grid(*mesh);
        mesh2d_insert_workspace workspace;
        int status = mesh2d_insert_workspace_init(workspace), inserted = 0;
        workspace.criterion = criterion;
        std::mt19937 random(1);
        for (int i = 0; i < side && !status; i++)
            for (int j = 0; j < side && !status; j++) {
                const double shake = 0.2 * (random() / 4294967296.0 - 0.5);
                const vec2 uv = {((i % 2 ? side - j : j + 0.5) + shake) / side, (i + shake) / side};
                int ok = 0;
                status = mesh2d_add_point(*mesh, to_normalised(*mesh, uv), {uv.x, uv.y, 0}, workspace.point);
                if (!status && criterion == mesh2d_criterion::metric)
                    status = mesh2d_vertex_metric2d(*mesh, workspace.point, workspace.metric);
                if (!status)
                    status = mesh2d_insert_point(*mesh, workspace, 1e-6f, 1, ok);
                workspace.start = mesh->points[workspace.point].triangle;
                inserted += ok;
            }
        if (status || inserted != side * side)
            state.SkipWithError("points are missing");
    }
    state.SetItemsProcessed(state.iterations() * side * side);
}

static void isotropic(benchmark::State &state)
{
    insert_rows(state, mesh2d_criterion::isotropic);
}
BENCHMARK(isotropic)->Arg(10000)->Arg(100000)->Arg(1000000)->Arg(3000000)->Unit(benchmark::kMillisecond);

static void metric(benchmark::State &state)
{
    insert_rows(state, mesh2d_criterion::metric);
}
BENCHMARK(metric)->Arg(10000)->Arg(100000)->Arg(1000000)->Arg(3000000)->Unit(benchmark::kMillisecond);

// A circle of so many edges with a hole of as many, inserted, recovered and classified; null when that fails.
static owned<mesh2d> ring_mesh(int count)
{
    owned<mesh2d> mesh = mesh2d_new(nullptr, 6 * count, 2 * count, 6 * count, plane, nullptr, {-1, -1}, {1, 1}, 0, 0);
    mesh->size = constant_size;
    int status = 0;
    for (int ring = 0; ring < 2; ring++)
        for (int i = 0; i < count && !status; i++) {
            const double angle = 2 * M_PI * i / count, radius = ring ? 0.5 : 1;
            const vec2 uv = {radius * std::cos(angle), radius * std::sin(angle)};
            mesh2d_boundary_edge edge;
            int id = 0;
            status = mesh2d_add_point(*mesh, to_normalised(*mesh, uv), {uv.x, uv.y, 0}, edge.vertices[0]);
            edge.vertices[1] = i + 1 < count ? edge.vertices[0] + 1 : edge.vertices[0] + 1 - count;
            edge.kind = mesh2d_kind_boundary;
            if (!status)
                status = mesh2d_add_boundary_edge(mesh->edges, edge, id);
        }
    if (status || mesh2d_insert_boundary_points(*mesh) || mesh2d_recover_boundary_edges(*mesh, nullptr) ||
        mesh2d_classify_domain(*mesh))
        return nullptr;
    return mesh;
}

static void boundary(benchmark::State &state)
{
    const int count = static_cast<int>(state.range(0));
    for (auto _ : state)
        if (!ring_mesh(count))
            state.SkipWithError("no boundary mesh");
    state.SetItemsProcessed(state.iterations() * 2 * count);
}
BENCHMARK(boundary)->Arg(100)->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

// The corners of the box have a quarter of the outer edges each around them.
static void neighbours(benchmark::State &state)
{
    const int count = static_cast<int>(state.range(0));
    const owned<mesh2d> mesh = ring_mesh(count);
    for (auto _ : state) {
        mesh->flags &= ~mesh2d_neighbours_valid;
        if (mesh2d_build_neighbours(*mesh))
            state.SkipWithError("no neighbours");
    }
    state.SetItemsProcessed(state.iterations() * 2 * count);
}
BENCHMARK(neighbours)->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);
