// From a mesh to flattened patches: the time should grow with the number of triangles.
#include "mesh2cad/flattening/flat.h"
#include "mesh2cad/import/import.h"
#include "support/context_owner.h"
#include "support/input_mesh.h"

#include <benchmark/benchmark.h>

// Times how mesh2cad finds the face components and then the flat classes, on a generated sphere
// and on an embossed sheet. The input mesh is made once; for each iteration it is imported into a
// new context with the timer stopped, and the two steps follow with the timer running. The items
// counted are input triangles, so a rate that stays level from one argument to the next means
// linear time.
static void flatten(benchmark::State &state, const input_mesh &mesh)
{
    const context_owner owner;
    mesh2cad_settings settings;
    settings.context = owner.context;
    orvel_mesh *input = mesh.make(owner.context);
    for (auto _ : state) {
        state.PauseTiming();
        const auto context = mesh2cad_new(input, settings);
        int status = mesh2cad_import_mesh(*context);
        mesh2cad_stamps_reset(*context);
        state.ResumeTiming();
        status |= mesh2cad_face_components(*context);
        status |= mesh2cad_flat_classes(*context);
        // The statuses are OR-ed together, so this single check also sees a failed import.
        if (status != 0)
            state.SkipWithError("fails");
        state.counters["patches"] = context->classes.count();
    }
    state.SetItemsProcessed(state.iterations() * static_cast<int64_t>(mesh.triangles.size()));
}

static void flatten_sphere(benchmark::State &state)
{
    flatten(state, input_sphere(static_cast<int>(state.range(0))));
}
BENCHMARK(flatten_sphere)->Arg(30)->Arg(80)->Arg(250)->Unit(benchmark::kMillisecond);

// A bump every six triangles.
static void flatten_embossed_sheet(benchmark::State &state)
{
    input_mesh sheet = input_sheet(static_cast<int>(state.range(0)), static_cast<int>(state.range(0)));
    for (vec3 &p : sheet.vertices)
        p.z = 0.6 * std::sin(p.x) * std::sin(p.y);
    flatten(state, sheet);
}
BENCHMARK(flatten_embossed_sheet)->Arg(100)->Arg(400)->Unit(benchmark::kMillisecond);
