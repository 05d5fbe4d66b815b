// Post-processing of clean meshes from 10,000 to 1,000,000 triangles, on one thread: filling the element grid, looking
// twice for crossing triangles, a swap pass that finds little to do, and all passes together.
#include "postprocess/element_grid.h"
#include "postprocess/passes.h"
#include "postprocess/postprocess.h"
#include "support/smesh_model.h"

#include <benchmark/benchmark.h>

using make_model = cad_model_ptr (*)(orvel_context *, const model_options &);

// Only `work` is timed. Each iteration gives it a newly built mesh, so no pass starts from what an
// earlier iteration left behind.
static void measure(benchmark::State &state, make_model make, int (*work)(smesh &))
{
    orvel_context *context = orvel_context_new();
    orvel_context_set_banner(context, 0);
    {
        // This block ends the life of the model before the context in which it was made is
        // deleted.
        const cad_model_ptr model = make(context, {});
        // Takes the argument as 2 n² triangles and cuts n down to an integer: 10000 gives 70.7, so
        // n = 70, which stands for 9800. The rate below therefore uses the count of elements in
        // the mesh, not the argument.
        const int n = static_cast<int>(std::sqrt(static_cast<double>(state.range(0)) / 2));
        int64_t triangles = 0;
        for (auto step : state) {
            state.PauseTiming();
            auto mesh = owned<smesh>::make();
            mesh->option_flags = smesh_option_optimisation | smesh_option_correct_intersections |
                                 smesh_option_tiny_edge_avoid_intersections | smesh_option_respect_geometry;
            mesh->optimisation_level = 1;
            if (make_grid_smesh(*mesh, context, model->cad, n) != 0)
                state.SkipWithError("no mesh");
            state.ResumeTiming();
            if (work(*mesh) != 0)
                state.SkipWithError("failed");
            triangles += mesh->elements.count;
            state.PauseTiming();
            // Freed by hand while the timer is stopped; left to the end of the scope, the
            // destruction would fall into the timed part.
            mesh.reset();
            state.ResumeTiming();
        }
        state.counters["triangles/s"] = benchmark::Counter(static_cast<double>(triangles), benchmark::Counter::kIsRate);
    }
    orvel_context_delete(context);
}

static int fill(smesh &mesh)
{
    return smesh_make_element_grid(mesh);
}

static int correct(smesh &mesh)
{
    mesh.intersection_seconds = 1000;
    TRY(smesh_make_element_grid(mesh));
    TRY(mpp_correct_intersections(mesh));
    TRY(mpp_report_intersections(mesh));
    // Crossing triangles that are still reported after the correction make the benchmark fail, so
    // a time is not shown for a correction that left some.
    return mesh.intersecting_elements.empty() ? status_ok : status_error;
}

static int swap(smesh &mesh)
{
    return mpp_swap_pass(mesh, false);
}

static void sizes(benchmark::internal::Benchmark *bench)
{
    bench->Arg(10000)->Arg(100000)->Arg(1000000)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(measure, fill_square, model_square, fill)->Apply(sizes);
BENCHMARK_CAPTURE(measure, fill_torus, model_torus, fill)->Apply(sizes);
BENCHMARK_CAPTURE(measure, correct_square, model_square, correct)->Apply(sizes);
BENCHMARK_CAPTURE(measure, correct_torus, model_torus, correct)->Apply(sizes);
BENCHMARK_CAPTURE(measure, swap_square, model_square, swap)->Apply(sizes);
BENCHMARK_CAPTURE(measure, swap_torus, model_torus, swap)->Apply(sizes);
BENCHMARK_CAPTURE(measure, all_square, model_square, mpp_run)->Apply(sizes);
BENCHMARK_CAPTURE(measure, all_torus, model_torus, mpp_run)->Apply(sizes);
