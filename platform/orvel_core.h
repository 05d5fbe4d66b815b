/* The core library: memory, contexts, messages, meshes, discrete CADs, size maps, element-generation maps, tags.

   Status: functions that answer an int give 0 for success, -1 for a bad argument, a missing object, an index out of
   range or a wrong state, -5 for exhausted memory. A call that fails changes nothing and writes no output.
   Constructors answer null instead. The delete functions accept null.

   Arguments: indices count from 1. Of several outputs the null ones are skipped; a single one must not be null.

   Ownership: meshes, size maps and element-generation maps belong to the context they are made on until they are
   deleted or detached. Everything else belongs to whoever made it. What is given to a function is copied, except user
   data; what is lent by pointer is valid until its object is changed or deleted.

   Threads: any number of threads may read one object while nobody changes it, and may make and delete objects on one
   context. Setters need the object for themselves.

   Callbacks: a function of the caller's must not throw: an exception ends the program. */
#ifndef ORVEL_CORE_H
#define ORVEL_CORE_H

#include "orvel_cad.h"
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif
#ifdef __GNUC__
#pragma GCC visibility push(default)
#endif

typedef struct orvel_message orvel_message;
typedef struct orvel_dcad orvel_dcad; /* vertices imposed on the edges and wires of a CAD */
typedef struct orvel_dcad_edge_discretization orvel_dcad_edge_discretization;
typedef struct orvel_dcad_wire_discretization orvel_dcad_wire_discretization;
typedef struct orvel_sizemap orvel_sizemap;
typedef struct orvel_element_generation_map orvel_element_generation_map;

typedef void (*orvel_any_fn)(void);          /* any function: cast to its real type before the call */
typedef void (*orvel_delete_fn)(void *data); /* frees user data or an attached object */

/* ---- Memory ---- */

/* As their C namesakes, except that a size of 0 gives a valid block: null always means exhausted memory. */
void *orvel_malloc(size_t size);
void *orvel_calloc(size_t count, size_t size);
void *orvel_realloc(void *block, size_t size);
void orvel_free(void *block);

/* Between these two, what any thread frees stays at hand for the next blocks instead of going back to the system. For
   work that makes and frees much memory: a mesher does so by itself. Pairs may overlap; the last one to end counts. */
void orvel_memory_begin_reuse(void);
void orvel_memory_end_reuse(void);

/* For tests: after `count` more allocations of the calling thread the next one fails, once; a negative count switches
   this off. Answers what was left of the count set before, -1 when that failure has happened or none was set. */
int64_t orvel_memory_fail_after(int64_t count);

/* Name and version of this library; a constant text. */
const char *orvel_core_get_version_string(void);

/* ---- Contexts ---- */

/* Receives a message, which is valid during the call only. May be called by several threads at once. The answer is
   ignored. */
typedef int (*orvel_message_fn)(orvel_message *message, void *user_data);
/* Sets *stop to non-zero to end the run. The answer counts only when 0 is returned. */
typedef int (*orvel_interrupt_fn)(int32_t *stop, void *user_data);

/* A context carries the callbacks of a run and owns objects. Its deletion destroys what is attached, then its
   sub-contexts, then its maps, then its meshes, the newest first. */
orvel_context *orvel_context_new(void);
void orvel_context_delete(orvel_context *context);

/* A context that goes with `context`, and answers its callbacks as long as it has none of its own. */
orvel_context *orvel_context_new_sub_context(orvel_context *context);

/* The callbacks of the sessions made on the context from then on; null for none. Without a message callback nobody
   learns why a model could not be meshed. */
int orvel_context_set_message_callback(orvel_context *context, orvel_message_fn function, void *user_data);
int orvel_context_get_message_callback(orvel_context *context, orvel_message_fn *function, void **user_data);
int orvel_context_set_interrupt_callback(orvel_context *context, orvel_interrupt_fn function, void *user_data);
int orvel_context_get_interrupt_callback(orvel_context *context, orvel_interrupt_fn *function, void **user_data);

/* 0: sessions print no banner. 1 at first. */
int orvel_context_set_banner(orvel_context *context, int32_t mode);
int orvel_context_get_banner(orvel_context *context, int32_t *mode);

