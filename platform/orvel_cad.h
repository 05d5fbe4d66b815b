/* The CAD side of the core library: faces, their edges and points, free wires, vertices, and what corresponds to what.

   A face is a surface S(u, v) with a point and derivatives by callback; its edges are curves in its parameter plane.
   Edges of several faces that lie on one curve carry the same id, edge ends that are one point in space the same point
   id, and ends that are one corner of a face's parameter plane the same uv id: that is all the topology a CAD needs.

   Handles    The same entity always gives the same pointer. A null handle gives -1, or null from functions that return
              a handle; the delete functions accept null.
   Status     0 success; -1 bad argument, missing object or wrong state; -5 exhausted memory; anything else comes from a
              callback. Nothing is written on a failure (evaluations excepted). Functions that make an object return
              null instead.
   Arguments  Indices count from 1. Outputs that are not wanted may be null where there are several. uv points are
              double[2], points in space double[3], lists of them are packed. Input arrays are copied; arrays handed out
              are borrowed and stay valid while the entity lives.
   Defaults   Everything never set is 0 or absent, unless said otherwise.
   Life       A CAD owns all that is made on it or attached to it. Clones and copies are the caller's until attached.
              What an entity was made from, its source, stays valid as long as the entity, even after it was deleted.
              User data of callbacks stays the caller's, and must outlive the CAD and all that was made from it; only
              that of a surface can be given away (orvel_cad_face_set_delete_function).
   Threads    Any number of threads may read and evaluate the same objects while none changes them. Entities of one CAD
              are made, changed and deleted by one thread at a time, edges by one thread for each face; different CADs
              are independent. */
#ifndef ORVEL_CAD_H
#define ORVEL_CAD_H

#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif
#ifdef __GNUC__
#pragma GCC visibility push(default)
#endif

typedef struct orvel_cad                 orvel_cad;
typedef struct orvel_cad_face            orvel_cad_face;
typedef struct orvel_cad_edge            orvel_cad_edge;            /* one use of a curve by one face */
typedef struct orvel_cad_wire            orvel_cad_wire;            /* a free 3D curve, on no face */
typedef struct orvel_cad_point           orvel_cad_point;           /* a point embedded in a face */
typedef struct orvel_cad_vertex          orvel_cad_vertex;          /* a point in space with an id */
typedef struct orvel_cad_polygonal_face  orvel_cad_polygonal_face;  /* a fixed triangle or quadrangle */

typedef struct orvel_context    orvel_context;      /* described in orvel_core.h */
typedef struct orvel_mesh       orvel_mesh;
typedef struct orvel_tag_system orvel_tag_system;

/* ---- Callback types ---- */

/* All return 0 on success; derivatives that are not wanted are null. Callbacks must not throw: an exception ends the
   program. */

/* Point and derivatives of a surface: S, Su, Sv, Suu, Suv, Svv. The mesher measures lengths with the first
   derivatives and curvature with the second ones: wrong ones give wrong sizes, and zeros for the second make a cylinder
   flat. A periodic surface answers at every value of its periodic parameters: the preprocessing moves faces by whole
   periods and cuts them anywhere. */
typedef int (*orvel_cad_surface_fn)(const double uv[2], double xyz[3],
        double du[3], double dv[3], double duu[3], double duv[3], double dvv[3], void *data);

/* An edge's curve in the parameter plane of its face. */
typedef int (*orvel_cad_curve_fn)(double t, double uv[2], double duv[2], double dduv[2], void *data);

/* An edge's 3D curve. */
typedef int (*orvel_cad_curve3d_fn)(double t, double xyz[3], void *data);

/* A wire's curve. */
typedef int (*orvel_cad_wire_fn)(double t, double xyz[3], double dxyz[3], double ddxyz[3], void *data);

/* A periodicity: the image on side 2 of a point of side 1. */
typedef int (*orvel_cad_transformation_fn)(const double in[3], double out[3], void *data);

/* Fills an empty in-memory mesh with a tessellation of the face (vertices, triangles). Always called with
   (0.001, 1.0, 0.0, null, mesh, data); what the three reals mean is up to the user program. */
typedef int (*orvel_cad_tessellator_fn)(double p1, double p2, double p3, void *reserved,
        orvel_mesh *mesh, void *data);

/* The original geometry of a face at uv; data is the face's own surface user data. */
typedef int (*orvel_cad_face_translator_fn)(const double uv[2],
        orvel_cad_face **original, double original_uv[2], void *data);

/* User data of a face's surface: a copy of it, or null on failure; and its end. */
typedef void *(*orvel_cad_clone_fn)(void *data);
typedef void  (*orvel_cad_delete_fn)(void *data);

/* ---- CAD ---- */

/* A new empty CAD. The context does not own it: whoever made the CAD deletes it, before or after the context. */
orvel_cad *orvel_cad_new(orvel_context *context);

