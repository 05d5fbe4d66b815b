// A whole run on equal faces, by the number of worker threads: a few faces with many elements, then many faces with
// few.
#include "run/run.h"
#include "support/model_run.h"

#include <benchmark/benchmark.h>

// Measures how the speed of pass_loop_run changes with the number of threads, which is the
// benchmark's argument. Each iteration sets up a new model_run with the timer stopped, then runs
// the pass loop and adds up the elements of its faces for the rate. Both cases state the tiles
// along a side: 8 gives the 64 faces, 100 the 10000.
static void run_on_threads(benchmark::State &state, int tiles, double size)
{
    orvel_context *context = orvel_context_new();
    {
        const cad_model_ptr cad = model_tiles(context, tiles);
        int64_t elements = 0;
        for (auto step : state) {
            state.PauseTiming();
            model_run at(context, *cad, {.size = size / cad->diagonal, .threads = static_cast<int>(state.range(0))});
            int status = at.set_up();
            state.ResumeTiming();
            status = status == 0 ? pass_loop_run(at.run) : status;
            if (status != 0) {
                state.SkipWithError("the run failed");
                break;
            }
            for (const dcm_face &face : at.run.model->faces)
                elements += face.mesh->face_element_count;
        }
        state.counters["elements/s"] = benchmark::Counter(static_cast<double>(elements), benchmark::Counter::kIsRate);
    }
    orvel_context_delete(context);
}
// Real time is needed here: by default the library takes the CPU time of the calling thread, which
// leaves out the work of other threads.
BENCHMARK_CAPTURE(run_on_threads, 64_faces, 8, 0.0113)
    ->Arg(1)
    ->Arg(2)
    ->Arg(4)
    ->Arg(8)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run_on_threads, 10000_faces, 100, 0.2)
    ->Arg(1)
    ->Arg(2)
    ->Arg(4)
    ->Arg(8)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
