// The volume mesher as its callers see it: options, the surface that comes in, the tetrahedra that go out.
#include "orvel_ralm.h"

#include "ralm.h"

#include <charconv>
#include <cmath>
#include <cstdio>

constexpr double extent_steps = 68719476736;    // 2^36: whole numbers along the longest extent of the model
constexpr double cube_reach = 5 * extent_steps; // from the centre of the model

struct orvel_ralm_session {
    context_handle *context = nullptr;
    orvel_mesh *input = nullptr;  // the caller's
    orvel_mesh *result = nullptr; // its own
    int32_t verbose = 0, subdomains = 1, threads = 1, debug = 0;
    bool keeps_outside = false;
};

// ---- Life ----

static void destroy_session(void *session)
{
    orvel_ralm_session_delete(static_cast<orvel_ralm_session *>(session));
}

orvel_ralm_session *orvel_ralm_session_new(orvel_context *context)
{
    orvel_ralm_session *session = context ? core_make<orvel_ralm_session>() : nullptr;
    if (!session)
        return nullptr;
    session->context = context_handle_of(context);
    if (context_adopt(session->context, group_attached, session, destroy_session) != core_ok) {
        orvel_ralm_session_delete(session);
        return nullptr;
    }
    return session;
}

void orvel_ralm_session_delete(orvel_ralm_session *session)
{
    if (!session)
        return;
    orvel_mesh_delete(session->result);
    context_forget(session->context, session);
    context_handle_release(session->context);
    core_free(session);
}

// ---- Options ----

static int set_number(int32_t &number, const char *text, int32_t least, int32_t most)
{
    int32_t value = 0;
    const char *end = text + std::strlen(text);
    const auto read = std::from_chars(text, end, value);
    if (read.ec != std::errc() || read.ptr != end || value < least || value > most)
        return core_bad;
    number = value;
    return core_ok;
}

template <size_t n> static bool is_one_of(const char *text, const char *const (&words)[n])
{
    return std::any_of(words, words + n, [&](const char *word) { return std::strcmp(text, word) == 0; });
}

int orvel_ralm_session_set_param(orvel_ralm_session *session, const char *key, const char *value)
{
    if (!session || !key || !value)
        return core_bad;
    const struct {
        const char *key;
        int32_t &number;
        int32_t least, most;
    } numbers[] = {{"verbose", session->verbose, 0, INT32_MAX},
                   {"number_of_subdomains", session->subdomains, 0, INT32_MAX},
                   {"max_number_of_threads", session->threads, 1, INT32_MAX},
                   {"debug", session->debug, 0, 1}};
    for (const auto &option : numbers)
        if (std::strcmp(key, option.key) == 0)
            return set_number(option.number, value, option.least, option.most);
    if (std::strcmp(key, "remove_bounding_box") == 0 && is_one_of(value, {"yes", "no"})) {
        session->keeps_outside = std::strcmp(value, "no") == 0;
        return core_ok;
    }
    if (is_one_of(key, {"optimisation", "insert_surface", "internal_points"}))
        return is_one_of(value, {"yes", "no"}) ? core_ok : core_bad;
    if (is_one_of(key, {"optimisation_level", "internal_points_removal_effort"}))
        return is_one_of(value, {"minimal", "light", "standard", "strong"}) ? core_ok : core_bad;
    return core_bad;
}

// ---- Meshing ----

// The corners of the cube, then the vertices as whole numbers. No points for a mesh without extent.
static int place_points(const orvel_mesh &input, core_array<ralm_point> &points)
{
    std::array<double, 3> low{INFINITY, INFINITY, INFINITY}, high{-INFINITY, -INFINITY, -INFINITY};
    for (const auto &v : input.vertices.values)
        for (size_t k = 0; k < 3; k++) {
            if (!std::isfinite(v[k]))
                return core_bad;
            low[k] = std::min(low[k], v[k]);
            high[k] = std::max(high[k], v[k]);
        }
    const double extent = std::max({high[0] - low[0], high[1] - low[1], high[2] - low[2]});
    if (!(extent > 0) || !std::isfinite(extent))
        return core_ok;
    CORE_TRY(points.reserve(int64_t{ralm_corners} + input.vertices.count()));
    for (int i = 0; i < ralm_corners; i++) {
        const auto side = [&](int bit) { return i >> bit & 1 ? cube_reach : -cube_reach; };
        CORE_TRY(points.append({side(0), side(1), side(2)}));
    }
    for (const auto &v : input.vertices.values) {
        const auto whole = [&](size_t k) {
            return std::nearbyint((v[k] - low[k] - 0.5 * (high[k] - low[k])) / extent * extent_steps);
        };
        CORE_TRY(points.append({whole(0), whole(1), whole(2)}));
    }
    return core_ok;
}