/* Deletes the CAD with all that it owns; entities that others were made from stay valid for those. */
void orvel_cad_delete(orvel_cad *cad);

/* Whether the callbacks of the CAD may run on several threads at once (0 or 1). At 0, faces are meshed one by one. */
int orvel_cad_set_thread_safety(orvel_cad *cad, int32_t safe);
int orvel_cad_get_thread_safety(orvel_cad *cad, int32_t *safe);

/* The tags of the entities, some of which may stand for several: the CAD takes ownership and deletes the tag system
   that it had before. The getter lends it, null when there is none. */
int orvel_cad_set_tag_system(orvel_cad *cad, orvel_tag_system *tags);
int orvel_cad_get_tag_system(orvel_cad *cad, orvel_tag_system **tags);

/* Entities by position, in the order in which they were made on or attached to the CAD. */
int orvel_cad_get_face_count(orvel_cad *cad, int32_t *count);
int orvel_cad_get_face(orvel_cad *cad, int32_t index, orvel_cad_face **face);
int orvel_cad_get_wire_count(orvel_cad *cad, int32_t *count);
int orvel_cad_get_wire(orvel_cad *cad, int32_t index, orvel_cad_wire **wire);
int orvel_cad_get_polygonal_face_count(orvel_cad *cad, int32_t *count);
int orvel_cad_get_polygonal_face(orvel_cad *cad, int32_t index, orvel_cad_polygonal_face **face);

/* The vertex with that id; null with status 0 when there is none. */
int orvel_cad_get_vertex(orvel_cad *cad, int32_t id, orvel_cad_vertex **vertex);

/* 1 when a face or a wire of the CAD is given by a mesh. */
int orvel_cad_has_discrete_definition(orvel_cad *cad, int32_t *flag);

/* ---- Faces: making and deleting ---- */

/* A face of the CAD. The surface may be null only for a face that gets a discrete definition. */
orvel_cad_face *orvel_cad_face_new(orvel_cad *cad, int32_t id, orvel_cad_surface_fn surface, void *data);

/* An unattached twin that lists the very edges and points of its source. */
orvel_cad_face *orvel_cad_face_clone(orvel_cad_face *face);

/* An unattached copy without edges and points. It gets its own surface user data when a clone function is
   registered. */
orvel_cad_face *orvel_cad_face_new_copy(orvel_cad_face *face);

/* A copy with another id and other parameters: new = scale * old + offset in each direction. Ranges and periods
   follow; a scale of 0 gives null. The context may be null. */
orvel_cad_face *orvel_cad_face_new_pafftrans(orvel_context *context, orvel_cad_face *face, int32_t id,
        const double scale[2], const double offset[2]);

/* Gives an unattached face, with its edges and points, to the CAD; -1 when it is attached already. */
int orvel_cad_face_attach(orvel_cad_face *face, orvel_cad *cad);

/* Deletes a face; an attached one leaves its CAD. */
void orvel_cad_face_delete(orvel_cad_face *face);

/* With a delete function the surface user data belongs to the faces that use it: it is called once for every copy
   of the data, after the last of them is gone. Null gives the data back to the caller. */
int orvel_cad_face_set_delete_function(orvel_cad_face *face, orvel_cad_delete_fn fn);

/* How orvel_cad_face_new_copy copies the surface user data; without it copies share the data. */
int orvel_cad_face_set_clone_function(orvel_cad_face *face, orvel_cad_clone_fn fn);

/* ---- Faces: geometry ---- */

/* The surface at uv as it is: no clamping, no shift by periods. Derivatives that are not wanted may be null. */
int orvel_cad_face_surface(orvel_cad_face *face, const double uv[2], double xyz[3],
        double du[3], double dv[3], double duu[3], double duv[3], double dvv[3]);

/* A function and data that compute the same, valid while the face lives. */
int orvel_cad_face_get_surf(orvel_cad_face *face, orvel_cad_surface_fn *surface, void **data);

/* The parametric range as (min, max) of u and of v; bounds may be infinite, null and null remove it. A face without
   a range reads as unbounded. */
int orvel_cad_face_set_surface_parametric_range(orvel_cad_face *face, const double u[2], const double v[2]);
int orvel_cad_face_get_surface_parametric_range(orvel_cad_face *face, double u[2], double v[2]);

/* 1 when the face has a parametric range. */
int orvel_cad_face_has_surface_parametric_range(orvel_cad_face *face, int32_t *flag);

/* In which directions the surface is periodic, and the periods (0 where it is not). */
int orvel_cad_face_set_surface_periodicity(orvel_cad_face *face, int32_t u_periodic, int32_t v_periodic,
        double u_period, double v_period);
int orvel_cad_face_get_surface_periodicity(orvel_cad_face *face, int32_t *u_periodic, int32_t *v_periodic,
        double *u_period, double *v_period);

/* 1 when the surface is periodic in either direction. */
int orvel_cad_face_has_surface_periodicity(orvel_cad_face *face, int32_t *flag);

