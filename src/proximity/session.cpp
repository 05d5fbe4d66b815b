// The session of the volume proximity: its parameters by name, its messages, and the sizes that it answers.
#include "proximity/proximity.h"

#include <cerrno>

// ---- Life ----

static void destroy(void *session)
{
    owned<prox_session>(static_cast<prox_session *>(session)).reset();
}

prox_session *prox_session_new(orvel_context *context)
{
    owned<prox_session> session = owned<prox_session>::make();
    if (!session || orvel_context_attach_object(context, session.get(), destroy) != status_ok)
        return nullptr;
    session->context = context;
    orvel_context_get_message_callback(context, &session->message, &session->message_data);
    orvel_context_get_interrupt_callback(context, &session->interrupt, &session->interrupt_data);
    return session.release();
}

void prox_session_delete(prox_session *session)
{
    if (!session)
        return;
    orvel_context_delete_attached_object(session->context, session);
    destroy(session);
}

void prox_session_set_mesh(prox_session &session, orvel_mesh *mesh)
{
    prox_params &params = session.params;
    if (!params.distances.empty() && params.debug >= prox_very_talkative)
        prox_say(session, 1, "%s:%d: [debug6] %s: vertex_size freed\n", "prox_session", 95, prox_label);
    params.distances.release();
    params.vertex_count = params.volume_vertex_count = -1;
    params.mesh = mesh;
}

// ---- Messages ----

int prox_session_message(const prox_session &session, int number, const char *text)
{
    if (!session.context || !session.message) {
        print_text(stderr, "%s: [no message callback yet] %s%d: %s", prox_label,
                   number < 0   ? "ERROR "
                   : number > 0 ? "WARNING "
                                : "",
                   number, text);
        return status_ok;
    }
    orvel_message *message = orvel_message_new(session.context, number, text, prox_label);
    if (message)
        session.message(message, session.message_data);
    orvel_message_delete(message);
    return status_ok;
}

// ---- Parameters ----

struct prox_number {
    char letter;
    const char *name;
    int prox_params::*integer;
    double prox_params::*real; // one of the two
    int most;                  // of an integer, which is 0 at least
    const char *range;         // what a wrong one is told
    bool told;                 // when it was changed
};

static constexpr prox_number prox_numbers[] = {
    {'b', "before boundary integrity", &prox_params::before_boundary_integrity, nullptr, INT32_MAX, "yes or no", false},
    {'c', "cosangle", nullptr, &prox_params::cosangle, 0, "", true},
    {'d', "debug", &prox_params::debug, nullptr, INT32_MAX, "positive", true},
    {'g', "gradation", nullptr, &prox_params::gradation, 0, "", true},
    {'h', "holes", &prox_params::holes, nullptr, 1, "0 or 1", true},
    {'m', "mark_intersections", &prox_params::mark_intersections, nullptr, 1, "0 or 1", true},
    {'n', "nb_layers", &prox_params::layers, nullptr, INT32_MAX, "positive", true},
    {'v', "verbose", &prox_params::verbose, nullptr, INT32_MAX, "positive", true},
};

constexpr int bad_value = -99000436, unknown_parameter = -99000429, doubtful_gradation = 99000315;

static int refuse_number(const prox_session &session, const prox_number &row, const char *key, const char *value)
{
    double beyond;
    const int error = row.integer && read_real(value, beyond) ? ERANGE : EINVAL;
    prox_say(session, bad_value, "%s: %s ('%s') invalid value '%s' (errno=%d: %s)\n", prox_label, row.name, key, value,
             error, std::strerror(error));
    return status_error;
}

static int set_integer(prox_session &session, const prox_number &row, const char *key, const char *value)
{
    int read = 0;
    if (!read_integer(value, read))
        return refuse_number(session, row, key, value);
    if (read < 0 || read > row.most) {
        prox_say(session, bad_value, "%s: %s ('%s') '%s' out of range (%s must be %s)\n", prox_label, row.name, key,
                 value, row.name, row.range);
        return status_error;
    }
    session.params.*row.integer = read;
    if (row.told && session.params.debug >= prox_talkative)
        prox_say(session, 1, "%s: [debug3] %s ('%s') := %d\n", prox_label, row.name, key, read);
    return status_ok;
}

