/* Surface meshes of CAD models.

   A program describes a model through the objects of the core library (orvel_core.h, orvel_cad.h), makes a session on a
   context, sets options as text, and asks for a mesh of triangles or quadrangles:

       orvel_veldra_session *session = orvel_veldra_session_new(context);
       orvel_veldra_set_cad(session, cad);
       orvel_veldra_set_param(session, "global_physical_size", "0.1");
       if (orvel_veldra_compute_mesh(session) >= 0 && orvel_veldra_get_mesh(session, &mesh) == 0)
           orvel_mesh_write_mesh(mesh, "part.mesh");
       orvel_veldra_session_delete(session);

   Without any option the elements are triangles of one size, a hundredth of the diagonal of the model.

   Functions answer a status: 0 success; 1 (compute and update only) when the mesh lacks something of the model; -1 a
   bad argument, a missing object or a wrong state; -5 exhausted memory; any other value comes from a callback of the
   caller's. What went wrong with a model is told by messages. Results come back through the last arguments. Everything
   counts from 1. A session is for one thread at a time; several sessions may work at once.

   What is given to a session (models, maps, functions with their user data) stays the caller's, and must live as long
   as the session; a map for an update may go once orvel_veldra_update_mesh has answered. What a session hands out is
   the session's: do not delete it. */
#ifndef ORVEL_VELDRA_H
#define ORVEL_VELDRA_H

#include "orvel_core.h"