/* Brings uv into the parametric range: by whole periods where that is enough, else to the nearest bound. Mode is 0. */
int orvel_cad_face_check_point_parametric_range(orvel_cad_face *face, double uv[2], int32_t mode);

/* 1 when uv lies in the part of the parameter plane that the face's edges bound, or within the tolerance (a
   distance in uv) of one of them. Edges with property 1 do not count; without any edge that does, the parametric
   range answers. 0 everywhere on a face without an edge where its surface closes: its plane is not bounded there. */
int orvel_cad_face_check_uv(orvel_cad_face *face, const double uv[2], double tolerance, int32_t *inside);

/* ---- Faces: attributes ---- */

/* The id is known to size maps, periodicities and messages; it need not be unique. */
int orvel_cad_face_set_id(orvel_cad_face *face, int32_t id);
int orvel_cad_face_get_id(orvel_cad_face *face, int32_t *id);

/* The uid is what location queries of the mesher report; 0 for none. */
int orvel_cad_face_set_uid(orvel_cad_face *face, uint32_t uid);
int orvel_cad_face_get_uid(orvel_cad_face *face, uint32_t *uid);

/* The tag goes to the elements of the face; 0 for none. */
int orvel_cad_face_set_tag(orvel_cad_face *face, int32_t tag);
int orvel_cad_face_get_tag(orvel_cad_face *face, int32_t *tag);

/* The ids of the user program's faces that this face stands for; messages are sent once for each. A new face has
   its creation id. Reset empties the list. */
int orvel_cad_face_reset_original_id(orvel_cad_face *face);
int orvel_cad_face_add_original_id(orvel_cad_face *face, int32_t id);
int orvel_cad_face_get_original_id_count(orvel_cad_face *face, int32_t *count);
int orvel_cad_face_get_original_id(orvel_cad_face *face, int32_t index, int32_t *id);

/* 1 (default): mesh elements are oriented along Su x Sv; -1: against it. */
int orvel_cad_face_set_orientation(orvel_cad_face *face, int32_t orientation);
int orvel_cad_face_get_orientation(orvel_cad_face *face, int32_t *orientation);

/* Flags, one at a time. 1: plane; without effect. 2: a sliver that the preprocessing may remove. 4: ridges between two
   faces with this flag may be refined when ridge refinement is limited to a scope. */
int orvel_cad_face_set_property(orvel_cad_face *face, int32_t property);
int orvel_cad_face_query_property(orvel_cad_face *face, int32_t property, int32_t *present);

/* The volume subdomains on the side of the normal and on the other side; 0 for none. The normal is that of the mesh
   elements: orvel_cad_face_set_orientation turns it, and so exchanges the sides. */
int orvel_cad_face_set_sd_info(orvel_cad_face *face, int32_t front, int32_t back);
int orvel_cad_face_get_sd_info(orvel_cad_face *face, int32_t *front, int32_t *back);

/* 1 when the face was made from triangles; its uid is then an index into the maker's records. */
int orvel_cad_face_set_from_tesselation(orvel_cad_face *face, int32_t flag);
int orvel_cad_face_get_from_tesselation(orvel_cad_face *face, int32_t *flag);

/* Imposed: the face is one given element with 3 or 4 edges that the mesh must have; with a discrete definition, all
   elements of that are kept. */
int orvel_cad_face_impose_discrete_geometry(orvel_cad_face *face);
int orvel_cad_face_geometry_is_imposed(orvel_cad_face *face, int32_t *flag);

/* A fallback mesh for a face that cannot be meshed. The getter gives -1 when there is none. */
int orvel_cad_face_set_tessellator(orvel_cad_face *face, orvel_cad_tessellator_fn fn, void *data);
int orvel_cad_face_has_tessellator(orvel_cad_face *face, int32_t *flag);
int orvel_cad_face_get_tessellator(orvel_cad_face *face, orvel_cad_tessellator_fn *fn, void **data);

/* ---- Faces: edges and points ---- */

/* In the order in which they were made on or attached to the face, which need not follow the loops. */
int orvel_cad_face_get_edge_count(orvel_cad_face *face, int32_t *count);
int orvel_cad_face_get_edge(orvel_cad_face *face, int32_t index, orvel_cad_edge **edge);
int orvel_cad_face_get_point_count(orvel_cad_face *face, int32_t *count);
int orvel_cad_face_get_point(orvel_cad_face *face, int32_t index, orvel_cad_point **point);

/* ---- Faces: original geometry ---- */

/* A function that tells which face of the user program lies at a point of this one; it gets the surface user data. */
int orvel_cad_face_set_original_geometry_translator(orvel_cad_face *face, orvel_cad_face_translator_fn fn);

/* The user program's face, and its uv, at a point of this face, through all clones and copies. A null face with
   status 0: a translator knows nothing there. */