static int add_tetrahedra(const orvel_ralm_session &session, ralm_interrupt &interrupt, orvel_mesh &result)
{
    const orvel_mesh &input = *session.input;
    core_array<ralm_point> points;
    core_array<mesh_numbers<3>> surface;
    core_array<ralm_tetrahedron> tetrahedra;
    core_array<int8_t> depths;
    if (input.vertices.count() < 4 || input.triangles.count() == 0)
        return core_ok;
    CORE_TRY(place_points(input, points));
    if (points.count == 0)
        return core_ok;
    CORE_TRY(surface.reserve(input.triangles.count()));
    for (mesh_numbers<3> triangle : input.triangles.values) {
        for (int32_t &v : triangle) {
            if (!input.vertices.has(v))
                return core_bad;
            v += ralm_corners - 1;
        }
        CORE_TRY(surface.append(triangle));
    }
    CORE_TRY(ralm_tetrahedralise(points, interrupt, tetrahedra));
    CORE_TRY(ralm_find_depths(points, surface, tetrahedra, interrupt, depths));
    for (int32_t i = 0; i < tetrahedra.count; i++) {
        const int32_t *v = tetrahedra[i].v;
        const bool is_kept = depths[i] == 0 ? session.keeps_outside && *std::min_element(v, v + 4) >= ralm_corners
                                            : depths[i] == 1 || session.subdomains == 0;
        if (v[0] < 0 || !is_kept)
            continue;
        constexpr int32_t shift = 1 - ralm_corners;
        CORE_TRY(result.tetrahedra.values.append({v[0] + shift, v[1] + shift, v[2] + shift, v[3] + shift}));
    }
    return core_ok;
}

static void report(orvel_context *context, const orvel_mesh &result)
{
    orvel_message_fn function = nullptr;
    void *data = nullptr;
    char text[100];
    std::snprintf(text, sizeof text, "%d vertices, %d tetrahedra\n", result.vertices.count(),
                  result.tetrahedra.count());
    (void)orvel_context_get_message_callback(context, &function, &data);
    if (orvel_message *message = function ? orvel_message_new(context, 0, text, "Ralm") : nullptr) {
        (void)function(message, data);
        orvel_message_delete(message);
    }
}

int orvel_ralm_session_set_input_mesh(orvel_ralm_session *session, orvel_mesh *mesh)
{
    if (!session || !mesh)
        return core_bad;
    session->input = mesh;
    return core_ok;
}

int orvel_ralm_session_compute_mesh(orvel_ralm_session *session)
{
    orvel_context *context = session && session->context ? session->context->context.load() : nullptr;
    if (!context || !session->input)
        return core_bad;
    orvel_mesh_delete(std::exchange(session->result, nullptr));
    ralm_interrupt interrupt;
    CORE_TRY(orvel_context_get_interrupt_callback(context, &interrupt.function, &interrupt.data));
    orvel_mesh *result = orvel_mesh_new_in_memory(context);
    if (!result)
        return core_no_memory;
    int status = result->vertices.copy_from(session->input->vertices);
    if (status == core_ok)
        status = add_tetrahedra(*session, interrupt, *result);
    if (status != core_ok) {
        orvel_mesh_delete(result);
        return status;
    }
    session->result = result;
    if (session->verbose > 0)
        report(context, *result);
    if (session->debug)
        (void)orvel_mesh_write_mesh(result, "debug_ralm.mesh"); // the result does not depend on it
    return core_ok;
}

int orvel_ralm_session_get_mesh(orvel_ralm_session *session, orvel_mesh **mesh)
{
    if (!mesh)
        return core_bad;
    *mesh = session ? session->result : nullptr;
    return *mesh ? core_ok : core_bad;
}
