// Time to assemble, set up and export the result mesh of a square cut into triangles, by their number.
#include "run/smesh_build.h"
#include "run/smesh_export.h"
#include "run/smesh_setup.h"
#include "sizing/dcm.h"

#include <benchmark/benchmark.h>

// Fills in by hand the model of a meshed unit square, then times the steps that turn it into a
// result mesh. fill_square makes the CAD face, its edge, the face mesh and the model's points
// once; finish reads that model again in each iteration. The argument `steps` says how far it
// goes, and each value includes the work of the smaller ones, so the cost of a step is the
// difference between two results.
static int plane(const double *uv, double *xyz, double *, double *, double *, double *, double *, void *)
{
    xyz[0] = uv[0], xyz[1] = uv[1], xyz[2] = 0;
    return 0;
}

// A unit square of n x n cells whose boundary is one curve, as a finished run leaves it.
static int fill_square(dcm &model, orvel_cad *cad, int n)
{
    const double corners[15] = {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0, 0, 0, 0}, uv[10] = {0, 0, 1, 0, 1, 1, 0, 1, 0, 0};
    model.cad = cad;
    TRY(model.faces.make(1));
    dcm_face &face = model.faces[0];
    face.cad = orvel_cad_face_new(cad, 1, plane, nullptr);
    TRY(face.edges.make(1));
    dcm_edge &edge = face.edges[0];
    edge.cad = orvel_cad_edge_new_newton1(face.cad, 1, 5, uv, corners);
    TRY(multimap_init(model.curves, 1, 1, 1, 1));
    TRY(hash_stored(multimap_insert(model.curves, 1, {0, 0})));
    face.mesh = owned<dcm_face_mesh>::make();
    dcm_face_mesh &mesh = *face.mesh;
    buffer<int> local; // of every grid point, from 1
    TRY(local.resize((n + 1) * (n + 1)));
    const auto add = [&](int i, int j) {
        // Zero means that the grid point has no vertex yet. So a point met twice is added once: k
        // = 0 and k = 4n both land on (0, 0) and share vertex 1.
        if (local[i * (n + 1) + j])
            return status_ok;
        local[i * (n + 1) + j] = ++mesh.vertex_count;
        const vec2 at{static_cast<double>(i) / n, static_cast<double>(j) / n};
        TRY(mesh.uv.append(at));
        // The count is read before the append to model.xyz below, so it is the index, from 0, of
        // the point about to be added.
        TRY(face.points.append(model.xyz.count));
        TRY(model.boundary_sizes.append({}));
        return model.xyz.append({at.x, at.y, 0});
    };
    for (int k = 0; k <= 4 * n; k++) {
        // Walks round the square from (0, 0). With n = 224, k = 300 is step 76 of side 1, so i =
        // 224 and j = 76. At k = 4n the side wraps to 0, which closes the curve.
        const int side = k / n % 4, step = k % n;
        const int i = side == 0 ? step : side == 1 ? n : side == 2 ? n - step : 0;
        const int j = side == 0 ? 0 : side == 1 ? step : side == 2 ? n : n - step;
        TRY(add(i, j));
        TRY(edge.points.append(local[i * (n + 1) + j] - 1));
        TRY(edge.discretization.points.append({static_cast<double>(k) / n, {}}));
    }
    // Must be taken before the inner points are added: the vertices so far are those of the
    // boundary walk.
    mesh.boundary_point_count = mesh.vertex_count;
    for (int i = 1; i < n; i++)
        for (int j = 1; j < n; j++)
            TRY(add(i, j));
    for (int i = 0; i < n; i++)
        for (int j = 0; j < n; j++) {
            // b lies one row of n + 1 points after a, so a[0], b[0], b[1], a[1] go round the cell
            // counter-clockwise in uv, and both triangles keep that sense.
            const int *a = &local[i * (n + 1) + j], *b = a + n + 1;
            TRY(mesh.elements.append({3, {a[0], b[0], b[1]}, dcm_region_inside}));
            TRY(mesh.elements.append({3, {a[0], b[1], a[1]}, dcm_region_inside}));
        }
    mesh.face_element_count = mesh.elements.count;
    return status_ok;
}

static int finish(dcm &model, orvel_context *context, int steps)
{
    smesh mesh;
    mesh.context = context;
    mesh.element_order = 1;
    TRY(smesh_build(model, mesh));
    if (steps > 1) {
        TRY(smesh_setup(mesh, true));
        TRY(smesh_prepare(mesh));
    }
    if (steps > 2) {
        orvel_mesh *out = nullptr;
        TRY(smesh_export(mesh, &out));
        orvel_mesh_delete(out);
    }
    return status_ok;
}

static void finish_square(benchmark::State &state)
{
    const int n = static_cast<int>(state.range(0));
    orvel_context *context = orvel_context_new();
    orvel_cad *cad = orvel_cad_new(context);
    {
        dcm model;
        int status = fill_square(model, cad, n);
        for (auto _ : state)
            status |= finish(model, context, static_cast<int>(state.range(1)));
        if (status != 0)
            state.SkipWithError("no mesh");
    }
    orvel_cad_delete(cad);
    orvel_context_delete(context);
    state.SetItemsProcessed(state.iterations() * 2 * n * n);
}
BENCHMARK(finish_square)
    ->ArgNames({"n", "steps"}) // assemble; set up; export
    ->ArgsProduct({{224, 707}, {1, 2, 3}})
    ->Unit(benchmark::kMillisecond);