#ifdef __cplusplus
extern "C" {
#endif
#ifdef __GNUC__
#pragma GCC visibility push(default)
#endif

typedef struct veldra_session orvel_veldra_session;

/* Runs on a worker thread as it starts or ends; the answer is ignored. */
typedef int (*orvel_veldra_thread_fn)(void *user_data);

/* ---- Version ---- */

int32_t orvel_veldra_get_version_major(void);
int32_t orvel_veldra_get_version_minor(void);
int32_t orvel_veldra_get_version_patch(void);

/* Constant texts: the name with the version, and three lines that identify the build. */
const char *orvel_veldra_get_version_string(void);
const char *orvel_veldra_get_version_ident_string(void);

/* ---- Sessions ---- */

/* A session with default options, or null. It belongs to the context, which deletes it unless that was done before; it
   takes over the callbacks and the banner mode that the context has at this moment. */
orvel_veldra_session *orvel_veldra_session_new(orvel_context *context);

/* Deletes a session with its results: a mesh that was handed out goes too. The inputs stay the caller's. A callback
   cannot delete the session that is meshing, nor have it compute or update: a message says so. */
void orvel_veldra_session_delete(orvel_veldra_session *session);

/* Whether the session sends a closing text when it is deleted: 0 no, 1 or more yes. Whether it sends one at its start
   is up to orvel_context_set_banner. */
int orvel_veldra_session_set_banner(orvel_veldra_session *session, int32_t mode);

/* ---- Options ---- */

/* Sets an option by its name, as text: "max_size", "0.5". Lengths may be relative to the diagonal of the model, written
   with an r at the end: "0.01r". Nothing else may stand beside a number, and its decimals follow a point. -1 for an
   unknown name, and for a value that is not one of the option's, which then stays as it was (with element_generation,
   cad_kernel, volume_gradation_algorithm and volume_proximity_algorithm a message alone tells that). Options count from
   the next compute call on. The README lists all of them. */
int orvel_veldra_set_param(orvel_veldra_session *session, const char *key, const char *value);

/* Writes the value of an option as text, at most 256 bytes with the closing zero, into a buffer of
   orvel_veldra_calloc_generic_buffer. Numbers come as "1.500000", or with as many digits as they need, switches as "0"
   or "1", relative lengths as "1.000000e-02r". -1 for a name that cannot be read back: a second name, and some of the
   rarer options. */
int orvel_veldra_get_param(orvel_veldra_session *session, const char *key, char *buffer);

/* A zeroed buffer long enough for every text of orvel_veldra_get_param, and its release (null is accepted). */
void *orvel_veldra_calloc_generic_buffer(orvel_veldra_session *session);
void orvel_veldra_free_generic_buffer(void *buffer);

/* The CAD preprocessing inside a session. orvel_veldra_set_param and orvel_veldra_get_param reach its options too; this
   reads them where only the preprocessing is at hand. The buffer holds 256 bytes. */
typedef struct kordo_process orvel_kordo_process;
int orvel_kordo_get_param(orvel_kordo_process *process, const char *key, char *buffer);

/* ---- Callbacks ---- */

/* What the mesher has to say, and whether it shall stop; a call that was stopped answers -1, but for one that was
   stopped while it corrected intersections: it gives the whole mesh. Both may be called from worker threads, also by
   several at once. A null function brings the context's own callback back. Messages to know by their numbers:
     3009001  progress: real data, the percentage (with the option verbose from 1)
     3004210  something is wrong with the CAD: integer data, the ids that the text names
     3008001  a face could not be meshed: integer data, its id
     3008002  a face, a wire or a fixed element was given up before: integer data, its id
     3008011  its boundary is open: integer data, the ids of the face and of an edge; real data, where
     3008012  its boundary crosses itself: the same with the ids of two edges
     3008100  elements still cross each other: integer data, how many */
int orvel_veldra_set_message_callback(orvel_veldra_session *session, orvel_message_fn function, void *user_data);
int orvel_veldra_set_interrupt_callback(orvel_veldra_session *session, orvel_interrupt_fn function, void *user_data);

/* Called on every worker thread that asks your CAD, as it starts and as it ends; null for none. */
int orvel_veldra_set_start_thread_callback(orvel_veldra_session *session, orvel_veldra_thread_fn function,
                                           void *user_data);
int orvel_veldra_set_stop_thread_callback(orvel_veldra_session *session, orvel_veldra_thread_fn function,
                                          void *user_data);

/* ---- Inputs ---- */

/* The model to mesh: a CAD, a discrete CAD (which brings its CAD and imposes vertices on its curves) or a surface mesh.
   It is given once; -1 for a second one. Another model needs another session. Delete it after the session, whose
   location queries still read it. */
int orvel_veldra_set_cad(orvel_veldra_session *session, orvel_cad *cad);
int orvel_veldra_set_dcad(orvel_veldra_session *session, orvel_dcad *dcad);
int orvel_veldra_set_mesh(orvel_veldra_session *session, orvel_mesh *mesh);
int orvel_veldra_data_set_cad(orvel_veldra_session *session, orvel_cad *cad);    /* the same as orvel_veldra_set_cad */
int orvel_veldra_data_set_dcad(orvel_veldra_session *session, orvel_dcad *dcad); /* and as orvel_veldra_set_dcad */

/* Sizes wanted on the model: one map of each type (see orvel_sizemap_new); a later one takes the place of an earlier
   one, and counts from the next compute call on. They count only with options: geometric sizes with geometric_size_mode
   at "local", the others with physical_size_mode at "local", numbers of points (10) with either. With metric at
   "anisotropic", metrics (9, 18), sizes across an edge (11) and boundary layers (15) take the place of plain sizes (1,
   2, 3, 7); structured_boundary_layers makes rows of 15 in any metric. */
int orvel_veldra_set_sizemap(orvel_veldra_session *session, orvel_sizemap *map);
int orvel_veldra_data_set_sizemap(orvel_veldra_session *session, orvel_sizemap *map); /* the same */

/* The same by function, without a map: on faces at (id, uv), on edges at (id, t), at CAD points by id; null for none. A
   map of type 3, 2 or 1 comes before them. */
int orvel_veldra_set_sizemap_iso_cad_face(orvel_veldra_session *session, orvel_size_face_fn function, void *user_data);
int orvel_veldra_set_sizemap_iso_cad_edge(orvel_veldra_session *session, orvel_size_edge_fn function, void *user_data);
int orvel_veldra_set_sizemap_iso_cad_point(orvel_veldra_session *session, orvel_size_point_fn function,
                                           void *user_data);
int orvel_veldra_data_set_sizemap_iso_cad_face(orvel_veldra_session *session, orvel_size_face_fn function,
                                               void *user_data);
int orvel_veldra_data_set_sizemap_iso_cad_edge(orvel_veldra_session *session, orvel_size_edge_fn function,
                                               void *user_data);
int orvel_veldra_data_set_sizemap_iso_cad_point(orvel_veldra_session *session, orvel_size_point_fn function,
                                                void *user_data);

/* Which elements each face gets, with the option element_generation at "local": a map of type 2. Triangles without. */
int orvel_veldra_set_element_generation_map(orvel_veldra_session *session, orvel_element_generation_map *map);

/* ---- Meshing ---- */

/* Meshes the model, and returns when the mesh is there. 1 when it lacks something of the model, such as a face that
   could not be meshed or a declared periodicity: messages name it, and the rest is there. A call deletes the mesh of
   the one before, also when it fails. */
int orvel_veldra_compute_mesh(orvel_veldra_session *session);

/* New sizes for the mesh that is there. Switch the option updatable_meshing_mode on before the compute call. Then the
   first function takes the sizes and deletes the mesh, and the second one makes the new mesh, which changes only where
   the sizes did. The map is of type 7, or of type 4 for the vertices of the mesh that is there, such as the one that
   orvel_veldra_get_sizemap gives; with metric at "anisotropic" of type 9 or 8. Maps for one update act together, those
   from before count no more, and where none says anything the mesh keeps its sizes. Where one does, its sizes take the
   place also of those by curvature (geometric_size_mode). Updates answer as a compute call does; a map that is refused
   leaves the mesh as it is, an update that fails leaves none, and a compute call must come before the next one.
   `reserved` counts for nothing. */
int orvel_veldra_update_sizemap(orvel_veldra_session *session, orvel_sizemap *map);
int orvel_veldra_update_mesh(orvel_veldra_session *session, int32_t reserved);

/* ---- The mesh ---- */

/* Lends the mesh until the next compute call, update or end of the session; null and -1 when there is none. Whoever
   needs it longer takes a copy (orvel_mesh_new_in_memory_copy). orvel_veldra_regain_mesh notes that the caller is done
   with it, which nobody has to tell; -1 when it is not lent. */
int orvel_veldra_get_mesh(orvel_veldra_session *session, orvel_mesh **mesh);
int orvel_veldra_data_get_mesh(orvel_veldra_session *session, orvel_mesh **mesh); /* the same */
int orvel_veldra_regain_mesh(orvel_veldra_session *session);

/* The sizes that were wanted at the vertices of the mesh: one at a time, as a length (the smallest one of a metric) or
   as a metric (xx, xy, yy, xz, yz, zz), or all as a size map on the mesh, of type 4, or 8 when the elements are
   stretched. The map is there until the session ends, though its mesh may go before. 0 where no size is known. */
int orvel_veldra_get_vertex_size_iso(orvel_veldra_session *session, int32_t vertex, double *size);
int orvel_veldra_get_vertex_size_aniso(orvel_veldra_session *session, int32_t vertex, double metric[6]);
int orvel_veldra_get_sizemap(orvel_veldra_session *session, orvel_sizemap **map);

/* ---- Where the mesh lies on the CAD ----

   Vertices, edges and elements go by their numbers in the mesh, CAD entities by their uids: set them before
   (orvel_cad_face_set_uid and its kin), one for each face, edge and vertex, since edges on one curve have parameters of
   their own. A vertex may lie on several entities: ask for their count, then for each from 1; -1 beyond the count.
   `exact` is 1 when the vertex lies exactly at the place given, 0 when only near it, and 2 when it was moved away and
   the place is not known. Entities that the caller gave as meshes answer through the `discrete` queries alone, with the
   numbers of the points (edges and wires) or of the triangle (faces) around the vertex in the caller's mesh. */

int orvel_veldra_get_vertex_location_on_edge_count(orvel_veldra_session *session, int32_t vertex, uint32_t *count);
int orvel_veldra_get_vertex_location_on_edge(orvel_veldra_session *session, int32_t vertex, int32_t index,
                                             uint32_t *uid, double *t, uint32_t *exact);
int orvel_veldra_get_vertex_location_on_discrete_edge_count(orvel_veldra_session *session, int32_t vertex,
                                                            uint32_t *count);
int orvel_veldra_get_vertex_location_on_discrete_edge(orvel_veldra_session *session, int32_t vertex, int32_t index,
                                                      uint32_t *uid, uint32_t *first, uint32_t *second);
int orvel_veldra_get_vertex_location_on_wire_count(orvel_veldra_session *session, int32_t vertex, uint32_t *count);
int orvel_veldra_get_vertex_location_on_wire(orvel_veldra_session *session, int32_t vertex, int32_t index,
                                             uint32_t *uid, double *t, uint32_t *exact);
int orvel_veldra_get_vertex_location_on_discrete_wire_count(orvel_veldra_session *session, int32_t vertex,
                                                            uint32_t *count);
int orvel_veldra_get_vertex_location_on_discrete_wire(orvel_veldra_session *session, int32_t vertex, int32_t index,
                                                      uint32_t *uid, uint32_t *first, uint32_t *second);
int orvel_veldra_get_vertex_location_on_face_count(orvel_veldra_session *session, int32_t vertex, uint32_t *count);
int orvel_veldra_get_vertex_location_on_face(orvel_veldra_session *session, int32_t vertex, int32_t index,
                                             uint32_t *uid, double uv[2], uint32_t *exact);
int orvel_veldra_get_vertex_location_on_discrete_face_count(orvel_veldra_session *session, int32_t vertex,
                                                            uint32_t *count);
int orvel_veldra_get_vertex_location_on_discrete_face(orvel_veldra_session *session, int32_t vertex, int32_t index,
                                                      uint32_t *uid, uint32_t *first, uint32_t *second);
int orvel_veldra_get_vertex_location_on_vertex_count(orvel_veldra_session *session, int32_t vertex, uint32_t *count);
int orvel_veldra_get_vertex_location_on_vertex(orvel_veldra_session *session, int32_t vertex, int32_t index,
                                               uint32_t *uid, uint32_t *exact);

/* The face under an element and the uv of the element's corners on it, in their order; side by side also across the
   seam of a surface, when that has its period. `found` is 0, and nothing else is written, when the place is not known:
   the element was changed in the end, or has none. The extended forms add the face object and the tag of the group of
   faces that was meshed as one (0 for none). */
int orvel_veldra_get_triangle_location_on_face(orvel_veldra_session *session, int32_t triangle, uint32_t *found,
                                               uint32_t *uid, double uv0[2], double uv1[2], double uv2[2]);
int orvel_veldra_get_triangle_location_on_face_extended(orvel_veldra_session *session, int32_t triangle, uint32_t *uid,
                                                        orvel_cad_face **face, int32_t *patch_tag, uint32_t *found,
                                                        double uv0[2], double uv1[2], double uv2[2]);
int orvel_veldra_get_quadrilateral_location_on_face(orvel_veldra_session *session, int32_t quadrangle, uint32_t *found,
                                                    uint32_t *uid, double uv0[2], double uv1[2], double uv2[2],
                                                    double uv3[2]);
int orvel_veldra_get_quadrilateral_location_on_face_extended(orvel_veldra_session *session, int32_t quadrangle,
                                                             uint32_t *uid, orvel_cad_face **face, int32_t *patch_tag,
                                                             uint32_t *found, double uv0[2], double uv1[2],
                                                             double uv2[2], double uv3[2]);

/* The CAD edges under an edge of the mesh, one for each face at the curve, with the parameters of the two ends: the
   caller's edge, and the edge that was meshed in its place. `patch_tag` is the tag of the group of faces, meshed as
   one, whose border the edge lies on; 0 without. */
int orvel_veldra_get_edge_location_on_edge_count(orvel_veldra_session *session, int32_t edge, uint32_t *count);
int orvel_veldra_get_edge_location_on_edge_extended(orvel_veldra_session *session, int32_t edge, int32_t index,
                                                    uint32_t *uid, orvel_cad_edge **original, orvel_cad_edge **meshed,
                                                    uint32_t *patch_tag, uint32_t *found, double *t0, double *t1);

/* Elements and edges that still cross others: their numbers in the mesh; 0 for an edge that the mesh does not list.
   Quadrangles count on from the last triangle. */
int orvel_veldra_get_intersecting_face_count(orvel_veldra_session *session, uint32_t *count);
int orvel_veldra_get_intersecting_face(orvel_veldra_session *session, int32_t index, uint32_t *triangle);
int orvel_veldra_get_intersecting_edge_count(orvel_veldra_session *session, uint32_t *count);
int orvel_veldra_get_intersecting_edge(orvel_veldra_session *session, int32_t index, uint32_t *edge);

#ifdef __GNUC__
#pragma GCC visibility pop
#endif
#ifdef __cplusplus
}
#endif

#endif