/* Lets the context destroy an object, if it is deleted before the object is taken off again. */
int orvel_context_attach_object(orvel_context *context, void *object, orvel_delete_fn destructor);
/* Takes an attached object off without running its destructor: the caller destroys it. */
int orvel_context_delete_attached_object(orvel_context *context, void *object);
/* Takes an attached object, mesh or map off; it may outlive the context and belongs to the caller. */
int orvel_context_detach_object(orvel_context *context, void *object);

/* ---- Messages ---- */

/* A message for the context's callback. Whoever makes it deletes it; null texts become empty. */
orvel_message *orvel_message_new(orvel_context *context, int32_t number, const char *text, const char *category);
void orvel_message_delete(orvel_message *message);

/* Replace the numbers that come with the text; (NULL, 0) for none. */
int orvel_message_set_integer_data(orvel_message *message, const int32_t *values, int32_t count);
int orvel_message_set_real_data(orvel_message *message, const double *values, int32_t count);

/* What a message callback reads. Texts and arrays are lent. */
int orvel_message_get_number(orvel_message *message, int32_t *number);
int orvel_message_get_text(orvel_message *message, const char **text);
int orvel_message_get_category(orvel_message *message, const char **category);
int orvel_message_get_integer_data(orvel_message *message, const int32_t **values, int32_t *count);
int orvel_message_get_real_data(orvel_message *message, const double **values, int32_t *count);

/* ---- Meshes ---- */

/* An empty mesh of vertices, edges, triangles, quadrangles and tetrahedra, each kind numbered from 1. */
orvel_mesh *orvel_mesh_new_in_memory(orvel_context *context);
/* A full copy; it belongs to the context that `mesh` was made on. */
orvel_mesh *orvel_mesh_new_in_memory_copy(orvel_mesh *mesh);
void orvel_mesh_delete(orvel_mesh *mesh);

/* 3 at first, or 2: the number of coordinates that files have. In memory there are always three. */
int orvel_mesh_set_dimension(orvel_mesh *mesh, int32_t dimension);
int orvel_mesh_get_dimension(orvel_mesh *mesh, int32_t *dimension);

/* A zero-filled block long enough for every list that a getter of this mesh writes into a caller's array. */
void *orvel_mesh_calloc_generic_buffer(orvel_mesh *mesh);
void orvel_mesh_free_generic_buffer(void *buffer);

/* Counts are set before the entities, and may change later: entities that remain keep their values, new ones are zero.
   Only the entity just beyond the count may be given without that: it is appended. */
int orvel_mesh_set_vertex_count(orvel_mesh *mesh, int32_t count);
int orvel_mesh_set_edge_count(orvel_mesh *mesh, int32_t count);
int orvel_mesh_set_triangle_count(orvel_mesh *mesh, int32_t count);
int orvel_mesh_set_quadrangle_count(orvel_mesh *mesh, int32_t count);
int orvel_mesh_set_tetrahedron_count(orvel_mesh *mesh, int32_t count);
int orvel_mesh_get_vertex_count(orvel_mesh *mesh, int32_t *count);
int orvel_mesh_get_edge_count(orvel_mesh *mesh, int32_t *count);
int orvel_mesh_get_triangle_count(orvel_mesh *mesh, int32_t *count);
int orvel_mesh_get_quadrangle_count(orvel_mesh *mesh, int32_t *count);
int orvel_mesh_get_tetrahedron_count(orvel_mesh *mesh, int32_t *count);

/* Coordinates, and the corners of elements. Vertex numbers are stored as given, without a check. */
int orvel_mesh_set_vertex_coordinates(orvel_mesh *mesh, int32_t vertex, const double xyz[3]);
int orvel_mesh_get_vertex_coordinates(orvel_mesh *mesh, int32_t vertex, double xyz[3]);
int orvel_mesh_set_edge_vertices(orvel_mesh *mesh, int32_t edge, const int32_t vertices[2]);
int orvel_mesh_get_edge_vertices(orvel_mesh *mesh, int32_t edge, int32_t vertices[2]);
int orvel_mesh_set_triangle_vertices(orvel_mesh *mesh, int32_t triangle, const int32_t vertices[3]);
int orvel_mesh_get_triangle_vertices(orvel_mesh *mesh, int32_t triangle, int32_t vertices[3]);
int orvel_mesh_set_quadrangle_vertices(orvel_mesh *mesh, int32_t quadrangle, const int32_t vertices[4]);
int orvel_mesh_get_quadrangle_vertices(orvel_mesh *mesh, int32_t quadrangle, int32_t vertices[4]);
int orvel_mesh_set_tetrahedron_vertices(orvel_mesh *mesh, int32_t tetrahedron, const int32_t vertices[4]);
int orvel_mesh_get_tetrahedron_vertices(orvel_mesh *mesh, int32_t tetrahedron, int32_t vertices[4]);

