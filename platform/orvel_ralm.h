/* The volume mesher: tetrahedra between the vertices of a surface mesh, which tell what lies opposite through the
   volume. The surface is never changed and no vertex is added; a triangle of the surface need not be a side of a
   tetrahedron.

   Status and threads as in orvel_core.h. */
#ifndef ORVEL_RALM_H
#define ORVEL_RALM_H

#include "orvel_core.h"

#ifdef __cplusplus
extern "C" {
#endif
#ifdef __GNUC__
#pragma GCC visibility push(default)
#endif

typedef struct orvel_ralm_session orvel_ralm_session;

/* A session goes with its context unless it is deleted before. */
orvel_ralm_session *orvel_ralm_session_new(orvel_context *context);
void orvel_ralm_session_delete(orvel_ralm_session *session);

/* Options as text; -1 for an unknown key or value. With effect:
     verbose               a number from 0: above 0 the counts are told
     number_of_subdomains  1: only volumes next to the outside; 0: cavities and inclusions too
     remove_bounding_box   no: what lies outside, between the vertices, is meshed too
     debug                 1: the result is written to debug_ralm.mesh in the current directory
   Taken without effect: max_number_of_threads (a number from 1); optimisation, insert_surface, internal_points
   (yes, no); optimisation_level, internal_points_removal_effort (minimal, light, standard, strong). */
int orvel_ralm_session_set_param(orvel_ralm_session *session, const char *key, const char *value);

/* Borrows the triangles that bound the volume; only the computation reads them. */
int orvel_ralm_session_set_input_mesh(orvel_ralm_session *session, orvel_mesh *mesh);

/* A surface without an inside gives no tetrahedra, which is a success. -1 when the context's interrupt callback asks to
   stop. */
int orvel_ralm_session_compute_mesh(orvel_ralm_session *session);

/* Lends the result: the vertices of the input with their numbers and tags, and the tetrahedra. -1 and null
   before a successful computation. */
int orvel_ralm_session_get_mesh(orvel_ralm_session *session, orvel_mesh **mesh);

#ifdef __GNUC__
#pragma GCC visibility pop
#endif
#ifdef __cplusplus
}
#endif
#endif