static int set_real(prox_session &session, const prox_number &row, const char *key, const char *value)
{
    constexpr double e = 2.718281828459045;
    double read = 0;
    if (!read_real(value, read))
        return refuse_number(session, row, key, value);
    if (row.letter == 'g' && (std::abs(read) * e < 1 || std::abs(read) > e))
        prox_say(session, doubtful_gradation,
                 "%s: gradation ('%s') '%s' out of range ([1/e;e] is the valid range, with e=%g)\n", prox_label, key,
                 value, e);
    session.params.*row.real = read;
    if (session.params.debug >= prox_talkative)
        prox_say(session, 1, "%s: [debug3] %s ('%s') := %g\n", prox_label, row.name, key, read);
    return status_ok;
}

int prox_session_set_param(prox_session &session, const char *key, const char *value)
{
    if (session.params.debug >= prox_talkative)
        prox_say(session, 1, "%s: [debug3] parameter '%s' :=? '%s'\n", prox_label, key, value);
    for (const prox_number &row : prox_numbers)
        if (row.letter == key[0])
            return row.integer ? set_integer(session, row, key, value) : set_real(session, row, key, value);
    if (key[0] == 'a') {
        session.params.accelerator = value[0];
    } else if (key[0] == 'i') {
        session.params.oriented = value[0] != '0';
    } else {
        prox_say(session, unknown_parameter, "%s: unknown parameter '%s'\n", prox_label, key);
        return status_error;
    }
    return status_ok;
}

// ---- Computation ----

static int refuse_accelerator(const prox_session &session, const char *function)
{
    prox_say(session, 1, "*** xxx '%s' NOT IMPLEMENTED YET xxx ***\n", function);
    return status_error;
}

int orvel_proximity_compute(prox_session &session)
{
    const prox_params &params = session.params;
    if (params.debug > 1) {
        TRY(print_text(stdout, "%s:%d: proximity_compute %s\n", "prox_session", 1324, "OV-VELDRA"));
        TRY(print_text(stdout, "orvel_proximity_compute  %s == %c\n", "accelerator", params.accelerator));
    }
    if (!params.mesh)
        return status_error;
    if (params.accelerator == 'o')
        return prox_compute_octree(session);
    return refuse_accelerator(session, "orvel_proximity_compute");
}

// ---- Sizes ----

// What a caller sees of the distance at a vertex.
static double size_of(const prox_params &params, double distance)
{
    return distance == prox_none ? prox_none : distance / params.layer_factor;
}

int prox_session_get_vertex_size(prox_session &session, int vertex, double &size)
{
    const prox_params &params = session.params;
    if (!params.mesh || params.distances.empty()) {
        prox_say(session, -99000456, "%s: proximity not computed yet\n", prox_label);
        return status_error;
    }
    if (vertex < 1 || vertex > params.vertex_count) {
        prox_say(session, -99000462, "%s: invalid range ivtx=%d\n", prox_label, vertex);
        return status_error;
    }
    size = size_of(params, params.distances[vertex]);
    return status_ok;
}

int orvel_proximity_write_vertex_sizes(prox_session &session)
{
    constexpr const char *name = "debug_new.bb";
    const prox_params &params = session.params;
    if (!params.mesh || params.distances.empty() || params.vertex_count < 1) {
        prox_say(session, -99001366, "%s: proximity not computed yet\n", prox_label);
        return status_error;
    }
    std::FILE *file = std::fopen(name, "w");
    if (!file) {
        prox_say(session, -99001371, "%s: unable to open file for writing\n", prox_label);
        return status_error;
    }
    int status = print_text(file, "%d %d %d %d\n", 3, 1, params.vertex_count, 2);
    const bool known = params.accelerator == 'T' || params.accelerator == 'o';
    for (int v = 1; known && v <= params.vertex_count && status == status_ok; v++)
        status = print_text(file, "%.8g\n", size_of(params, params.distances[v]));
    std::fclose(file);
    TRY(status);
    if (!known)
        return refuse_accelerator(session, "orvel_proximity_write_vertex_sizes");
    if (params.debug >= prox_talkative)
        prox_say(session, 1, "%s:%d: [debug3] %s: file '%s' written and closed\n", "prox_session", 1392, prox_label,
                 name);
    return status_ok;
}