/* Second-order nodes, by element type:
     1000 edge        linear: no node           1001 the mid node
     2000 triangle    linear                    2003 mid nodes of its sides (a, b), (b, c), (c, a)
     3000 quadrangle  linear                    3005 mid nodes of (a, b), (b, c), (c, d), (d, a), then the centre
   A linear element answers its type and leaves the array alone; an array of 5 is always long enough. */
int orvel_mesh_set_edge_extra_vertices(orvel_mesh *mesh, int32_t edge, int32_t type, const int32_t *vertices);
int orvel_mesh_get_edge_extra_vertices(orvel_mesh *mesh, int32_t edge, int32_t *type, int32_t *vertices);
int orvel_mesh_set_triangle_extra_vertices(orvel_mesh *mesh, int32_t triangle, int32_t type, const int32_t *vertices);
int orvel_mesh_get_triangle_extra_vertices(orvel_mesh *mesh, int32_t triangle, int32_t *type, int32_t *vertices);
int orvel_mesh_set_quadrangle_extra_vertices(orvel_mesh *mesh, int32_t quadrangle, int32_t type,
                                             const int32_t *vertices);
int orvel_mesh_get_quadrangle_extra_vertices(orvel_mesh *mesh, int32_t quadrangle, int32_t *type, int32_t *vertices);

/* Tags tell what an entity lies on; 0, also when never set, for none. */
int orvel_mesh_set_vertex_tag(orvel_mesh *mesh, int32_t vertex, int32_t tag);
int orvel_mesh_get_vertex_tag(orvel_mesh *mesh, int32_t vertex, int32_t *tag);
int orvel_mesh_set_edge_tag(orvel_mesh *mesh, int32_t edge, int32_t tag);
int orvel_mesh_get_edge_tag(orvel_mesh *mesh, int32_t edge, int32_t *tag);
int orvel_mesh_set_triangle_tag(orvel_mesh *mesh, int32_t triangle, int32_t tag);
int orvel_mesh_get_triangle_tag(orvel_mesh *mesh, int32_t triangle, int32_t *tag);
int orvel_mesh_set_quadrangle_tag(orvel_mesh *mesh, int32_t quadrangle, int32_t tag);
int orvel_mesh_get_quadrangle_tag(orvel_mesh *mesh, int32_t quadrangle, int32_t *tag);

/* 1: the entity of an input must be kept unchanged; that of a result was. */
int orvel_mesh_set_vertex_required_property(orvel_mesh *mesh, int32_t vertex, int32_t required);
int orvel_mesh_get_vertex_required_property(orvel_mesh *mesh, int32_t vertex, int32_t *required);
int orvel_mesh_set_edge_required_property(orvel_mesh *mesh, int32_t edge, int32_t required);
int orvel_mesh_get_edge_required_property(orvel_mesh *mesh, int32_t edge, int32_t *required);
int orvel_mesh_set_triangle_required_property(orvel_mesh *mesh, int32_t triangle, int32_t required);
int orvel_mesh_get_triangle_required_property(orvel_mesh *mesh, int32_t triangle, int32_t *required);
int orvel_mesh_set_quadrangle_required_property(orvel_mesh *mesh, int32_t quadrangle, int32_t required);
int orvel_mesh_get_quadrangle_required_property(orvel_mesh *mesh, int32_t quadrangle, int32_t *required);

/* Second names of the required property. */
int orvel_mesh_set_vertex_required_status(orvel_mesh *mesh, int32_t vertex, int32_t required);
int orvel_mesh_get_vertex_required_status(orvel_mesh *mesh, int32_t vertex, int32_t *required);
int orvel_mesh_set_edge_required_status(orvel_mesh *mesh, int32_t edge, int32_t required);
int orvel_mesh_get_edge_required_status(orvel_mesh *mesh, int32_t edge, int32_t *required);
int orvel_mesh_set_triangle_required_status(orvel_mesh *mesh, int32_t triangle, int32_t required);
int orvel_mesh_get_triangle_required_status(orvel_mesh *mesh, int32_t triangle, int32_t *required);
int orvel_mesh_set_quadrangle_required_status(orvel_mesh *mesh, int32_t quadrangle, int32_t required);
int orvel_mesh_get_quadrangle_required_status(orvel_mesh *mesh, int32_t quadrangle, int32_t *required);

