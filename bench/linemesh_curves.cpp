// Time of the line meshes of a plate with round holes, by the number of holes and of points a hole.
#include "linemesh/build.h"
#include "linemesh/discretise.h"
#include "sizing/process.h"

#include <benchmark/benchmark.h>

// Times the building of line meshes and the cutting of their edges on a plate whose holes are
// sampled circles. This surface callback answers every call with a failure, so the mesh has to
// come from the samples given with each edge. The plate is imported once, before the timing. Each
// iteration builds a new mesher, prescribes the number of points on every edge and checks the
// total.
static int no_surface(const double *, double *, double *, double *, double *, double *, double *, void *)
{
    return -1;
}

static orvel_cad *make_plate(orvel_context *context, int holes)
{
    constexpr int samples = 64;
    orvel_cad *cad = orvel_cad_new(context);
    orvel_cad_face *face = orvel_cad_face_new(cad, 1, no_surface, nullptr);
    for (int id = 1; id <= holes; id++) {
        vec2 uv[samples + 1];
        vec3 xyz[samples + 1];
        for (int i = 0; i <= samples; i++) {
            // The remainder brings the last sample back to angle 0, so it equals the first exactly
            // and the circle closes.
            const double angle = 2 * std::acos(-1) * (i % samples) / samples;
            // Circles of radius 1 with centres 3 apart leave a gap of 1 between neighbours.
            uv[i] = {3.0 * id + std::cos(angle), std::sin(angle)};
            xyz[i] = {uv[i].x, uv[i].y, 0};
        }
        orvel_cad_edge *edge = orvel_cad_edge_new_newton1(face, id, samples + 1, uv[0].data(), xyz[0].data());
        // Both ends are the same vertex, as the edge is closed.
        orvel_cad_edge_set_extremities(edge, id, id);
        orvel_cad_edge_set_uv_extremities(edge, id, id);
    }
    return cad;
}

static void cut_plate(benchmark::State &state)
{
    const int holes = static_cast<int>(state.range(0)), points = static_cast<int>(state.range(1));
    orvel_context *context = orvel_context_new();
    orvel_cad *cad = make_plate(context, holes);
    veldra_process run;
    dcm model;
    model.run = &run;
    model.cad = cad;
    if (dcm_import_cad(model) != 0)
        state.SkipWithError("the plate was not read");
    for (auto _ : state) {
        line_mesher mesher;
        mesher.model = &model;
        mesher.context = context;
        int status = line_mesh_build(mesher);
        for (line_mesh_edge &edge : mesher.faces[0].edges) {
            edge.flags |= line_edge_rediscretise;
            // The table goes from count 0 at abscissa 0 to the wanted count at the full length.
            status |= edge.backmap_abscissae.append(0) | edge.backmap_counts.append(0);
            status |= edge.backmap_abscissae.append(edge.length()) | edge.backmap_counts.append(points);
        }
        status |= line_mesh_discretise_edges(mesher);
        // A closed edge cut into 10 segments has 10 points, so 100 holes must give 1000.
        if (status != 0 || mesher.point_counter != holes * points)
            state.SkipWithError("the plate was not cut");
    }
    state.SetItemsProcessed(state.iterations() * holes * points);
    // The CAD was made in the context, so it goes first.
    orvel_cad_delete(cad);
    orvel_context_delete(context);
}
BENCHMARK(cut_plate)->ArgsProduct({{100, 1000, 10000}, {10, 100}})->Unit(benchmark::kMillisecond);
