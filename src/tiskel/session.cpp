// A session of the mesher of one face: its life, its inputs and its result. Options, callbacks and the mesh are those
// of the surface mesher's session inside.
#include "tiskel/tiskel.h"

#include "session/session.h"

#include <cmath>
#include <cstdio>

// Wraps an inner veldra session: options, callbacks and results are forwarded to it, while the
// parameterisation and a copy of the boundary are kept here until the compute call makes a CAD of
// them. The parameterisation is evaluated while the boundary is copied, so it has to be set before
// the boundary mesh, or the copied points lie on another surface than the face. Edges can be
// marked as internal between the boundary mesh and the compute call. A session computes once: the
// CAD that it then holds bars a second call.
int tiskel_refuse_boundary(const tiskel_session &session)
{
    constexpr const char *text = "Invalid input boundary mesh\n";
    std::fputs(text, stdout);
    (void)veldra_session_message_text(session.inner, text);
    return status_error;
}

// The plane z = 0, with u and v as x and y.
static int tiskel_default_parameterisation(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3],
                                           double dvv[3], double duv[3], void *)
{
    // Skips null outputs, since copy_vertices passes null for all derivatives.
    const auto set = [](double *out, double x, double y) {
        if (out)
            out[0] = x, out[1] = y, out[2] = 0;
    };
    set(xyz, uv[0], uv[1]);
    set(du, 1, 0);
    set(dv, 0, 1);
    for (double *second : {duu, dvv, duv})
        set(second, 0, 0);
    return status_ok;
}

// ---- Life ----

// The surface mesher's results read the CAD, so its session goes first.
static void tiskel_session_destroy(void *object)
{
    // Takes ownership, so the struct itself is freed at the end of the scope, after its three
    // members.
    const owned<tiskel_session> session(static_cast<tiskel_session *>(object));
    orvel_veldra_session_delete(session->inner);
    orvel_dcad_delete(session->dcad);
    orvel_cad_delete(session->cad);
}

// No wish but a smooth growth from the boundary.
static int set_first_options(orvel_veldra_session *inner)
{
    TRY(orvel_veldra_set_param(inner, "physical_size_mode", "global"));
    TRY(orvel_veldra_set_param(inner, "global_physical_size", "1r"));
    TRY(orvel_veldra_set_param(inner, "max_size", "1r"));
    return orvel_veldra_set_param(inner, "gradation", "1.2");
}

// Attaching comes last, so a failure in an earlier step leaves nothing in the context that refers
// to the session, which the caller then destroys.
static int set_up(tiskel_session &session)
{
    session.inner = orvel_veldra_session_new(session.context);
    if (!session.inner)
        return status_no_memory;
    TRY(orvel_context_detach_object(session.context, session.inner)); // this session deletes it
    TRY(set_first_options(session.inner));
    return orvel_context_attach_object(session.context, &session, tiskel_session_destroy);
}

orvel_tiskel_session *orvel_tiskel_session_new(orvel_context *context)
{
    if (!context)
        return nullptr;
    tiskel_session *session = owned<tiskel_session>::make().release();
    if (!session)
        return nullptr;
    session->context = context;
    // Set at once, as copy_vertices and the face's evaluation call it without a test for null.
    session->parameterisation = tiskel_default_parameterisation;
    if (set_up(*session) != status_ok) {
        // Not orvel_tiskel_session_delete, which reads through `inner`; that may still be null
        // here.
        tiskel_session_destroy(session);
        return nullptr;
    }
    return session;
}

void orvel_tiskel_session_delete(orvel_tiskel_session *session)
{
    // A session that is busy stays alive and attached to its context; the call has no effect.
    if (!session || veldra_session_is_busy(*session->inner))
        return;
    orvel_context_delete_attached_object(session->context, session);
    tiskel_session_destroy(session);
}

// ---- Options and callbacks ----

static orvel_veldra_session *inner(orvel_tiskel_session *session)
{
    return session ? session->inner : nullptr;
}

int orvel_tiskel_set_param(orvel_tiskel_session *session, const char *key, const char *value)
{
    return orvel_veldra_set_param(inner(session), key, value);
}

int orvel_tiskel_get_param(orvel_tiskel_session *session, const char *key, char *text)
{
    return orvel_veldra_get_param(inner(session), key, text);
}

void *orvel_tiskel_calloc_generic_buffer(orvel_tiskel_session *session)
{
    return orvel_veldra_calloc_generic_buffer(inner(session));
}

void orvel_tiskel_free_generic_buffer(void *text)
{
    orvel_veldra_free_generic_buffer(text);
}

int orvel_tiskel_set_message_callback(orvel_tiskel_session *session, orvel_message_fn function, void *user_data)
{
    return orvel_veldra_set_message_callback(inner(session), function, user_data);
}