/* 1: the vertex is a corner of the geometry, the edge a ridge. */
int orvel_mesh_set_vertex_corner_property(orvel_mesh *mesh, int32_t vertex, int32_t corner);
int orvel_mesh_get_vertex_corner_property(orvel_mesh *mesh, int32_t vertex, int32_t *corner);
int orvel_mesh_set_edge_ridge_property(orvel_mesh *mesh, int32_t edge, int32_t ridge);
int orvel_mesh_get_edge_ridge_property(orvel_mesh *mesh, int32_t edge, int32_t *ridge);

/* Entities of one kind with the same id above 0 are images of each other in a periodic mesh. Triangles and quadrangles
   share their ids. */
int orvel_mesh_set_vertex_periodic_id(orvel_mesh *mesh, int32_t vertex, int32_t id);
int orvel_mesh_get_vertex_periodic_id(orvel_mesh *mesh, int32_t vertex, int32_t *id);
int orvel_mesh_set_edge_periodic_id(orvel_mesh *mesh, int32_t edge, int32_t id);
int orvel_mesh_get_edge_periodic_id(orvel_mesh *mesh, int32_t edge, int32_t *id);
int orvel_mesh_set_triangle_periodic_id(orvel_mesh *mesh, int32_t triangle, int32_t id);
int orvel_mesh_get_triangle_periodic_id(orvel_mesh *mesh, int32_t triangle, int32_t *id);
int orvel_mesh_set_quadrangle_periodic_id(orvel_mesh *mesh, int32_t quadrangle, int32_t id);
int orvel_mesh_get_quadrangle_periodic_id(orvel_mesh *mesh, int32_t quadrangle, int32_t *id);

/* Tells which tags stand behind a composite tag of the mesh. The mesh takes it over; the getter lends it, or null. */
int orvel_mesh_set_tag_system(orvel_mesh *mesh, orvel_tag_system *tag_system);
int orvel_mesh_get_tag_system(orvel_mesh *mesh, orvel_tag_system **tag_system);

/* Each description says that the volume numbered `subdomain` lies on one side of an element, given by its type (as
   above) and number: +1 where its normal points to, -1 behind it. A mesh of a CAD has one for each side of a whole face
   of the CAD, on any of its elements: it goes for all the others, too. Set the count first. */
int orvel_mesh_set_subdomain_count(orvel_mesh *mesh, int32_t count);
int orvel_mesh_get_subdomain_count(orvel_mesh *mesh, int32_t *count);
int orvel_mesh_set_subdomain_description(orvel_mesh *mesh, int32_t index, int32_t subdomain, int32_t element_type,
                                         int32_t element, int32_t side);
int orvel_mesh_get_subdomain_description(orvel_mesh *mesh, int32_t index, int32_t *subdomain, int32_t *element_type,
                                         int32_t *element, int32_t *side);

/* Declares on an input mesh that `function` maps the elements tagged `tags1` onto those tagged `tags2`; with a null
   function the mesher looks for a translation. Function and user data must live as long as the meshing session. */
int orvel_mesh_add_face_multiple_periodicity_with_transformation_function(orvel_mesh *mesh, const int32_t *tags1,
                                                                          int32_t count1, const int32_t *tags2,
                                                                          int32_t count2,
                                                                          orvel_cad_transformation_fn function,
                                                                          void *user_data);
int orvel_mesh_get_face_multiple_periodicity_count(orvel_mesh *mesh, int32_t *count);
/* Writes the tags into the caller's arrays, each a generic buffer of this mesh. */
int orvel_mesh_get_face_multiple_periodicity(orvel_mesh *mesh, int32_t index, int32_t *tags1, int32_t *count1,
                                             int32_t *tags2, int32_t *count2, orvel_cad_transformation_fn *function,
                                             void **user_data);

/* A polyline that the final mesh must have, point for point, on the edges tagged `reference`: for every point an id,
   which becomes its tag, and its coordinates. Without positions the ids are vertices of this mesh. */
int orvel_mesh_add_required_discretization_on_reference_line(orvel_mesh *mesh, int32_t reference, int32_t count,
                                                             const int32_t *ids, const double *positions);
