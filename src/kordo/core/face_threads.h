// One step for all faces of a model, on several threads where the CAD allows it.
#pragma once

#include "foundation/thread_pool.h"
#include "kordo/core/kordo_model.h"

// Calls step(face) for every face, which may change that face alone; fewer faces than `a_thread` aren't worth one. The
// status is that of the first face that fails, as those before it are always visited.
template <class function> int kordo_visit_faces(const kordo_model &model, int a_thread, const function &step)
{
    const kordo_process &process = *model.process;
    const std::thread::id caller = std::this_thread::get_id(); // it alone asks whether to end
    int32_t safe = 0;
    buffer<int> statuses;
    std::atomic<bool> ended = false;
    TRY(orvel_cad_get_thread_safety(model.cad, &safe));
    TRY(statuses.resize(model.faces.count()));
    const auto visit = [&](int f) {
        if (ended)
            return;
        if (std::this_thread::get_id() == caller)
            statuses[f] = kordo_check_interrupt(process);
        if (statuses[f] == status_ok)
            statuses[f] = step(*model.faces[f]);
        if (statuses[f] != status_ok)
            ended = true;
    };
    const int threads = safe ? std::min(process.options.max_number_of_threads, statuses.count / a_thread) : 1;
    run_in_parallel(threads, statuses.count, visit, process.on_thread);
    for (const int status : statuses)
        TRY(status);
    return status_ok;
}
