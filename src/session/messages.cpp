// How a session speaks to the caller: one message object a text, mirrored in the debug file.
#include "session/session.h"

int veldra_session_open_debug_file(veldra_session *session)
{
    if (session->debug_file)
        std::fclose(session->debug_file);
    session->debug_file = message_log_open(session->options.debug_path(), "veldradbg.txt");
    return session->debug_file ? status_ok : status_error;
}

// The debug file begins with the first message that is sent in debug mode.
static message_target target_of(veldra_session *session)
{
    const int debug = session->options.debug;
    if (debug && !session->debug_file)
        (void)veldra_session_open_debug_file(session);
    return {session->context, session->message, session->message_data, debug ? session->debug_file : nullptr,
            "veldradbg"};
}

int veldra_session_message(veldra_session *session, int code, const int *integers, int integer_count,
                           const double *reals, int real_count, const char *text)
{
    if (!session)
        return status_error;
    return message_send(target_of(session), message_number(code), code, text,
                        {integers, integer_count, reals, real_count});
}

int veldra_session_message_text(veldra_session *session, const char *text)
{
    return session ? message_send(target_of(session), 0, 0, text) : status_error;
}