int orvel_cad_face_get_original_geometry(orvel_cad_face *face, const double uv[2],
        orvel_cad_face **original, double original_uv[2]);

/* ---- Edges: making and deleting ---- */

/* An edge of the face by callback, with tmin < tmax. A CAD with such edges must go through the preprocessing, which
   samples them. The curve may be null only for an edge that gets a discrete definition. */
orvel_cad_edge *orvel_cad_edge_new(orvel_cad_face *face, int32_t id, double tmin, double tmax,
        orvel_cad_curve_fn curve, void *data);

/* An edge of the face through `count` >= 2 points, given in uv and in space. Its parameter is the length in uv from
   the first point. It is straight between its points in space, and mesh vertices lie on it: give a circle some
   hundred, also the rim of a cylinder, a straight line in uv. */
orvel_cad_edge *orvel_cad_edge_new_newton1(orvel_cad_face *face, int32_t id, int32_t count,
        const double *uv, const double *xyz);

/* The same, with the edge that every point came from (null when unknown) and the parameter there. Where that edge
   changes, the point is given twice: with the old edge, then with the new one. */
orvel_cad_edge *orvel_cad_edge_new_newton1_with_ea(orvel_cad_face *face, int32_t id, int32_t count,
        const double *uv, const double *xyz, orvel_cad_edge *const *edges, const double *parameters);

/* The unattached segment a + t (b - a), t in [0, 1], with id 0. Context and face may be null. */
orvel_cad_edge *orvel_cad_edge_new_segment(orvel_context *context, orvel_cad_face *face,
        const double a[2], const double b[2]);

/* Unattached twins of an edge: a clone is kept for reading, a copy to be changed and attached. */
orvel_cad_edge *orvel_cad_edge_clone(orvel_cad_edge *edge);
orvel_cad_edge *orvel_cad_edge_new_copy(orvel_cad_edge *edge);

/* A copy in the plane of `face`, which was made by orvel_cad_face_new_pafftrans with the same scale and offset.
   Parameter and 3D curve stay. */
orvel_cad_edge *orvel_cad_edge_new_afftrans(orvel_cad_face *face, orvel_cad_edge *edge, int32_t id,
        const double scale[2], const double offset[2]);

/* Gives an unattached edge to the face; -1 when it is attached already. */
int orvel_cad_edge_attach(orvel_cad_edge *edge, orvel_cad_face *face);

/* Deletes an edge; an attached one leaves its face. */
void orvel_cad_edge_delete(orvel_cad_edge *edge);

/* ---- Edges: geometry ---- */

/* The point in the parameter plane at t, with first and second derivatives. An edge through points is straight
   between them; its derivatives follow the bend of the curve that the points stand for. Outside its points it stays
   at the end. */
int orvel_cad_edge_curve(orvel_cad_edge *edge, double t, double uv[2], double duv[2], double dduv[2]);

/* The range of t. Setting it changes neither the curve nor the support vertices. */
int orvel_cad_edge_get_range(orvel_cad_edge *edge, double *tmin, double *tmax);
int orvel_cad_edge_set_range(orvel_cad_edge *edge, double tmin, double tmax);

/* 1 when the edge has a 3D curve. Edges through points have one from the start. */
int orvel_cad_edge_has_curve3d(orvel_cad_edge *edge, int32_t *flag);

/* The point in space at t; -1 without a 3D curve. (The surface of the face at the edge's uv is there in any case.) */
int orvel_cad_edge_curve3d(orvel_cad_edge *edge, double t, double xyz[3]);

/* The function and data of the 3D curve; null for none. What is got from one edge may be set on copies of it. */
int orvel_cad_edge_get_curve3d(orvel_cad_edge *edge, orvel_cad_curve3d_fn *curve, void **data);
int orvel_cad_edge_set_curve3d(orvel_cad_edge *edge, orvel_cad_curve3d_fn curve, void *data);

/* The points of an edge made through points: increasing parameters, uv and positions, borrowed. Count 0 for other
   edges. */
int orvel_cad_edge_get_support_vertices(orvel_cad_edge *edge, int32_t *count,
        const double **t, const double **uv, const double **xyz);

/* The face that the edge was made on or attached to; null when there is none. */
int orvel_cad_edge_get_face(orvel_cad_edge *edge, orvel_cad_face **face);

/* 1 when the uv curve and the 3D curve agree parameter by parameter, which spares the preprocessing a projection. */
int orvel_cad_edge_set_wdef(orvel_cad_edge *edge, int32_t flag);
int orvel_cad_edge_get_wdef(orvel_cad_edge *edge, int32_t *flag);

/* ---- Edges: identity ---- */

/* Edges with one id lie on one curve. Ids count from 1: 0 is none. Edges and wires share them. */
int orvel_cad_edge_set_id(orvel_cad_edge *edge, int32_t id);
int orvel_cad_edge_get_id(orvel_cad_edge *edge, int32_t *id);

