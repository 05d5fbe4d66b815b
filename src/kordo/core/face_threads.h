// One step for all faces or curves of a model, on several threads where the CAD allows it.
#pragma once

#include "foundation/parallel_steps.h"
#include "kordo/core/kordo_model.h"

// Calls step(i) for every i below `count`; fewer than `a_thread` aren't worth one. The status is that of the first one
// that fails, as those before it are always visited.
template <class function> int kordo_in_parallel(const kordo_model &model, int count, int a_thread, const function &step)
{
    const kordo_process &process = *model.process;
    int32_t safe = 0;
    TRY(orvel_cad_get_thread_safety(model.cad, &safe));
    return try_in_parallel(
        safe ? std::min(process.options.max_number_of_threads, count / a_thread) : 1, count,
        [&] { return kordo_check_interrupt(process); }, step, process.on_thread);
}

// The same with step(face) for every face, which may change that face alone.
template <class function> int kordo_visit_faces(const kordo_model &model, int a_thread, const function &step)
{
    return kordo_in_parallel(model, model.faces.count(), a_thread, [&](int f) { return step(*model.faces[f]); });
}
