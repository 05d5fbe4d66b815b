// Faces in quadrangles and in triangles, from their boundary to the optimised mesh: a disc of constant size, a square
// with a hole, and a disc whose size grows inwards. The argument is the number of edges along a radius or a side, or
// around the last one; items are elements.
#include "facemesh/quadrangles/quad_optimise.h"
#include "facemesh/triangles/front.h"
#include "facemesh/triangles/optimise.h"
#include "support/mesh2d_check.h"

#include <benchmark/benchmark.h>

#include <cmath>

// Times the meshing of plane domains given as loops of boundary points, once with quadrangles and
// once with triangles. mesh_face makes the domain, sets the size function and the kind of element,
// then runs boundary, front and the optimiser of that kind. The functions for each shape only
// build loops whose edges agree with the size, and one template turns each of them into a
// benchmark. Elements are counted after each mesh and reported as items.
static int mesh_face(const std::vector<test_loop> &loops, double size, bool quads, int &elements,
                     mesh2d_size_fn size_function = constant_size)
{
    const owned<mesh2d> mesh = make_domain(loops, &size);
    if (!mesh)
        return status_no_memory;
    mesh->size = size_function;
    mesh->quadrilateral_planarity_threshold_value = 1.25;
    if (quads)
        std::strcpy(mesh->element_generation, "quad_dominant");
    TRY(boundary_mesh(*mesh));
    TRY(mesh2d_generate_frontal(*mesh));
    TRY(quads ? mesh2d_optimise_quads(*mesh) : mesh2d_optimise_triangles(*mesh));
    elements = 0;
    // A quadrangle is a pair of triangles that name each other, and it counts only at the higher
    // id: for the pair 7 and 9, nothing at 7 and one at 9.
    for (int t = 1; t <= mesh->triangle_count; t++)
        elements += in_domain(*mesh, mesh->triangles[t]) && partner(mesh->triangles[t]) < t;
    return status_ok;
}

static int growing_size(mesh2d_surface_eval &at, double *size, void *data)
{
    *size = *static_cast<double *>(data) + 0.5 * std::max(0.0, 1 - length(at.uv));
    return status_ok;
}

static int mesh_disc(int n, bool quads, int &elements)
{
    // The circumference over the size 1/n, rounded to the nearest integer: n = 20 gives 126 edges.
    return mesh_face({ring({0, 0}, 1, static_cast<int>(2 * M_PI * n + 0.5))}, 1.0 / n, quads, elements);
}

static int mesh_holed_square(int n, bool quads, int &elements)
{
    test_loop square;
    const vec2 corners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    // i / n is the side and i % n the step along it. With n = 16, i = 20 is step 4 of side 1, the
    // point (1, 0.25). The % 4 leads the last side back to the first corner.
    for (int i = 0; i < 4 * n; i++)
        square.points.push_back(corners[i / n] +
                                (i % n / static_cast<double>(n)) * (corners[(i / n + 1) % 4] - corners[i / n]));
    return mesh_face({square, ring({0.5, 0.5}, 0.2, static_cast<int>(0.4 * M_PI * n + 0.5))}, 1.0 / n, quads, elements);
}

static int mesh_growing_disc(int n, bool quads, int &elements)
{
    // Here n counts the edges around the circle, so the size at the rim is their length, 2 pi / n.
    return mesh_face({ring({0, 0}, 1, n)}, 2 * M_PI / n, quads, elements, growing_size);
}

template <int (*mesh_one)(int, bool, int &), bool quads> static void mesh(benchmark::State &state)
{
    int elements = 0;
    for (auto _ : state)
        if (mesh_one(static_cast<int>(state.range(0)), quads, elements))
            state.SkipWithError("no mesh");
    state.SetItemsProcessed(state.iterations() * elements);
}
// The inner parentheses keep the comma between the template arguments from splitting the macro's
// argument.
BENCHMARK((mesh<mesh_disc, true>))->Name("disc_quadrangles")->Arg(20)->Arg(50)->Arg(200)->Unit(benchmark::kMillisecond);
BENCHMARK((mesh<mesh_disc, false>))->Name("disc_triangles")->Arg(20)->Arg(50)->Arg(200)->Unit(benchmark::kMillisecond);
BENCHMARK((mesh<mesh_holed_square, true>))->Name("holed_square_quadrangles")->Arg(16)->Unit(benchmark::kMillisecond);
BENCHMARK((mesh<mesh_holed_square, false>))->Name("holed_square_triangles")->Arg(16)->Unit(benchmark::kMillisecond);
BENCHMARK((mesh<mesh_growing_disc, true>))->Name("growing_disc_quadrangles")->Arg(50000)->Unit(benchmark::kMillisecond);
BENCHMARK((mesh<mesh_growing_disc, false>))->Name("growing_disc_triangles")->Arg(50000)->Unit(benchmark::kMillisecond);