int orvel_tiskel_set_interrupt_callback(orvel_tiskel_session *session, orvel_interrupt_fn function, void *user_data)
{
    return orvel_veldra_set_interrupt_callback(inner(session), function, user_data);
}

// ---- Inputs ----

int orvel_tiskel_set_parameterisation(orvel_tiskel_session *session, tiskel_parameterisation_fn function, void *data)
{
    if (!session)
        return status_error;
    session->parameterisation = function ? function : tiskel_default_parameterisation;
    // The data goes with its function, so the plane never gets what was meant for another surface.
    // The pointer alone is kept: what it points to must last until the mesh is made.
    session->parameterisation_data = function ? data : nullptr;
    return status_ok;
}

static int copy_vertices(const tiskel_session &session, orvel_mesh *mesh, tiskel_boundary &boundary)
{
    int32_t count = 0;
    TRY(orvel_mesh_get_vertex_count(mesh, &count));
    if (count <= 0)
        return tiskel_refuse_boundary(session);
    // Vertices are numbered from 1, so slot 0 stays unused: three vertices take four slots.
    TRY(boundary.vertices.resize(count + 1));
    for (int i = 1; i <= count; i++) {
        double uvw[3], xyz[3];
        TRY(orvel_mesh_get_vertex_coordinates(mesh, i, uvw));
        TRY(session.parameterisation(uvw, xyz, nullptr, nullptr, nullptr, nullptr, nullptr,
                                     session.parameterisation_data));
        // One NaN or infinity makes the whole sum not finite, so a single test covers five
        // numbers. The third coordinate of the input is left out because it is not used.
        if (!std::isfinite(uvw[0] + uvw[1] + xyz[0] + xyz[1] + xyz[2]))
            return tiskel_refuse_boundary(session);
        boundary.vertices[i].uv = {uvw[0], uvw[1]};
        boundary.vertices[i].xyz = {xyz[0], xyz[1], xyz[2]};
    }
    return status_ok;
}

static int copy_edges(const tiskel_session &session, orvel_mesh *mesh, tiskel_boundary &boundary)
{
    int32_t count = 0;
    TRY(orvel_mesh_get_edge_count(mesh, &count));
    if (count <= 0)
        return tiskel_refuse_boundary(session);
    TRY(boundary.edges.resize(count));
    for (int i = 1; i <= count; i++) {
        int32_t ends[2], tag = 0;
        TRY(orvel_mesh_get_edge_vertices(mesh, i, ends));
        TRY(orvel_mesh_get_edge_tag(mesh, i, &tag));
        for (const int32_t end : ends) {
            // `vertices.count` includes the unused slot 0: with four vertices it is 5, so 4 passes
            // and 5 is refused. This is why the vertices are copied first.
            if (end < 1 || end >= boundary.vertices.count)
                return tiskel_refuse_boundary(session);
        }
        boundary.edges[i - 1] = {{ends[0], ends[1]}, tag, false};
    }
    return status_ok;
}

int orvel_tiskel_set_boundary_mesh(orvel_tiskel_session *session, orvel_mesh *mesh)
{
    if (!session || !mesh || session->has_boundary_mesh)
        return status_error;
    // Set before the copying, so a mesh that is refused uses up the session's one chance.
    session->has_boundary_mesh = true;
    // Filled aside, so that a failure halfway leaves the session without a boundary, which the
    // compute call refuses.
    tiskel_boundary copy;
    TRY(copy_vertices(*session, mesh, copy));
    TRY(copy_edges(*session, mesh, copy));
    session->boundary = std::move(copy);
    return status_ok;
}

int orvel_tiskel_boundary_edge_is_internal(orvel_tiskel_session *session, int32_t edge)
{
    if (!session || edge < 1 || edge > session->boundary.edges.count)
        return status_error;
    session->boundary.edges[edge - 1].internal = true;
    return status_ok;
}

// ---- The mesh ----

int orvel_tiskel_compute_mesh(orvel_tiskel_session *session)
{
    if (!session || session->boundary.edges.empty() || session->cad)
        return status_error;
    TRY(tiskel_build_cad(*session));
    TRY(orvel_veldra_set_dcad(session->inner, session->dcad));
    // Set here and not among the first options, so it also overrides a value from the caller.
    TRY(orvel_veldra_set_param(session->inner, "use_kordo", "no")); // the CAD is clean, and is to stay as it is
    TRY(orvel_veldra_compute_mesh(session->inner));
    // From here on orvel_tiskel_boundary_edge_is_internal refuses every number, as no edges are
    // left.
    session->boundary = {};
    return status_ok;
}

int orvel_tiskel_get_mesh(orvel_tiskel_session *session, orvel_mesh **mesh)
{
    return orvel_veldra_get_mesh(inner(session), mesh);
}

int orvel_tiskel_regain_mesh(orvel_tiskel_session *session)
{
    return orvel_veldra_regain_mesh(inner(session));
}