/* What location queries of the mesher report; 0 for none. */
int orvel_cad_edge_set_uid(orvel_cad_edge *edge, uint32_t uid);
int orvel_cad_edge_get_uid(orvel_cad_edge *edge, uint32_t *uid);

/* The input edge that several cut pieces with ids of their own stand for; 0 for none. */
int orvel_cad_edge_set_sid(orvel_cad_edge *edge, int32_t sid);
int orvel_cad_edge_get_sid(orvel_cad_edge *edge, int32_t *sid);

/* A number shared by the pieces cut from one edge of the face; 0 for none. */
int orvel_cad_edge_set_lsid(orvel_cad_edge *edge, int32_t lsid);
int orvel_cad_edge_get_lsid(orvel_cad_edge *edge, int32_t *lsid);

/* The ids of the user program's edges that this edge stands for, as for faces. */
int orvel_cad_edge_reset_original_id(orvel_cad_edge *edge);
int orvel_cad_edge_add_original_id(orvel_cad_edge *edge, int32_t id);
int orvel_cad_edge_get_original_id_count(orvel_cad_edge *edge, int32_t *count);
int orvel_cad_edge_get_original_id(orvel_cad_edge *edge, int32_t index, int32_t *id);

/* ---- Edges: attributes ---- */

/* The tag goes to the mesh edges; 0 for none: the mesh then lists its edges there only if they are required. */
int orvel_cad_edge_set_tag(orvel_cad_edge *edge, int32_t tag);
int orvel_cad_edge_get_tag(orvel_cad_edge *edge, int32_t *tag);

/* Flags, one at a time (anything but a single bit gives -1):
      1  lies inside the face and does not bound it     16  the ends of a closed edge are one point
      2  required: so are its mesh edges                32  free curve, not a ridge: may disappear
      4  without effect                                 64  ridge: so are its mesh edges
      8  leads the discretisation among the edges with its id */
int orvel_cad_edge_set_property(orvel_cad_edge *edge, int32_t property);
int orvel_cad_edge_unset_property(orvel_cad_edge *edge, int32_t property);
int orvel_cad_edge_query_property(orvel_cad_edge *edge, int32_t property, int32_t *present);

/* 1 when the curve is a single point in space, such as the pole of a sphere. It must be told. */
int orvel_cad_edge_set_degenerated(orvel_cad_edge *edge, int32_t flag);
int orvel_cad_edge_get_degenerated(orvel_cad_edge *edge, int32_t *flag);

/* Direction of the edge in the loops of its face: 1 the same, -1 reversed, 0 unknown. */
int orvel_cad_edge_set_orientation(orvel_cad_edge *edge, int32_t orientation);
int orvel_cad_edge_get_orientation(orvel_cad_edge *edge, int32_t *orientation);

/* Direction against the curve that all edges with this id share: 1 the same, -1 opposite, 0 to be found. */
int orvel_cad_edge_set_coorientation(orvel_cad_edge *edge, int32_t coorientation);
int orvel_cad_edge_get_coorientation(orvel_cad_edge *edge, int32_t *coorientation);

/* 1 when the edge was made from triangles. */
int orvel_cad_edge_set_from_tesselation(orvel_cad_edge *edge, int32_t flag);
int orvel_cad_edge_get_from_tesselation(orvel_cad_edge *edge, int32_t *flag);

/* ---- Edges: ends ---- */

/* The point ids of the first end (at tmin) and the last one; equal for a closed edge. 0 only with the
   preprocessing. */
int orvel_cad_edge_set_extremities(orvel_cad_edge *edge, int32_t first, int32_t last);
int orvel_cad_edge_get_extremities(orvel_cad_edge *edge, int32_t *first, int32_t *last);

/* The ids of the ends as corners of the parameter plane: a closed edge around a cylinder has two of them for one
   point. Each face counts its own. 0 only with the preprocessing. */
int orvel_cad_edge_set_uv_extremities(orvel_cad_edge *edge, int32_t first, int32_t last);
int orvel_cad_edge_get_uv_extremities(orvel_cad_edge *edge, int32_t *first, int32_t *last);

/* The tags of the end points. */
int orvel_cad_edge_set_extremities_tag(orvel_cad_edge *edge, int32_t first, int32_t last);
int orvel_cad_edge_get_extremities_tag(orvel_cad_edge *edge, int32_t *first, int32_t *last);

/* Whether the mesh vertex at each end is required (0 or 1). */
int orvel_cad_edge_set_extremities_required_property(orvel_cad_edge *edge, int32_t first, int32_t last);
int orvel_cad_edge_get_extremities_required_property(orvel_cad_edge *edge, int32_t *first, int32_t *last);

/* Whether the mesh vertex at each end gets the corner property (0 or 1). */
int orvel_cad_edge_set_extremities_corner_property(orvel_cad_edge *edge, int32_t first, int32_t last);
int orvel_cad_edge_get_extremities_corner_property(orvel_cad_edge *edge, int32_t *first, int32_t *last);

