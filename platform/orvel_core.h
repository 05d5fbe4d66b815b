/* The core library: memory, contexts, messages, meshes, discrete CADs, size maps, element-generation maps, tags.
   Conventions: status 0 success, -1 bad argument or wrong state, -5 exhausted memory; indices count from 1. */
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

/* ---- Conventions ---- */

typedef struct orvel_context orvel_context;
typedef struct orvel_message orvel_message;
typedef struct orvel_mesh orvel_mesh;
typedef struct orvel_dcad orvel_dcad;
typedef struct orvel_dcad_edge_discretization orvel_dcad_edge_discretization;
typedef struct orvel_dcad_wire_discretization orvel_dcad_wire_discretization;
typedef struct orvel_sizemap orvel_sizemap;
typedef struct orvel_element_generation_map orvel_element_generation_map;
typedef struct orvel_tag_system orvel_tag_system;

typedef void (*orvel_any_fn)(void);          /* any function: cast to its real type before the call */
typedef void (*orvel_delete_fn)(void *data); /* frees user data or an attached object */

/* ---- Memory (`orvel_stubs`) ---- */

void *orvel_malloc(size_t size);
void *orvel_calloc(size_t count, size_t size);
void *orvel_realloc(void *block, size_t size);
void orvel_free(void *block);

int64_t orvel_memory_fail_after(int64_t count); /* (for callers) */

/* ---- Library version ---- */

const char *orvel_core_get_version_string(void);

/* ---- Contexts ---- */

typedef int (*orvel_message_fn)(orvel_message *message, void *user_data);
typedef int (*orvel_interrupt_fn)(int32_t *stop, void *user_data);

orvel_context *orvel_context_new(void);
void orvel_context_delete(orvel_context *context);

orvel_context *orvel_context_new_sub_context(orvel_context *context);

int orvel_context_set_message_callback(orvel_context *context, orvel_message_fn function, void *user_data);
int orvel_context_get_message_callback(orvel_context *context, orvel_message_fn *function, void **user_data);
int orvel_context_set_interrupt_callback(orvel_context *context, orvel_interrupt_fn function, void *user_data);
int orvel_context_get_interrupt_callback(orvel_context *context, orvel_interrupt_fn *function, void **user_data);

int orvel_context_set_banner(orvel_context *context, int32_t mode);
int orvel_context_get_banner(orvel_context *context, int32_t *mode);

int orvel_context_attach_object(orvel_context *context, void *object, orvel_delete_fn destructor);
int orvel_context_delete_attached_object(orvel_context *context, void *object);
int orvel_context_detach_object(orvel_context *context, void *object);

/* ---- Messages ---- */

orvel_message *orvel_message_new(orvel_context *context, int32_t number, const char *text, const char *category);
void orvel_message_delete(orvel_message *message);

int orvel_message_set_integer_data(orvel_message *message, const int32_t *values, int32_t count);
int orvel_message_set_real_data(orvel_message *message, const double *values, int32_t count);

int orvel_message_get_number(orvel_message *message, int32_t *number); /* (for callers) */
int orvel_message_get_text(orvel_message *message, const char **text); /* (for callers) */
int orvel_message_get_category(orvel_message *message, const char **category); /* (for callers) */
int orvel_message_get_integer_data(orvel_message *message, const int32_t **values, int32_t *count); /* (for callers) */
int orvel_message_get_real_data(orvel_message *message, const double **values, int32_t *count); /* (for callers) */

/* ---- Life ---- */

orvel_mesh *orvel_mesh_new_in_memory(orvel_context *context);
orvel_mesh *orvel_mesh_new_in_memory_copy(orvel_mesh *mesh);
void orvel_mesh_delete(orvel_mesh *mesh);

int orvel_mesh_set_dimension(orvel_mesh *mesh, int32_t dimension);
int orvel_mesh_get_dimension(orvel_mesh *mesh, int32_t *dimension);

void *orvel_mesh_calloc_generic_buffer(orvel_mesh *mesh);
void orvel_mesh_free_generic_buffer(void *buffer); /* (for callers) */

/* ---- Counts ---- */