int orvel_mesh_get_required_discretization_on_reference_line_count(orvel_mesh *mesh, int32_t *count);
/* Lends the arrays. */
int orvel_mesh_get_required_discretization_on_reference_line(orvel_mesh *mesh, int32_t index, int32_t *reference,
                                                             int32_t *count, const int32_t **ids,
                                                             const double **positions);

/* Writes vertices, elements, tags, corners, ridges and required entities to an ASCII file (MeshVersionFormatted 2) of
   exactly this name, over an existing one. */
int orvel_mesh_write_mesh(orvel_mesh *mesh, const char *file_name);
/* Replaces everything in the mesh by the content of such a file; -1 for a missing or broken one. */
int orvel_mesh_read_mesh(orvel_mesh *mesh, const char *file_name);

/* ---- Discrete CADs ---- */

/* Imposes vertices on edges and wires of a CAD. The two may be deleted in any order. */
orvel_dcad *orvel_dcad_new(orvel_cad *cad);
void orvel_dcad_delete(orvel_dcad *dcad);
int orvel_dcad_get_cad(orvel_dcad *dcad, orvel_cad **cad);

/* The discretisation of exactly this edge or wire, for writing: an empty one is made when there is none. It belongs to
   the discrete CAD. */
int orvel_dcad_get_edge_discretization(orvel_dcad *dcad, orvel_cad_edge *edge,
                                       orvel_dcad_edge_discretization **discretization);
int orvel_dcad_get_wire_discretization(orvel_dcad *dcad, orvel_cad_wire *wire,
                                       orvel_dcad_wire_discretization **discretization);
/* What is imposed on the edge or wire, or else on the one that it was cloned or copied from; null for nothing. */
int orvel_dcad_query_edge_discretization(orvel_dcad *dcad, orvel_cad_edge *edge,
                                         orvel_dcad_edge_discretization **discretization);
int orvel_dcad_query_wire_discretization(orvel_dcad *dcad, orvel_cad_wire *wire,
                                         orvel_dcad_wire_discretization **discretization);

/* The count is set before the vertices; vertices that remain keep their values, new ones are zero. */
int orvel_dcad_edge_discretization_set_vertex_count(orvel_dcad_edge_discretization *discretization, int32_t count);
int orvel_dcad_edge_discretization_get_vertex_count(orvel_dcad_edge_discretization *discretization, int32_t *count);
int orvel_dcad_wire_discretization_set_vertex_count(orvel_dcad_wire_discretization *discretization, int32_t count);
int orvel_dcad_wire_discretization_get_vertex_count(orvel_dcad_wire_discretization *discretization, int32_t *count);

/* Vertices come in increasing parameter `t`. Coordinates given as null are computed from the edge or wire at `t`; the
   status of that evaluation is returned. */
int orvel_dcad_edge_discretization_set_vertex_coordinates(orvel_dcad_edge_discretization *discretization,
                                                          int32_t vertex, double t, const double uv[2],
                                                          const double xyz[3]);
int orvel_dcad_edge_discretization_get_vertex_coordinates(orvel_dcad_edge_discretization *discretization,
                                                          int32_t vertex, double *t, double uv[2], double xyz[3]);
int orvel_dcad_wire_discretization_set_vertex_coordinates(orvel_dcad_wire_discretization *discretization,
                                                          int32_t vertex, double t, const double xyz[3]);
int orvel_dcad_wire_discretization_get_vertex_coordinates(orvel_dcad_wire_discretization *discretization,
                                                          int32_t vertex, double *t, double xyz[3]);

/* The tag that the mesh vertex made at this place receives. */
int orvel_dcad_edge_discretization_set_vertex_tag(orvel_dcad_edge_discretization *discretization, int32_t vertex,
                                                  int32_t tag);
int orvel_dcad_edge_discretization_get_vertex_tag(orvel_dcad_edge_discretization *discretization, int32_t vertex,
                                                  int32_t *tag);
int orvel_dcad_wire_discretization_set_vertex_tag(orvel_dcad_wire_discretization *discretization, int32_t vertex,
                                                  int32_t tag);
int orvel_dcad_wire_discretization_get_vertex_tag(orvel_dcad_wire_discretization *discretization, int32_t vertex,
                                                  int32_t *tag);