/* Whether each end is only a cut, not a point of the user's model (0 or 1). */
int orvel_cad_edge_set_extremities_artificial_property(orvel_cad_edge *edge, int32_t first, int32_t last);
int orvel_cad_edge_get_extremities_artificial_property(orvel_cad_edge *edge, int32_t *first, int32_t *last);

/* ---- Edges: original geometry ---- */

/* The user program's edge under the point at t, the parameter there, and the stretch of it in which the exact
   parameter is to be searched. Null with status 0 when it is unknown; a segment is its own original. */
int orvel_cad_edge_get_original_geometry(orvel_cad_edge *edge, double t,
        orvel_cad_edge **original, double *original_t, double *range_start, double *range_end);

/* ---- Wires ---- */

/* A wire of the CAD by callback. The curve may be null only for a wire that gets a discrete definition. */
orvel_cad_wire *orvel_cad_wire_new(orvel_cad *cad, int32_t id, double tmin, double tmax,
        orvel_cad_wire_fn curve, void *data);

/* A wire of the CAD through `count` >= 2 points; its parameter is the length from the first one. */
orvel_cad_wire *orvel_cad_wire_new_newton1(orvel_cad *cad, int32_t id, int32_t count, const double *xyz);

/* Making twins, attaching and deleting, as for edges. */
orvel_cad_wire *orvel_cad_wire_clone(orvel_cad_wire *wire);
orvel_cad_wire *orvel_cad_wire_new_copy(orvel_cad_wire *wire);
int orvel_cad_wire_attach(orvel_cad_wire *wire, orvel_cad *cad);
void orvel_cad_wire_delete(orvel_cad_wire *wire);

/* The point at t with first and second derivatives; for a wire through points as for such edges. */
int orvel_cad_wire_curve(orvel_cad_wire *wire, double t, double xyz[3], double dxyz[3], double ddxyz[3]);

/* The points of the wire, borrowed. A callback wire is sampled on the first request. */
int orvel_cad_wire_get_support_vertices(orvel_cad_wire *wire, int32_t *count, const double **t, const double **xyz);

/* Id (from the ids of edges), uid, shared id and tag, as for edges. */
int orvel_cad_wire_set_id(orvel_cad_wire *wire, int32_t id);
int orvel_cad_wire_get_id(orvel_cad_wire *wire, int32_t *id);
int orvel_cad_wire_set_uid(orvel_cad_wire *wire, uint32_t uid);
int orvel_cad_wire_get_uid(orvel_cad_wire *wire, uint32_t *uid);
int orvel_cad_wire_set_sid(orvel_cad_wire *wire, int32_t sid);
int orvel_cad_wire_get_sid(orvel_cad_wire *wire, int32_t *sid);
int orvel_cad_wire_set_tag(orvel_cad_wire *wire, int32_t tag);
int orvel_cad_wire_get_tag(orvel_cad_wire *wire, int32_t *tag);

/* 1 when the wire was made from a mesh. */
int orvel_cad_wire_set_from_tesselation(orvel_cad_wire *wire, int32_t flag);
int orvel_cad_wire_get_from_tesselation(orvel_cad_wire *wire, int32_t *flag);

/* The ids of the user program's wires that this wire stands for. */
int orvel_cad_wire_reset_original_id(orvel_cad_wire *wire);
int orvel_cad_wire_add_original_id(orvel_cad_wire *wire, int32_t id);
int orvel_cad_wire_get_original_id_count(orvel_cad_wire *wire, int32_t *count);
int orvel_cad_wire_get_original_id(orvel_cad_wire *wire, int32_t index, int32_t *id);

/* The point ids of the ends, equal for a closed wire: a point shared with an edge joins the two in the mesh. */
int orvel_cad_wire_set_extremities(orvel_cad_wire *wire, int32_t first, int32_t last);
int orvel_cad_wire_get_extremities(orvel_cad_wire *wire, int32_t *first, int32_t *last);

/* The tags of the end points, and whether each end is only a cut. */
int orvel_cad_wire_set_extremities_tag(orvel_cad_wire *wire, int32_t first, int32_t last);
int orvel_cad_wire_get_extremities_tag(orvel_cad_wire *wire, int32_t *first, int32_t *last);
int orvel_cad_wire_set_extremities_artificial_property(orvel_cad_wire *wire, int32_t first, int32_t last);
int orvel_cad_wire_get_extremities_artificial_property(orvel_cad_wire *wire, int32_t *first, int32_t *last);

/* The wire that this one was made from in the end, the same t, and the interval of its points that holds t. */
int orvel_cad_wire_get_original_geometry(orvel_cad_wire *wire, double t,
        orvel_cad_wire **original, double *original_t, double *range_start, double *range_end);

/* ---- Points ---- */

/* A point inside the face, not on its boundary, that the mesh must contain; it goes with the face. The id is a point
   id: two faces that embed one point give it the same. */