int orvel_mesh_set_vertex_count(orvel_mesh *mesh, int32_t count);
int orvel_mesh_set_edge_count(orvel_mesh *mesh, int32_t count);
int orvel_mesh_set_triangle_count(orvel_mesh *mesh, int32_t count);
int orvel_mesh_set_quadrangle_count(orvel_mesh *mesh, int32_t count);
int orvel_mesh_set_tetrahedron_count(orvel_mesh *mesh, int32_t count); /* (for callers) */
int orvel_mesh_get_vertex_count(orvel_mesh *mesh, int32_t *count);
int orvel_mesh_get_edge_count(orvel_mesh *mesh, int32_t *count);
int orvel_mesh_get_triangle_count(orvel_mesh *mesh, int32_t *count);
int orvel_mesh_get_quadrangle_count(orvel_mesh *mesh, int32_t *count);
int orvel_mesh_get_tetrahedron_count(orvel_mesh *mesh, int32_t *count);

/* ---- Coordinates and vertices ---- */

int orvel_mesh_set_vertex_coordinates(orvel_mesh *mesh, int32_t vertex, const double xyz[3]);
int orvel_mesh_get_vertex_coordinates(orvel_mesh *mesh, int32_t vertex, double xyz[3]);
int orvel_mesh_set_edge_vertices(orvel_mesh *mesh, int32_t edge, const int32_t vertices[2]);
int orvel_mesh_get_edge_vertices(orvel_mesh *mesh, int32_t edge, int32_t vertices[2]);
int orvel_mesh_set_triangle_vertices(orvel_mesh *mesh, int32_t triangle, const int32_t vertices[3]);
int orvel_mesh_get_triangle_vertices(orvel_mesh *mesh, int32_t triangle, int32_t vertices[3]);
int orvel_mesh_set_quadrangle_vertices(orvel_mesh *mesh, int32_t quadrangle, const int32_t vertices[4]);
int orvel_mesh_get_quadrangle_vertices(orvel_mesh *mesh, int32_t quadrangle, int32_t vertices[4]);
int orvel_mesh_set_tetrahedron_vertices(orvel_mesh *mesh, int32_t tetrahedron, const int32_t vertices[4]); /* (for callers) */
int orvel_mesh_get_tetrahedron_vertices(orvel_mesh *mesh, int32_t tetrahedron, int32_t vertices[4]);

int orvel_mesh_set_edge_extra_vertices(orvel_mesh *mesh, int32_t edge, int32_t type, const int32_t *vertices);
int orvel_mesh_get_edge_extra_vertices(orvel_mesh *mesh, int32_t edge, int32_t *type, int32_t *vertices);
int orvel_mesh_set_triangle_extra_vertices(orvel_mesh *mesh, int32_t triangle, int32_t type, const int32_t *vertices);
int orvel_mesh_get_triangle_extra_vertices(orvel_mesh *mesh, int32_t triangle, int32_t *type, int32_t *vertices);
int orvel_mesh_set_quadrangle_extra_vertices(orvel_mesh *mesh, int32_t quadrangle, int32_t type, const int32_t *vertices);
int orvel_mesh_get_quadrangle_extra_vertices(orvel_mesh *mesh, int32_t quadrangle, int32_t *type, int32_t *vertices);

/* ---- Tags, properties, periodic ids ---- */

int orvel_mesh_set_vertex_tag(orvel_mesh *mesh, int32_t vertex, int32_t tag);
int orvel_mesh_get_vertex_tag(orvel_mesh *mesh, int32_t vertex, int32_t *tag);
int orvel_mesh_set_edge_tag(orvel_mesh *mesh, int32_t edge, int32_t tag);
int orvel_mesh_get_edge_tag(orvel_mesh *mesh, int32_t edge, int32_t *tag);
int orvel_mesh_set_triangle_tag(orvel_mesh *mesh, int32_t triangle, int32_t tag);
int orvel_mesh_get_triangle_tag(orvel_mesh *mesh, int32_t triangle, int32_t *tag);
int orvel_mesh_set_quadrangle_tag(orvel_mesh *mesh, int32_t quadrangle, int32_t tag);
int orvel_mesh_get_quadrangle_tag(orvel_mesh *mesh, int32_t quadrangle, int32_t *tag);

