// Life and messages of the preprocessing.
#include "kordo/core/kordo_process.h"

#include "foundation/held_messages.h"
#include "foundation/interrupt.h"
#include "kordo/core/kordo_model.h"
#include "mesh2cad/cad/face_locator.h"
#include "mesh2cad/hybrid/hybrid.h"

static void destroy(void *process)
{
    kordo_process_delete(static_cast<kordo_process *>(process));
}

kordo_process *kordo_process_new(orvel_context *context)
{
    auto process = owned<kordo_process>::make();
    if (!process)
        return nullptr;
    process->context = context;
    orvel_context_get_message_callback(context, &process->message, &process->message_data);
    orvel_context_get_interrupt_callback(context, &process->interrupt, &process->interrupt_data);
    orvel_context_get_banner(context, &process->banner);
    if (orvel_context_attach_object(context, process.get(), destroy) != status_ok)
        return nullptr;
    return process.release();
}

void kordo_process_drop_input(kordo_process &process)
{
    owned<kordo_model>(std::exchange(process.model, nullptr)).reset();
    owned<mesh2cad_context>(std::exchange(process.conversion, nullptr)).reset();
    mesh2cad_face_locator_delete(std::exchange(process.input_tags, nullptr));
    owned<hybrid_cad_translation>(std::exchange(process.translation, nullptr)).reset();
    if (process.owns_cad) {
        orvel_dcad_delete(process.dcad);
        orvel_cad_delete(process.cad);
    }
    process.cad = nullptr;
    process.dcad = nullptr;
    process.owns_cad = process.hybrid_cad = process.input_mesh_quadratic = 0;
    process.input_mesh = nullptr;
    process.sized_points = {};
    process.counted_edges = {};
}

void kordo_process_delete(kordo_process *process)
{
    const owned<kordo_process> record(process);
    if (!process)
        return;
    kordo_process_drop_input(*process);
    if (process->debug_file)
        std::fclose(process->debug_file);
}

// The debug file begins with the first message that is sent in debug mode.
static message_target target_of(kordo_process &process)
{
    const kordo_options &options = process.options;
    if (options.debug && !process.debug_file)
        process.debug_file = message_log_open(options.debug_path(), "kordodbg.txt");
    return {process.context, process.message, process.message_data, options.debug ? process.debug_file : nullptr,
            "kordodbg"};
}

int kordo_check_interrupt(const kordo_process &process)
{
    return check_interrupt(process.interrupt, process.interrupt_data);
}

int kordo_check_interrupt_in_loop(const kordo_process &process)
{
    return check_interrupt_in_loop(process.interrupt, process.interrupt_data);
}

int kordo_message_emit(kordo_process *process, int code, const char *text)
{
    return process ? message_send_in_turn(target_of(*process), code, code, text) : status_error;
}

int kordo_message_emit_data(kordo_process *process, int code, const int *integers, int integer_count,
                            const double *reals, int real_count, const char *text)
{
    if (!process)
        return status_error;
    return message_send_in_turn(target_of(*process), message_number(code), code, text,
                                {integers, integer_count, reals, real_count});
}

void kordo_report_face(const kordo_face &face, int code, const char *format)
{
    kordo_report_by_original_ids(face, [&](int id) {
        char text[513];
        format_text(text, format, id);
        kordo_message_emit_data(face.model->process, code, &id, 1, nullptr, 0, text);
    });
}