orvel_cad_point *orvel_cad_point_new(orvel_cad_face *face, int32_t id, const double uv[2]);

/* What the point was made with. */
int orvel_cad_point_get_id(orvel_cad_point *point, int32_t *id);
int orvel_cad_point_get_uv(orvel_cad_point *point, double uv[2]);

/* The tag of its mesh vertex, and whether that gets the corner property (0 or 1). */
int orvel_cad_point_set_tag(orvel_cad_point *point, int32_t tag);
int orvel_cad_point_get_tag(orvel_cad_point *point, int32_t *tag);
int orvel_cad_point_set_corner_property(orvel_cad_point *point, int32_t flag);
int orvel_cad_point_get_corner_property(orvel_cad_point *point, int32_t *flag);

/* ---- Vertices ---- */

/* Gives the point id an exact position, where its mesh vertices are put. For an id that has a vertex, moves and
   returns that one. */
orvel_cad_vertex *orvel_cad_vertex_new(orvel_cad *cad, int32_t id, const double xyz[3]);

/* The position. */
int orvel_cad_vertex_get_coordinates(orvel_cad_vertex *vertex, double xyz[3]);

/* What location queries of the mesher report; 0 for none. */
int orvel_cad_vertex_set_uid(orvel_cad_vertex *vertex, uint32_t uid);
int orvel_cad_vertex_get_uid(orvel_cad_vertex *vertex, uint32_t *uid);

/* The vertex itself. */
int orvel_cad_vertex_get_original_geometry(orvel_cad_vertex *vertex, orvel_cad_vertex **original);

/* ---- Polygonal faces ---- */

/* One fixed element, a triangle or a quadrangle, given by its corners. It is not among the faces of the CAD. */
orvel_cad_polygonal_face *orvel_cad_polygonal_face_new(orvel_cad *cad, int32_t id, int32_t side_count, const double *xyz);

/* What the face was made with; there must be room for four positions. */
int orvel_cad_polygonal_face_get_id(orvel_cad_polygonal_face *face, int32_t *id);
int orvel_cad_polygonal_face_get_side_count(orvel_cad_polygonal_face *face, int32_t *count);
int orvel_cad_polygonal_face_get_points_coordinates(orvel_cad_polygonal_face *face, double *xyz);

/* The tag of the element. */
int orvel_cad_polygonal_face_set_tag(orvel_cad_polygonal_face *face, int32_t tag);
int orvel_cad_polygonal_face_get_tag(orvel_cad_polygonal_face *face, int32_t *tag);

/* One entry a corner: point ids, tags, and flags for required and corner vertices. Getters need room for four. */
int orvel_cad_polygonal_face_set_points_ids(orvel_cad_polygonal_face *face, const int32_t *values);
int orvel_cad_polygonal_face_get_points_ids(orvel_cad_polygonal_face *face, int32_t *values);
int orvel_cad_polygonal_face_set_points_tags(orvel_cad_polygonal_face *face, const int32_t *values);
int orvel_cad_polygonal_face_get_points_tags(orvel_cad_polygonal_face *face, int32_t *values);
int orvel_cad_polygonal_face_set_points_required_properties(orvel_cad_polygonal_face *face, const int32_t *values);
int orvel_cad_polygonal_face_get_points_required_properties(orvel_cad_polygonal_face *face, int32_t *values);
int orvel_cad_polygonal_face_set_points_corner_properties(orvel_cad_polygonal_face *face, const int32_t *values);
int orvel_cad_polygonal_face_get_points_corner_properties(orvel_cad_polygonal_face *face, int32_t *values);

/* One entry a side, of which side k joins the corners k and k + 1: edge ids, tags, and flags without effect. */
int orvel_cad_polygonal_face_set_edges_ids(orvel_cad_polygonal_face *face, const int32_t *values);
int orvel_cad_polygonal_face_get_edges_ids(orvel_cad_polygonal_face *face, int32_t *values);
int orvel_cad_polygonal_face_set_edges_tags(orvel_cad_polygonal_face *face, const int32_t *values);
int orvel_cad_polygonal_face_get_edges_tags(orvel_cad_polygonal_face *face, int32_t *values);
int orvel_cad_polygonal_face_set_edges_required_properties(orvel_cad_polygonal_face *face, const int32_t *values);
int orvel_cad_polygonal_face_get_edges_required_properties(orvel_cad_polygonal_face *face, int32_t *values);

/* ---- Periodicities ---- */

/* Declares that the second group of faces (edges) is the image of the first one, for the preprocessing: it finds the
   edges and points that correspond, and with a null function a translation too. */
int orvel_cad_add_face_multiple_periodicity_with_transformation_function(orvel_cad *cad,
        const int32_t *ids1, int32_t count1, const int32_t *ids2, int32_t count2,
        orvel_cad_transformation_fn fn, void *data);
