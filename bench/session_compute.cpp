// The whole compute call on one thread, from 10,000 to 1,000,000 triangles: triangles a second, the peak of memory a
// triangle, and how the time divides among the curves, the faces and the result.
#include "orvel_veldra.h"
#include "session/session.h"
#include "support/models.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdio>
#include <fstream>
#include <malloc.h>
#include <string>

using clock_type = std::chrono::steady_clock;
using seconds = std::chrono::duration<double>;

// The resident memory of this program in bytes: VmRSS now, VmHWM at its peak.
static double resident(const char *which)
{
    std::ifstream status("/proc/self/status");
    // The kernel writes these lines as a name, a colon and a number of kB: 2048 kB becomes
    // 2097152. std::stod stops at the unit. Without such a line the result is 0.
    for (std::string line; std::getline(status, line);)
        if (line.rfind(which, 0) == 0)
            return 1024 * std::stod(line.substr(line.find(':') + 1));
    return 0;
}

// Writing 5 to clear_refs sets the peak back to the present resident size. Free heap memory is
// returned first, so that less of what the previous iteration used remains in the baseline.
static void forget_peak()
{
    malloc_trim(0);
    std::ofstream("/proc/self/clear_refs") << 5;
}

// The three durations add up over all iterations; `start` and `faces_began` are set anew by
// mesh_once for each computation.
struct stages {
    clock_type::time_point start;
    double curves = 0, faces = 0, result = 0; // seconds
    bool faces_began = false;
};

// The first progress message comes when the curves are done.
static int note_progress(orvel_message *, void *data)
{
    stages &times = *static_cast<stages *>(data);
    if (!times.faces_began)
        times.curves += seconds(clock_type::now() - times.start).count();
    times.faces_began = true;
    return 0;
}

static int mesh_once(orvel_context *context, const cad_model &model, const std::string &size, stages &times,
                     int32_t &triangles)
{
    orvel_veldra_session *session = orvel_veldra_session_new(context);
    orvel_veldra_set_cad(session, model.cad);
    orvel_veldra_set_param(session, "global_physical_size", size.c_str());
    orvel_veldra_set_param(session, "min_size", "0");
    orvel_veldra_set_param(session, "max_number_of_threads", "1");
    orvel_veldra_set_param(session, "verbose", "1");
    orvel_veldra_set_param(session, "use_kordo", "no"); // it has a benchmark of its own
    times.faces_began = false;
    times.start = clock_type::now();
    // The sum of the earlier iterations; what note_progress adds beyond it is the share of this
    // computation.
    const double before = times.curves;
    const int status = orvel_veldra_compute_mesh(session);
    // If the run takes 2.0 s, its first message comes after 0.5 s and the whole call takes 2.3 s,
    // then curves grow by 0.5, faces by 1.5 and the result by 0.3. Without a message the whole run
    // would count as faces.
    times.faces += session->run_seconds - (times.curves - before);
    times.result += seconds(clock_type::now() - times.start).count() - session->run_seconds;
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
    // The callback gets the same `times` that mesh_once reads, so both sides work on one record.
    orvel_context_set_message_callback(context, note_progress, &times);
    {
        const cad_model_ptr model = make(context, {});
        const double equilateral = 0.4330127018922193; // area by squared side
        // An equilateral triangle of side s has the area 0.433 s², so the side follows from the
        // area that each triangle should cover. An area of 1 in 10000 triangles gives 0.0152.
        const std::string size = std::to_string(std::sqrt(model->area / equilateral / state.range(0)));
        double bytes = 0;
        int64_t all = 0;
        for (auto step : state) {
            forget_peak();
            const double before = resident("VmRSS");
            int32_t triangles = 0;
            if (mesh_once(context, *model, size, times, triangles) != 0) {
                state.SkipWithError("no mesh");
                break;
            }
            // The growth above this iteration's own baseline, by triangle; the worst iteration is
            // kept. A growth of 50,000,000 bytes for 100,000 triangles gives 500.
            bytes = std::max(bytes, (resident("VmHWM") - before) / triangles);
            all += triangles;
        }
        const double total = times.curves + times.faces + times.result;
        state.counters["triangles/s"] = benchmark::Counter(static_cast<double>(all), benchmark::Counter::kIsRate);
        state.counters["bytes"] = bytes;
        state.counters["curves%"] = 100 * times.curves / total;
        state.counters["faces%"] = 100 * times.faces / total;
        state.counters["result%"] = 100 * times.result / total;
    }
    orvel_context_delete(context);
}

static cad_model_ptr box_of_64_faces(orvel_context *context, const model_options &options)
{
    // The sides of a box cut 4 x 4 x 2 have 2 (16 + 8 + 8) = 64 cells.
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