int orvel_mesh_set_vertex_required_property(orvel_mesh *mesh, int32_t vertex, int32_t required);
int orvel_mesh_get_vertex_required_property(orvel_mesh *mesh, int32_t vertex, int32_t *required);
int orvel_mesh_set_edge_required_property(orvel_mesh *mesh, int32_t edge, int32_t required);
int orvel_mesh_get_edge_required_property(orvel_mesh *mesh, int32_t edge, int32_t *required);
int orvel_mesh_set_triangle_required_property(orvel_mesh *mesh, int32_t triangle, int32_t required);
int orvel_mesh_get_triangle_required_property(orvel_mesh *mesh, int32_t triangle, int32_t *required);
int orvel_mesh_set_quadrangle_required_property(orvel_mesh *mesh, int32_t quadrangle, int32_t required);
int orvel_mesh_get_quadrangle_required_property(orvel_mesh *mesh, int32_t quadrangle, int32_t *required);

int orvel_mesh_set_vertex_required_status(orvel_mesh *mesh, int32_t vertex, int32_t required);
int orvel_mesh_get_vertex_required_status(orvel_mesh *mesh, int32_t vertex, int32_t *required);
int orvel_mesh_set_edge_required_status(orvel_mesh *mesh, int32_t edge, int32_t required);
int orvel_mesh_get_edge_required_status(orvel_mesh *mesh, int32_t edge, int32_t *required);
int orvel_mesh_set_triangle_required_status(orvel_mesh *mesh, int32_t triangle, int32_t required);
int orvel_mesh_get_triangle_required_status(orvel_mesh *mesh, int32_t triangle, int32_t *required);
int orvel_mesh_set_quadrangle_required_status(orvel_mesh *mesh, int32_t quadrangle, int32_t required);
int orvel_mesh_get_quadrangle_required_status(orvel_mesh *mesh, int32_t quadrangle, int32_t *required);

int orvel_mesh_set_vertex_corner_property(orvel_mesh *mesh, int32_t vertex, int32_t corner);
int orvel_mesh_get_vertex_corner_property(orvel_mesh *mesh, int32_t vertex, int32_t *corner);
int orvel_mesh_set_edge_ridge_property(orvel_mesh *mesh, int32_t edge, int32_t ridge);
int orvel_mesh_get_edge_ridge_property(orvel_mesh *mesh, int32_t edge, int32_t *ridge);

int orvel_mesh_set_vertex_periodic_id(orvel_mesh *mesh, int32_t vertex, int32_t id);
int orvel_mesh_get_vertex_periodic_id(orvel_mesh *mesh, int32_t vertex, int32_t *id); /* (for callers) */
int orvel_mesh_set_edge_periodic_id(orvel_mesh *mesh, int32_t edge, int32_t id);
int orvel_mesh_get_edge_periodic_id(orvel_mesh *mesh, int32_t edge, int32_t *id); /* (for callers) */
int orvel_mesh_set_triangle_periodic_id(orvel_mesh *mesh, int32_t triangle, int32_t id);
int orvel_mesh_get_triangle_periodic_id(orvel_mesh *mesh, int32_t triangle, int32_t *id); /* (for callers) */
int orvel_mesh_set_quadrangle_periodic_id(orvel_mesh *mesh, int32_t quadrangle, int32_t id);
int orvel_mesh_get_quadrangle_periodic_id(orvel_mesh *mesh, int32_t quadrangle, int32_t *id); /* (for callers) */

int orvel_mesh_set_tag_system(orvel_mesh *mesh, orvel_tag_system *tag_system);
int orvel_mesh_get_tag_system(orvel_mesh *mesh, orvel_tag_system **tag_system); /* (for callers) */

/* ---- Subdomains, periodicities and reference lines ---- */

int orvel_mesh_set_subdomain_count(orvel_mesh *mesh, int32_t count);
int orvel_mesh_get_subdomain_count(orvel_mesh *mesh, int32_t *count);
int orvel_mesh_set_subdomain_description(orvel_mesh *mesh, int32_t index, int32_t subdomain, int32_t element_type, int32_t element, int32_t side);
int orvel_mesh_get_subdomain_description(orvel_mesh *mesh, int32_t index, int32_t *subdomain, int32_t *element_type, int32_t *element, int32_t *side);