int orvel_cad_add_edge_multiple_periodicity_with_transformation_function(orvel_cad *cad,
        const int32_t *ids1, int32_t count1, const int32_t *ids2, int32_t count2,
        orvel_cad_transformation_fn fn, void *data);

/* The declarations as given. The two id lists are written into generic buffers. */
int orvel_cad_get_face_multiple_periodicity_count(orvel_cad *cad, int32_t *count);
int orvel_cad_get_edge_multiple_periodicity_count(orvel_cad *cad, int32_t *count);
int orvel_cad_get_face_multiple_periodicity(orvel_cad *cad, int32_t index, int32_t *ids1, int32_t *count1,
        int32_t *ids2, int32_t *count2, orvel_cad_transformation_fn *fn, void **data);
int orvel_cad_get_edge_multiple_periodicity(orvel_cad *cad, int32_t index, int32_t *ids1, int32_t *count1,
        int32_t *ids2, int32_t *count2, orvel_cad_transformation_fn *fn, void **data);

/* A zeroed buffer with room for the longest id list declared on the CAD so far. */
void *orvel_cad_calloc_generic_buffer(orvel_cad *cad);

/* Frees a generic buffer of a CAD or a mesh. */
void orvel_cad_free_generic_buffer(void *buffer);

/* Two faces, edges or points that must be meshed alike, by id; known from both sides. This is what the mesher reads, so
   without the preprocessing a pair of faces comes with all its pairs of edges and points. The orientation of an edge
   pair is 1 when both run the same way, -1 when not, 0 when it follows from the points. */
int orvel_cad_add_face_periodicity(orvel_cad *cad, int32_t face1, int32_t face2);
int orvel_cad_add_edge_periodicity(orvel_cad *cad, int32_t face1, int32_t edge1,
        int32_t face2, int32_t edge2, int32_t orientation);
int orvel_cad_add_point_periodicity(orvel_cad *cad, int32_t edge1, int32_t point1, int32_t edge2, int32_t point2);

/* The partners of one id, in the order in which they were added. Of two faces (edges) answered, the first is that
   of the id asked about. */
int orvel_cad_get_face_id_periodicity_count(orvel_cad *cad, int32_t id, int32_t *count);
int orvel_cad_get_face_id_periodicity(orvel_cad *cad, int32_t id, int32_t index, int32_t *partner);
int orvel_cad_get_edge_id_periodicity_count(orvel_cad *cad, int32_t id, int32_t *count);
int orvel_cad_get_edge_id_periodicity(orvel_cad *cad, int32_t id, int32_t index,
        int32_t *face, int32_t *partner_face, int32_t *partner, int32_t *orientation);
int orvel_cad_get_point_id_periodicity_count(orvel_cad *cad, int32_t id, int32_t *count);
int orvel_cad_get_point_id_periodicity(orvel_cad *cad, int32_t id, int32_t index,
        int32_t *edge, int32_t *partner_edge, int32_t *partner);

/* ---- Discrete definitions ---- */

/* Entities given by a mesh instead of a geometry. They cannot be evaluated: the preprocessing rebuilds them. Meshes
   are borrowed; vertex numbers count from 1 in the face's mesh. */

/* A face as a mesh of triangles or quadrangles; uv_mesh, the same in a parameter plane, may be null. The getter
   gives -1 when there is none. */
int orvel_cad_face_set_discrete_definition(orvel_cad_face *face, orvel_mesh *uv_mesh, orvel_mesh *mesh);
int orvel_cad_face_has_discrete_definition(orvel_cad_face *face, int32_t *flag);
int orvel_cad_face_get_discrete_definition(orvel_cad_face *face, orvel_mesh **uv_mesh, orvel_mesh **mesh);

/* An edge as at least two vertices of its face's mesh, in order. The getter gives -1 when there are none. */
int orvel_cad_edge_set_discrete_definition(orvel_cad_edge *edge, int32_t count, const int32_t *vertices);
int orvel_cad_edge_has_discrete_definition(orvel_cad_edge *edge, int32_t *flag);
int orvel_cad_edge_get_discrete_definition(orvel_cad_edge *edge, int32_t *count, const int32_t **vertices);

/* A wire as a mesh of edges from its first end to its last. The getter gives -1 when there is none. */
int orvel_cad_wire_set_discrete_definition(orvel_cad_wire *wire, orvel_mesh *mesh);
int orvel_cad_wire_has_discrete_definition(orvel_cad_wire *wire, int32_t *flag);
int orvel_cad_wire_get_discrete_definition(orvel_cad_wire *wire, orvel_mesh **mesh);

/* A point as a vertex of its face's mesh; 0 for none. */
int orvel_cad_point_set_discrete_definition(orvel_cad_point *point, int32_t vertex);
int orvel_cad_point_get_discrete_definition(orvel_cad_point *point, int32_t *vertex);

#ifdef __GNUC__
#pragma GCC visibility pop
#endif
#ifdef __cplusplus
}
#endif

#endif
