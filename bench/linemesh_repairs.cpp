// Time of the thin-strip optimisation, the crossing repair and the 3D proximity pass on a plate with round holes, by
// the number of holes. Nothing is to be repaired: this is what every ordinary model pays.
#include "linemesh/build.h"
#include "linemesh/crossings.h"
#include "linemesh/discretise.h"
#include "linemesh/thin_strips.h"
#include "sizing/process.h"
#include "support/line_check.h"
#include "support/models.h"

#include <benchmark/benchmark.h>

// Times repairs of line meshes on a plate with round holes, one step per benchmark. The plate is
// read once, and each iteration makes and cuts a new mesher with the clock stopped, so only the
// repair counts. The order of the enumerators matters: those up to strong_strips go to the
// thin-strip optimisation, the later ones to the crossing repair.
enum step { strips, strong_strips, crossings, proximity };

static void repair_plate(benchmark::State &state, step which)
{
    orvel_context *context = orvel_context_new();
    cad_model_ptr model = model_plate(context, static_cast<int>(state.range(0)), {.samples = 64});
    veldra_process run;
    dcm read;
    read.run = &run;
    read.cad = model->cad;
    if (dcm_import_cad(read) != 0)
        state.SkipWithError("the plate was not read");
    for (auto _ : state) {
        state.PauseTiming();
        auto mesher = std::make_unique<line_mesher>();
        mesher->model = &read;
        mesher->context = context;
        mesher->optimise_thin_strips_more = which == strong_strips;
        // crossings and proximity call the same function below; this flag is what sets them apart.
        mesher->flags |= which == proximity ? line_mesher_correct_intersections : 0;
        int status = line_mesh_build(*mesher);
        set_backmaps(*mesher, 0.15);
        status |= line_mesh_discretise_edges(*mesher);
        state.ResumeTiming();
        status |= which <= strong_strips ? line_mesh_optimise_thin_strips(*mesher) : line_mesh_fix_crossings(*mesher);
        state.PauseTiming();
        if (status != 0)
            state.SkipWithError("the repair failed");
        state.counters["segments"] = mesher->groups.count;
        // Released while the clock is stopped, so that freeing the mesh is not timed.
        mesher.reset();
        state.ResumeTiming();
    }
    // The number of holes is the N to which Complexity() fits the growth of the time.
    state.SetComplexityN(state.range(0));
    model.reset();
    orvel_context_delete(context);
}
// The argument serves twice, as the name of the benchmark and as the enumerator passed to
// repair_plate.
#define REPAIR(which)                             \
    BENCHMARK_CAPTURE(repair_plate, which, which) \
        ->RangeMultiplier(4)                      \
        ->Range(500, 32000)                       \
        ->Unit(benchmark::kMillisecond)           \
        ->Complexity()
REPAIR(strips);
REPAIR(strong_strips);
REPAIR(crossings);
REPAIR(proximity);