int orvel_mesh_get_face_multiple_periodicity_count(orvel_mesh *mesh, int32_t *count);
int orvel_mesh_get_face_multiple_periodicity(orvel_mesh *mesh, int32_t index, int32_t *tags1, int32_t *count1, int32_t *tags2, int32_t *count2, orvel_cad_transformation_fn *function, void **user_data);
int orvel_mesh_add_face_multiple_periodicity_with_transformation_function(orvel_mesh *mesh, const int32_t *tags1, int32_t count1, const int32_t *tags2, int32_t count2, orvel_cad_transformation_fn function, void *user_data); /* (for callers) */

int orvel_mesh_get_required_discretization_on_reference_line_count(orvel_mesh *mesh, int32_t *count);
int orvel_mesh_get_required_discretization_on_reference_line(orvel_mesh *mesh, int32_t index, int32_t *reference, int32_t *count, const int32_t **ids, const double **positions);
int orvel_mesh_add_required_discretization_on_reference_line(orvel_mesh *mesh, int32_t reference, int32_t count, const int32_t *ids, const double *positions); /* (for callers) */

/* ---- Files ---- */

int orvel_mesh_write_mesh(orvel_mesh *mesh, const char *file_name);
int orvel_mesh_read_mesh(orvel_mesh *mesh, const char *file_name); /* (for callers) */

/* ---- Discrete CAD ---- */

orvel_dcad *orvel_dcad_new(orvel_cad *cad);
void orvel_dcad_delete(orvel_dcad *dcad);
int orvel_dcad_get_cad(orvel_dcad *dcad, orvel_cad **cad);

int orvel_dcad_get_edge_discretization(orvel_dcad *dcad, orvel_cad_edge *edge, orvel_dcad_edge_discretization **discretization);
int orvel_dcad_get_wire_discretization(orvel_dcad *dcad, orvel_cad_wire *wire, orvel_dcad_wire_discretization **discretization);
int orvel_dcad_query_edge_discretization(orvel_dcad *dcad, orvel_cad_edge *edge, orvel_dcad_edge_discretization **discretization);
int orvel_dcad_query_wire_discretization(orvel_dcad *dcad, orvel_cad_wire *wire, orvel_dcad_wire_discretization **discretization);

int orvel_dcad_edge_discretization_set_vertex_count(orvel_dcad_edge_discretization *discretization, int32_t count);
int orvel_dcad_edge_discretization_get_vertex_count(orvel_dcad_edge_discretization *discretization, int32_t *count);
int orvel_dcad_wire_discretization_set_vertex_count(orvel_dcad_wire_discretization *discretization, int32_t count);
int orvel_dcad_wire_discretization_get_vertex_count(orvel_dcad_wire_discretization *discretization, int32_t *count);

int orvel_dcad_edge_discretization_set_vertex_coordinates(orvel_dcad_edge_discretization *discretization, int32_t vertex, double t, const double uv[2], const double xyz[3]);
int orvel_dcad_edge_discretization_get_vertex_coordinates(orvel_dcad_edge_discretization *discretization, int32_t vertex, double *t, double uv[2], double xyz[3]);
int orvel_dcad_wire_discretization_set_vertex_coordinates(orvel_dcad_wire_discretization *discretization, int32_t vertex, double t, const double xyz[3]);
int orvel_dcad_wire_discretization_get_vertex_coordinates(orvel_dcad_wire_discretization *discretization, int32_t vertex, double *t, double xyz[3]);

int orvel_dcad_edge_discretization_set_vertex_tag(orvel_dcad_edge_discretization *discretization, int32_t vertex, int32_t tag);
int orvel_dcad_edge_discretization_get_vertex_tag(orvel_dcad_edge_discretization *discretization, int32_t vertex, int32_t *tag);
int orvel_dcad_wire_discretization_set_vertex_tag(orvel_dcad_wire_discretization *discretization, int32_t vertex, int32_t tag);
int orvel_dcad_wire_discretization_get_vertex_tag(orvel_dcad_wire_discretization *discretization, int32_t vertex, int32_t *tag);

