// The whole compute call on one thread, from 10,000 to 1,000,000 triangles: triangles a second, the peak of memory a
// triangle, and how the time divides among the curves, the faces and the result.
#include "orvel_veldra.h"
#include "support/models.h"

#include <benchmark/benchmark.h>

#include <array>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <malloc.h>
#include <string>

using seconds = std::chrono::duration<double>;

// The resident memory of this program in bytes: VmRSS now, VmHWM at its peak.
static double resident(const char *which)
{
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.rfind(which, 0) == 0)
            return 1024 * std::stod(line.substr(line.find(':') + 1));
    return 0;
}

static void forget_peak()
{
    malloc_trim(0);
    std::ofstream("/proc/self/clear_refs") << 5;
}

// When the progress messages came: before the faces, before the result, at the end.
struct stages {
    std::array<std::chrono::steady_clock::time_point, 4> at;
    size_t count = 0;
};

static int note_progress(orvel_message *message, void *data)
{
    const double *percent = nullptr;
    int32_t count = 0;
    stages &times = *static_cast<stages *>(data);
    if (orvel_message_get_real_data(message, &percent, &count) == 0 && count == 1 && times.count < times.at.size())
        times.at[times.count++] = std::chrono::steady_clock::now();
    return 0;
}

static int mesh_once(orvel_context *context, const cad_model &model, const std::string &size, int32_t &triangles)
{
    orvel_veldra_session *session = orvel_veldra_session_new(context);
    orvel_veldra_set_cad(session, model.cad);
    orvel_veldra_set_param(session, "global_physical_size", size.c_str());
    orvel_veldra_set_param(session, "min_size", "0");
    orvel_veldra_set_param(session, "max_number_of_threads", "1");
    orvel_veldra_set_param(session, "verbose", "1");
    const int status = orvel_veldra_compute_mesh(session);
    orvel_mesh *mesh = nullptr;
    if (status == 0 && orvel_veldra_get_mesh(session, &mesh) == 0)
        orvel_mesh_get_triangle_count(mesh, &triangles);
    orvel_veldra_session_delete(session);
    return status;
}

static void compute(benchmark::State &state, cad_model_ptr (*make)(orvel_context *, const model_options &))
{
    orvel_context *context = orvel_context_new();
    stages times;
    orvel_context_set_banner(context, 0);
    orvel_context_set_message_callback(context, note_progress, &times);
    {
        const cad_model_ptr model = make(context, {});
        const double equilateral = 0.4330127018922193; // area by squared side
        const std::string size = std::to_string(std::sqrt(model->area / equilateral / state.range(0)));
        std::array<double, 3> spent = {};
        double bytes = 0;
        int64_t all = 0;
        for (auto step : state) {
            forget_peak();
            const double before = resident("VmRSS");
            times.count = 1;
            times.at[0] = std::chrono::steady_clock::now();
            int32_t triangles = 0;
            if (mesh_once(context, *model, size, triangles) != 0 || times.count != times.at.size()) {
                state.SkipWithError("no mesh");
                break;
            }
            for (size_t i = 0; i < spent.size(); i++)
                spent[i] += seconds(times.at[i + 1] - times.at[i]).count();
            bytes = std::max(bytes, (resident("VmHWM") - before) / triangles);
            all += triangles;
        }
        const double total = spent[0] + spent[1] + spent[2];
        state.counters["triangles/s"] = benchmark::Counter(static_cast<double>(all), benchmark::Counter::kIsRate);
        state.counters["bytes"] = bytes;
        state.counters["curves%"] = 100 * spent[0] / total;
        state.counters["faces%"] = 100 * spent[1] / total;
        state.counters["result%"] = 100 * spent[2] / total;
    }
    orvel_context_delete(context);
}

static cad_model_ptr box_of_64_faces(orvel_context *context, const model_options &options)
{
    return model_divided_box(context, 4, 4, 2, options);
}

static void sizes(benchmark::internal::Benchmark *bench)
{
    bench->Arg(10000)->Arg(100000)->Arg(1000000)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(compute, square, model_square)->Apply(sizes);
BENCHMARK_CAPTURE(compute, sphere, model_sphere)->Apply(sizes);
BENCHMARK_CAPTURE(compute, torus, model_torus)->Apply(sizes);
BENCHMARK_CAPTURE(compute, box_of_64_faces, box_of_64_faces)->Apply(sizes);
