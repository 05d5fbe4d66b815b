// The preprocessing of plane and cylindrical faces, from 100 to 10,000: its time beside that of meshing the same faces
// with ten triangles each on one thread, and how it divides among the phases.
#include "kordo/core/driver.h"
#include "kordo/core/output_cad.h"
#include "orvel_veldra.h"
#include "support/models.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstring>

using clock_type = std::chrono::steady_clock;

// By the title with which a phase begins.
static constexpr struct {
    // `title` is compared with the start of a message, `name` labels the counter. The index of an
    // entry is also its index in stopwatch::seconds.
    const char *title, *name;
} phases[] = {
    {"Progress : 0%", "sampling%"},           {"Initialising", "identities%"},
    {"Processing UV domain", "domains%"},     {"Processing UV/XYZ geometry", "geometry%"},
    {"Analysing surfaces", "planes%"},        {"Importing input topology", "import%"},
    {"Processing XYZ topology", "cleaning%"}, {"Progress : 100.00%", "output%"},
};
static constexpr int phase_count = std::size(phases);

// Charges the time to one phase at a time, with -1 for none. The seconds add up over all runs that
// share the stopwatch.
struct stopwatch {
    int phase = -1;
    clock_type::time_point since;
    double seconds[phase_count] = {};

    // Ends the running phase and starts the next at a single clock reading, so no time is lost
    // between them. begin(0) at 1.0 s and begin(1) at 1.5 s put 0.5 s into seconds[0]; begin(-1)
    // only stops.
    void begin(int next)
    {
        const clock_type::time_point now = clock_type::now();
        if (phase >= 0)
            seconds[phase] += std::chrono::duration<double>(now - since).count();
        phase = next;
        since = now;
    }
    double total() const
    {
        double sum = 0;
        for (const double s : seconds)
            sum += s;
        return sum;
    }
};

static int note_phase(orvel_message *message, void *data)
{
    const char *text = "";
    orvel_message_get_text(message, &text);
    // No title is the beginning of another, so a message starts one phase at most. A message that
    // matches none leaves the running phase on.
    for (int i = 0; i < phase_count; i++)
        if (std::strncmp(text, phases[i].title, std::strlen(phases[i].title)) == 0)
            static_cast<stopwatch *>(data)->begin(i);
    return 0;
}

static bool preprocess(orvel_context *context, orvel_cad *cad, stopwatch &watch)
{
    kordo_process *process = kordo_process_new(context);
    kordo_set_param(process, "verbose", "4");
    process->message = note_phase;
    process->message_data = &watch;
    process->cad = cad;
    orvel_cad *made = nullptr;
    // The output model is built only if the processing succeeded, and while the last phase is
    // still running, so its time counts there.
    const bool done = kordo_process_cad(*process) == 0 && kordo_build_output_cad(*process->model, &made, nullptr) == 0;
    // Stops the clock before the deletions, which would otherwise be charged to the last phase.
    watch.begin(-1);
    orvel_cad_delete(made);
    orvel_context_delete_attached_object(context, process);
    kordo_process_delete(process);
    return done;
}

static double mesh_seconds(orvel_context *context, const cad_model &model, int faces)
{
    constexpr double equilateral = 0.4330127018922193; // area by squared side
    // The side of an equilateral triangle when ten of them should cover an average face: an area
    // of 43.3 on 100 faces gives the square root of 0.1, or 0.316.
    const std::string size = std::to_string(std::sqrt(model.area / equilateral / (10.0 * faces)));
    orvel_veldra_session *session = orvel_veldra_session_new(context);
    orvel_veldra_set_cad(session, model.cad);
    const char *const options[][2] = {
        {"use_kordo", "no"}, {"max_number_of_threads", "1"}, {"global_physical_size", size.c_str()}, {"min_size", "0"}};
    for (const auto &[key, value] : options)
        orvel_veldra_set_param(session, key, value);
    // The session is made and given its options before the clock starts, so only the compute call
    // counts.
    const clock_type::time_point start = clock_type::now();
    const int status = orvel_veldra_compute_mesh(session);
    const double seconds = std::chrono::duration<double>(clock_type::now() - start).count();
    orvel_veldra_session_delete(session);
    return status == 0 ? seconds : 0;
}

static void preprocessing(benchmark::State &state)
{
    const int faces = static_cast<int>(state.range(0));
    orvel_context *context = orvel_context_new();
    orvel_context_set_banner(context, 0);
    {
        // The same number of cylinders is made in two forms, 33 for the argument 100: with
        // callbacks for the preprocessing, with samples for the meshing that it is compared with.
        const cad_model_ptr as_functions = model_cylinders(context, faces / 3, {.callbacks = true});
        const cad_model_ptr as_points = model_cylinders(context, faces / 3, {.samples = 64});
        stopwatch watch;
        int64_t runs = 0;
        for (auto step : state) {
            runs++;
            if (!preprocess(context, as_functions->cad, watch)) {
                state.SkipWithError("not preprocessed");
                break;
            }
        }
        const double total = watch.total();
        // The stopwatch holds the sum of all runs, hence the division: 2 s over 4 runs of 1000
        // faces are 500 us a face.
        state.counters["us a face"] = 1e6 * total / static_cast<double>(runs) / faces;
        state.counters["times meshing"] = total / static_cast<double>(runs) / mesh_seconds(context, *as_points, faces);
        for (int i = 0; i < phase_count; i++)
            state.counters[phases[i].name] = 100 * watch.seconds[i] / total;
    }
    orvel_context_delete(context);
}
BENCHMARK(preprocessing)->Arg(100)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);