int orvel_dcad_edge_discretization_set_property(orvel_dcad_edge_discretization *discretization, int32_t property);
int orvel_dcad_edge_discretization_query_property(orvel_dcad_edge_discretization *discretization, int32_t property, int32_t *present);
int orvel_dcad_wire_discretization_set_property(orvel_dcad_wire_discretization *discretization, int32_t property);
int orvel_dcad_wire_discretization_query_property(orvel_dcad_wire_discretization *discretization, int32_t property, int32_t *present);

/* ---- Size maps ---- */

orvel_sizemap *orvel_sizemap_new(void *support, int32_t type, orvel_any_fn function, void *user_data);
void orvel_sizemap_delete(orvel_sizemap *map);

typedef int (*orvel_size_point_fn)(int32_t id, double *size, void *user_data);
typedef int (*orvel_size_edge_fn)(int32_t id, double t, double *size, void *user_data);
typedef int (*orvel_size_face_fn)(int32_t id, const double *uv, double *size, void *user_data);
typedef int (*orvel_size_space_fn)(const double *xyz, double *size, void *user_data);
typedef int (*orvel_size_geometric_fn)(int32_t id, double *angle, double *chordal_error, double *min_size, double *max_size, void *user_data);
typedef int (*orvel_size_pair_fn)(int32_t id, double *first, double *second, void *user_data);
typedef int (*orvel_size_count_fn)(int32_t id, int32_t *count, void *user_data);
typedef int (*orvel_size_layer_fn)(int32_t id, int32_t *layer_count, double *tangential_size, double *first_height, double *growth_ratio, void *user_data);

int orvel_sizemap_get_type(orvel_sizemap *map, int32_t *type);
int orvel_sizemap_get_function(orvel_sizemap *map, orvel_any_fn *function);
int orvel_sizemap_get_user_data(orvel_sizemap *map, void **user_data);
int orvel_sizemap_set_delete_function(orvel_sizemap *map, orvel_delete_fn function);

orvel_sizemap *orvel_sizemap_new_in_memory(orvel_mesh *mesh, int32_t type);
int orvel_sizemap_iso_mesh_vertex_set_size(orvel_sizemap *map, int32_t vertex, const double *size);
int orvel_sizemap_aniso_mesh_vertex_set_metric(orvel_sizemap *map, int32_t vertex, const double metric[6]);

int orvel_sizemap_iso_mesh_vertex_get_size(orvel_sizemap *map, int32_t vertex, double *size);
int orvel_sizemap_aniso_mesh_vertex_get_metric(orvel_sizemap *map, int32_t vertex, double metric[6]);

int orvel_sizemap_write_sol(orvel_sizemap *map, const char *file_name);

/* ---- Element-generation maps ---- */

typedef int (*orvel_element_generation_fn)(int32_t face_id, int32_t *elements, void *user_data);

orvel_element_generation_map *orvel_element_generation_map_new(orvel_cad *cad, int32_t type, orvel_element_generation_fn function, void *user_data);
void orvel_element_generation_map_delete(orvel_element_generation_map *map);
int orvel_element_generation_map_get_type(orvel_element_generation_map *map, int32_t *type);
int orvel_element_generation_map_get_function(orvel_element_generation_map *map, orvel_element_generation_fn *function);
int orvel_element_generation_map_get_user_data(orvel_element_generation_map *map, void **user_data);
int orvel_element_generation_map_set_delete_function(orvel_element_generation_map *map, orvel_delete_fn function);

/* ---- Tag systems ---- */

orvel_tag_system *orvel_tag_system_new(int32_t capacity);
orvel_tag_system *orvel_tag_system_clone(orvel_tag_system *tag_system);
void orvel_tag_system_delete(orvel_tag_system *tag_system);

int orvel_tag_system_add_base_tag(orvel_tag_system *tag_system, int32_t tag);

int orvel_tag_system_get_composite_tag(orvel_tag_system *tag_system, const int32_t *tags, int32_t count, int32_t *tag);

int orvel_tag_system_get_base_tag_count(orvel_tag_system *tag_system, int32_t tag, int32_t *count); /* (for callers) */
int orvel_tag_system_get_base_tag(orvel_tag_system *tag_system, int32_t tag, int32_t index, int32_t *base_tag); /* (for callers) */

#ifdef __GNUC__
#pragma GCC visibility pop
#endif
#ifdef __cplusplus
}
#endif

#endif