/* Adds a property:
     1  required: the edge gets these vertices and no others
     2  the first vertex is not the first extremity, which is an extra vertex before it
     4  the last vertex is not the last extremity, which is an extra vertex after it
   Without 2 and 4 the first and last vertices stand on the extremities; a closed edge gives its closing point twice.
   With them the mesh has a vertex more than the edge was given, and message 3008003 names the edge. */
int orvel_dcad_edge_discretization_set_property(orvel_dcad_edge_discretization *discretization, int32_t property);
int orvel_dcad_edge_discretization_query_property(orvel_dcad_edge_discretization *discretization, int32_t property,
                                                  int32_t *present);
int orvel_dcad_wire_discretization_set_property(orvel_dcad_wire_discretization *discretization, int32_t property);
int orvel_dcad_wire_discretization_query_property(orvel_dcad_wire_discretization *discretization, int32_t property,
                                                  int32_t *present);

/* ---- Size maps ---- */

/* The functions that give sizes. All return 0 when they have answered. Angles are in degrees. A size or count of 0 or
   less means that nothing is wanted here; tangential_size is the one along the edge. A metric has six values, xx, xy,
   yy, xz, yz, zz, with eigenvalues 1 / h^2; six zeros mean no size. */
typedef int (*orvel_size_point_fn)(int32_t id, double *size, void *user_data);
typedef int (*orvel_size_edge_fn)(int32_t id, double t, double *size, void *user_data);
typedef int (*orvel_size_face_fn)(int32_t id, const double *uv, double *size, void *user_data);
typedef int (*orvel_size_space_fn)(const double *xyz, double *size, void *user_data);
typedef int (*orvel_size_geometric_fn)(int32_t id, double *angle, double *chordal_error, double *min_size,
                                       double *max_size, void *user_data);
typedef int (*orvel_size_pair_fn)(int32_t id, double *first, double *second, void *user_data);
typedef int (*orvel_size_count_fn)(int32_t id, int32_t *count, void *user_data);
typedef int (*orvel_size_layer_fn)(int32_t id, int32_t *layer_count, double *tangential_size, double *first_height,
                                   double *growth_ratio, void *user_data);

/* A size map on a CAD or a mesh. The mesher calls the function, from several threads at once when the support is a mesh
   or a CAD declared thread-safe. Types, the support each needs, and the form of the function (in type 10 a closed edge
   counts its closing point once):
      1  CAD          size at a CAD point                                     orvel_size_point_fn
      2  CAD          size on an edge or wire at t                            orvel_size_edge_fn
      3  CAD          size on a face at uv                                    orvel_size_face_fn
      4  mesh         size at a mesh vertex                                   orvel_size_point_fn
      5  CAD          geometric sizes of a face                               orvel_size_geometric_fn
      6  CAD          geometric sizes of an edge or wire                      orvel_size_geometric_fn
      7  CAD or mesh  size at a point in space                                orvel_size_space_fn
      8  mesh         metric at a mesh vertex                                 orvel_size_point_fn
      9  CAD or mesh  metric at a point in space                              orvel_size_space_fn
     10  CAD          number of points on an edge or wire, ends included      orvel_size_count_fn
     11  CAD          sizes along and across an edge or wire                  orvel_size_pair_fn
     12  CAD          geometric size of a CAD point: second; first unused     orvel_size_pair_fn
     13  CAD or mesh  size for a face tag                                     orvel_size_point_fn
     14  CAD or mesh  geometric sizes for a face tag                          orvel_size_geometric_fn
     15  CAD          boundary layers along an edge                           orvel_size_layer_fn
     16  CAD or mesh  size for an edge tag                                    orvel_size_point_fn
     17  CAD or mesh  geometric sizes for an edge tag                         orvel_size_geometric_fn
     18  CAD          metric on a face at uv                                  orvel_size_face_fn */
orvel_sizemap *orvel_sizemap_new(void *support, int32_t type, orvel_any_fn function, void *user_data);
void orvel_sizemap_delete(orvel_sizemap *map);

int orvel_sizemap_get_type(orvel_sizemap *map, int32_t *type);
int orvel_sizemap_get_function(orvel_sizemap *map, orvel_any_fn *function);
int orvel_sizemap_get_user_data(orvel_sizemap *map, void **user_data);
/* Runs once on the user data when the map goes; null, as at first, leaves the data alone. */
int orvel_sizemap_set_delete_function(orvel_sizemap *map, orvel_delete_fn function);

