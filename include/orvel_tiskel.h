/* The mesh of one face from the mesh of its boundary.

   For programs that have meshed the boundary of a face themselves, as edges in its parameter plane, and want triangles
   inside that end exactly at the vertices given:

       orvel_tiskel_session *session = orvel_tiskel_session_new(context);
       orvel_tiskel_set_parameterisation(session, surface, data);    without it the face is the plane z = 0
       orvel_tiskel_set_boundary_mesh(session, boundary);
       if (orvel_tiskel_compute_mesh(session) >= 0 && orvel_tiskel_get_mesh(session, &mesh) == 0)
           orvel_mesh_write_mesh(mesh, "face.mesh");
       orvel_tiskel_session_delete(session);

   Elements grow from the edges of the boundary inwards by a fifth from one to the next.

   Status, ownership and threads are as in orvel_veldra.h: a status is 0, 1 for done with warnings, -1, -5 for exhausted
   memory, or what a callback answered. A boundary that cannot be used is also told on the standard output. */
#ifndef ORVEL_TISKEL_H
#define ORVEL_TISKEL_H

#include "orvel_core.h"

#ifdef __cplusplus
extern "C" {
#endif
#ifdef __GNUC__
#pragma GCC visibility push(default)
#endif

typedef struct tiskel_session orvel_tiskel_session;

/* The point of the face at uv, and its derivatives along u and v; those that are not wanted are null. Mind their order:
   the mixed one comes last. 0 for success. */
typedef int (*tiskel_parameterisation_fn)(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3],
                                          double dvv[3], double duv[3], void *data);

/* A session for one face, or null. It belongs to the context, which deletes it unless that was done before. */
orvel_tiskel_session *orvel_tiskel_session_new(orvel_context *context);

/* Deletes a session with its mesh. */
void orvel_tiskel_session_delete(orvel_tiskel_session *session);

/* The options of orvel_veldra_set_param and orvel_veldra_get_param, with buffers of the same kind. At first
   physical_size_mode is "global", global_physical_size and max_size are "1r", and gradation is 1.2: the boundary alone
   tells the sizes. */
int orvel_tiskel_set_param(orvel_tiskel_session *session, const char *key, const char *value);
int orvel_tiskel_get_param(orvel_tiskel_session *session, const char *key, char *buffer);
void *orvel_tiskel_calloc_generic_buffer(orvel_tiskel_session *session);
void orvel_tiskel_free_generic_buffer(void *buffer);

/* What the mesher has to say, and whether it shall stop. A null function brings the context's own callback back. */
int orvel_tiskel_set_message_callback(orvel_tiskel_session *session, orvel_message_fn function, void *user_data);
int orvel_tiskel_set_interrupt_callback(orvel_tiskel_session *session, orvel_interrupt_fn function, void *user_data);

/* The surface of the face; set it before the boundary. Null for the plane z = 0 with u and v as x and y. */
int orvel_tiskel_set_parameterisation(orvel_tiskel_session *session, tiskel_parameterisation_fn function, void *data);

/* The boundary: edges whose vertices have u and v as x and y; z does not count. They form closed loops, one more for
   each hole, in any order and direction. Where edges of two tags meet, or other than two edges, the boundary has a
   corner; the edges of the new mesh carry the tags. The mesh is given once, and read in this call only. */
int orvel_tiskel_set_boundary_mesh(orvel_tiskel_session *session, orvel_mesh *mesh);

/* Says that an edge lies inside the face and does not bound it: the new mesh follows it all the same. */
int orvel_tiskel_boundary_edge_is_internal(orvel_tiskel_session *session, int32_t edge);

/* Meshes the face, once: another face needs another session. A face that cannot be meshed, as with a boundary that is
   open or crosses itself, is told in a message and answered with 1, and the mesh is empty. */
int orvel_tiskel_compute_mesh(orvel_tiskel_session *session);

/* Lends the mesh until the session ends; null and -1 when there is none. orvel_tiskel_regain_mesh notes that the caller
   is done with it, which nobody has to tell; -1 when it is not lent. */
int orvel_tiskel_get_mesh(orvel_tiskel_session *session, orvel_mesh **mesh);
int orvel_tiskel_regain_mesh(orvel_tiskel_session *session);

#ifdef __GNUC__
#pragma GCC visibility pop
#endif
#ifdef __cplusplus
}
#endif

#endif
