// A disc of constant size in quadrangles and in triangles, from its boundary to the optimised mesh. The argument is the
// number of edges along a radius; items are elements.
#include "facemesh/front.h"
#include "facemesh/optimise.h"
#include "facemesh/quad_optimise.h"
#include "support/mesh2d_check.h"

#include <benchmark/benchmark.h>

#include <cmath>

static int mesh_disc(int n, bool quads, int &elements)
{
    double size = 1.0 / n;
    const owned<mesh2d> mesh = make_domain({ring({0, 0}, 1, static_cast<int>(2 * M_PI * n + 0.5))}, &size);
    if (!mesh)
        return status_no_memory;
    mesh->flags |= mesh2d_optimise;
    mesh->quadrilateral_planarity_threshold_value = 1.25;
    if (quads)
        std::strcpy(mesh->element_generation, "quad_dominant");
    TRY(boundary_mesh(*mesh));
    TRY(mesh2d_generate_frontal(*mesh));
    TRY(quads ? mesh2d_optimise_quads(*mesh) : mesh2d_optimise_triangles(*mesh));
    elements = 0;
    for (int t = 1; t <= mesh->triangle_count; t++)
        elements += in_domain(*mesh, mesh->triangles[t]) && partner(mesh->triangles[t]) < t;
    return status_ok;
}

template <bool quads> static void disc(benchmark::State &state)
{
    int elements = 0;
    for (auto _ : state)
        if (mesh_disc(static_cast<int>(state.range(0)), quads, elements))
            state.SkipWithError("no mesh");
    state.SetItemsProcessed(state.iterations() * elements);
}
BENCHMARK(disc<true>)->Name("disc_quadrangles")->Arg(20)->Arg(50)->Arg(200)->Unit(benchmark::kMillisecond);
BENCHMARK(disc<false>)->Name("disc_triangles")->Arg(20)->Arg(50)->Arg(200)->Unit(benchmark::kMillisecond);