/* A map of type 4 or 8 that stores a size or a metric for every vertex that the mesh has now, zero at first. */
orvel_sizemap *orvel_sizemap_new_in_memory(orvel_mesh *mesh, int32_t type);
int orvel_sizemap_iso_mesh_vertex_set_size(orvel_sizemap *map, int32_t vertex, const double *size);
int orvel_sizemap_aniso_mesh_vertex_set_metric(orvel_sizemap *map, int32_t vertex, const double metric[6]);

/* The value at a mesh vertex of any map of type 4 (type 8), stored or answered by its function, whose status is
   returned. */
int orvel_sizemap_iso_mesh_vertex_get_size(orvel_sizemap *map, int32_t vertex, double *size);
int orvel_sizemap_aniso_mesh_vertex_get_metric(orvel_sizemap *map, int32_t vertex, double metric[6]);

/* Writes the values of a map of type 4 or 8 to an ASCII file that stands beside the file of its mesh. */
int orvel_sizemap_write_sol(orvel_sizemap *map, const char *file_name);

/* The sizes that a surface needs where its boundaries come close to each other along it: a map of the mesh's vertices,
   of type 4, or 8 when `anisotropic` is not 0. A vertex gets `layer_factor` times the distance to the boundary that it
   faces, in a metric across the gap only and `max_size` along it; 0 when it faces none. Boundaries are the sides of one
   triangle or of more than two, those between triangles with different tags, and those that are edges of the mesh.
   Distances below `tolerance`, relative to the mesh, don't count. Two sides face each other when the cosine of the
   angle between them is at least -`cosine`, and so is that between a look across and its way. Null on failure. */
orvel_sizemap *orvel_proximity2D_compute_core(orvel_mesh *mesh, double layer_factor, double max_size,
                                              int32_t anisotropic, double tolerance, double cosine);

/* ---- Element-generation maps ---- */

/* Sets *elements for a CAD face: 0 triangles, 1 quadrangles where they fit, 2 quadrangles only. */
typedef int (*orvel_element_generation_fn)(int32_t face_id, int32_t *elements, void *user_data);

/* Tells which elements the faces of a CAD get. The mesher takes type 2, one answer a face. */
orvel_element_generation_map *orvel_element_generation_map_new(orvel_cad *cad, int32_t type,
                                                               orvel_element_generation_fn function, void *user_data);
void orvel_element_generation_map_delete(orvel_element_generation_map *map);

int orvel_element_generation_map_get_type(orvel_element_generation_map *map, int32_t *type);
int orvel_element_generation_map_get_function(orvel_element_generation_map *map, orvel_element_generation_fn *function);
int orvel_element_generation_map_get_user_data(orvel_element_generation_map *map, void **user_data);
/* Runs once on the user data when the map goes; null, as at first, leaves the data alone. */
int orvel_element_generation_map_set_delete_function(orvel_element_generation_map *map, orvel_delete_fn function);

/* ---- Tag systems ---- */

/* Numbers sets of tags: entities with different tags that become one carry the number of the set, a composite tag.
   `capacity` is a guess at the number of tags, or 0. Whoever makes a tag system deletes it or gives it to a CAD or
   mesh. */
orvel_tag_system *orvel_tag_system_new(int32_t capacity);
/* Gives the same numbers for everything that its source knows. */
orvel_tag_system *orvel_tag_system_clone(orvel_tag_system *tag_system);
void orvel_tag_system_delete(orvel_tag_system *tag_system);

/* Declares a tag of the caller's, so that no composite tag takes its number. Declare all tags in use first. */
int orvel_tag_system_add_base_tag(orvel_tag_system *tag_system, int32_t tag);
/* One tag for a list of tags, whatever their order and repetitions; composite tags stand for their base tags. 0 for an
   empty list, the tag itself for a list of one. */
int orvel_tag_system_get_composite_tag(orvel_tag_system *tag_system, const int32_t *tags, int32_t count, int32_t *tag);

/* The base tags behind a tag in increasing order: itself for a base tag, none for 0 or an unknown tag. */
int orvel_tag_system_get_base_tag_count(orvel_tag_system *tag_system, int32_t tag, int32_t *count);
int orvel_tag_system_get_base_tag(orvel_tag_system *tag_system, int32_t tag, int32_t index, int32_t *base_tag);

#ifdef __GNUC__
#pragma GCC visibility pop
#endif
#ifdef __cplusplus
}
#endif

#endif
