// CAD faces made from classes: planes, flattened patches, and required elements as they are.
#include "mesh2cad/cad/build.h"
#include "mesh2cad/hybrid/hybrid.h"
#include "mesh2cad/parent.h"

// ---- Surfaces ----

static int plane_eval(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                      double dvv[3], void *data)
{
    const mesh2cad_plane &plane = *static_cast<const mesh2cad_plane *>(data);
    const auto write = [](double *out, const vec3 &value) {
        if (out)
            std::copy(value.data(), value.data() + 3, out);
    };
    write(xyz, uv[0] * plane.e1 + uv[1] * plane.e2 + plane.d * plane.n);
    write(du, plane.e1);
    write(dv, plane.e2);
    for (double *second : {duu, duv, dvv})
        write(second, {});
    return status_ok;
}

static void *clone_plane(void *plane)
{
    return owned<mesh2cad_plane>::make(*static_cast<const mesh2cad_plane *>(plane)).release();
}

// ---- Points ----

int mesh2cad_attach(mesh2cad_context &context, int id)
{
    mesh2cad_working_vertex &v = context.vertex(id);
    if (v.flags & mesh2cad_vertex_attached)
        return status_ok;
    TRY(context.attached_vertices.append(id));
    v.flags |= mesh2cad_vertex_attached;
    return status_ok;
}

// What was on the face that is finished ends the edges of others too.
static void detach_all(mesh2cad_context &context)
{
    for (const int id : context.attached_vertices) {
        mesh2cad_working_vertex &v = context.vertex(id);
        v.flags = (v.flags | mesh2cad_vertex_corner) & ~mesh2cad_vertex_attached;
    }
    context.attached_vertices.clear();
}

// Makes a point of a corner that no edge of the face has.
static int make_point(mesh2cad_context &context, orvel_cad_face *face, int id, const vec2 &uv)
{
    const mesh2cad_working_vertex &v = context.vertex(id);
    if (!(v.flags & mesh2cad_vertex_corner) || v.flags & mesh2cad_vertex_attached)
        return status_ok;
    orvel_cad_point *point = orvel_cad_point_new(face, hybrid_cad_point_id(context, id), uv.data());
    if (!point)
        return status_no_memory;
    TRY(orvel_cad_point_set_tag(point, v.tag));
    if (v.flags & mesh2cad_vertex_corner_property)
        TRY(orvel_cad_point_set_corner_property(point, 1));
    return mesh2cad_attach(context, id);
}

static int make_points(mesh2cad_context &context, orvel_cad_face *face, const mesh2cad_class &c)
{
    if (c.flat) {
        for (const mesh2cad_discrete_vertex &at : c.flat->face->mesh.vertices)
            TRY(make_point(context, face, at.vertex, at.uv));
        return status_ok;
    }
    for (const int f : c.faces)
        for (const int v : context.face(f).vertices)
            TRY(make_point(context, face, v, c.plane.uv(context.vertex(v).xyz)));
    return status_ok;
}

// ---- What both kinds of faces have ----

static int set_subdomains(const mesh2cad_context &context, orvel_cad_face *face, const mesh2cad_class &c)
{
    int front = 0, back = 0;
    for (const mesh2cad_subdomain_record &record : context.subdomains)
        if (record.face && context.face(record.face).in_class == &c)
            (record.side == 1 ? front : back) = record.subdomain;
    return orvel_cad_face_set_sd_info(face, front, back);
}

static int set_up(const mesh2cad_context &context, orvel_cad_face *face, const mesh2cad_class &c, int tag)
{
    TRY(orvel_cad_face_set_tag(face, tag));
    TRY(orvel_cad_face_set_uid(face, static_cast<uint32_t>(c.cad_face)));
    TRY(hybrid_cad_name_face(context, face, c));
    return c.orientation ? orvel_cad_face_set_orientation(face, c.orientation) : status_ok;
}

static int add_contents(mesh2cad_context &context, orvel_dcad *dcad, orvel_cad_face *face, mesh2cad_class &c)
{
    TRY(mesh2cad_edges_new(context, dcad, face, c));
    if (!context.ridge_lines.empty() || context.special_vertex_count > 0)
        TRY(make_points(context, face, c));
    detach_all(context);
    return context.subdomains.empty() ? status_ok : set_subdomains(context, face, c);
}

// ---- Faces ----

int mesh2cad_plane_face_new(mesh2cad_context &context, orvel_cad *cad, orvel_dcad *dcad, mesh2cad_class &c, int id,
                            int tag)
{
    auto plane = owned<mesh2cad_plane>::make(c.plane);
    orvel_cad_face *face = plane ? orvel_cad_face_new(cad, id, plane_eval, plane.get()) : nullptr;
    if (!face)
        return status_no_memory;
    TRY(orvel_cad_face_set_delete_function(face, orvel_free));
    (void)plane.release();
    TRY(orvel_cad_face_set_clone_function(face, clone_plane));
    TRY(set_up(context, face, c, tag));
    return add_contents(context, dcad, face, c);
}

static int complete_surface(const mesh2cad_context &context, mesh2cad_discrete_face &surface)
{
    TRY(mesh2cad_discrete_face_derivatives(surface));
    if (context.quadratic)
        TRY(mesh2cad_discrete_face_midpoints(surface, context));
    return context.settings.use_legacy_curvature_approximation ? status_ok
                                                               : mesh2cad_discrete_face_damp_curvature(surface);
}

int mesh2cad_flat_face_new(mesh2cad_context &context, orvel_cad *cad, orvel_dcad *dcad, mesh2cad_class &c, int id,
                           int tag)
{
    mesh2cad_discrete_face *surface = c.flat->face.get();
    TRY(complete_surface(context, *surface));
    orvel_cad_face *face = orvel_cad_face_new(cad, id, mesh2cad_flat_face_eval, surface);
    if (!face)
        return status_no_memory;
    TRY(set_up(context, face, c, tag));
    if (const mesh2cad_parent *parent = context.settings.parent) {
        TRY(orvel_cad_face_set_original_geometry_translator(face, parent->translate));
        TRY(parent->locate_triangles(context, *surface, face));
    }
    TRY(add_contents(context, dcad, face, c));
    TRY(orvel_cad_face_set_clone_function(face, mesh2cad_discrete_face_clone));
    TRY(orvel_cad_face_set_delete_function(face, mesh2cad_discrete_face_delete));
    c.flat->face_is_lent = true;
    return status_ok;
}

// ---- Required elements ----

struct polygon {
    int count = 0;
    int vertices[4] = {0, 0, 0, 0};
};

// The corners of a required element: a triangle, or the quadrangle that a face is half of.
static polygon corners_of(const mesh2cad_context &context, int face)
{
    const int partner = mesh2cad_other_half(context, face);
    const mesh2cad_working_face &f = context.face(face);
    polygon p{3, {f.vertices[0], f.vertices[1], f.vertices[2], 0}};
    if (!partner)
        return p;
    const mesh2cad_working_face &g = context.face(partner);
    const auto has = [](const mesh2cad_working_face &of, int v) {
        return std::find(of.vertices, of.vertices + 3, v) != of.vertices + 3;
    };
    int own = 0, other = 0; // corners off the common diagonal
    while (own < 2 && has(g, f.vertices[own]))
        own++;
    while (other < 2 && has(f, g.vertices[other]))
        other++;
    return {4, {f.vertices[own], f.vertices[(own + 1) % 3], g.vertices[other], f.vertices[(own + 2) % 3]}};
}

int mesh2cad_polygonal_face_new(mesh2cad_context &context, orvel_cad *cad, mesh2cad_class &c, int face)
{
    const polygon p = corners_of(context, face);
    vec3 xyz[4];
    int32_t ids[4] = {}, tags[4] = {}, required[4] = {}, corner[4] = {}, edges[4] = {}, edge_tags[4] = {}, none[4] = {};
    for (int k = 0; k < p.count; k++) {
        const mesh2cad_working_vertex &v = context.vertex(p.vertices[k]);
        const int side[2] = {p.vertices[k], p.vertices[(k + 1) % p.count]};
        const int *edge = hash_value(context.segment_edges, {side[0], side[1]});
        if (edge)
            TRY(hybrid_cad_edge_id(context, *edge, side, edges[k]));
        TRY(mesh2cad_line_tag(context, side, edge_tags[k]));
        ids[k] = hybrid_cad_point_id(context, p.vertices[k]);
        xyz[k] = v.xyz;
        tags[k] = v.tag;
        required[k] = v.flags & mesh2cad_vertex_required ? 1 : 0;
        corner[k] = v.flags & mesh2cad_vertex_corner_property ? 1 : 0;
    }
    const int id = context.hybrid ? id_beyond(context.hybrid->face_id_offset, c.cad_face) : c.cad_face;
    orvel_cad_polygonal_face *made = orvel_cad_polygonal_face_new(cad, id, p.count, xyz[0].data());
    if (!made)
        return status_no_memory;
    TRY(orvel_cad_polygonal_face_set_points_ids(made, ids));
    TRY(orvel_cad_polygonal_face_set_points_tags(made, tags));
    TRY(orvel_cad_polygonal_face_set_points_required_properties(made, required));
    TRY(orvel_cad_polygonal_face_set_points_corner_properties(made, corner));
    TRY(orvel_cad_polygonal_face_set_edges_ids(made, edges));
    TRY(orvel_cad_polygonal_face_set_edges_tags(made, edge_tags));
    TRY(orvel_cad_polygonal_face_set_edges_required_properties(made, none));
    return orvel_cad_polygonal_face_set_tag(made, context.face(face).tag);
}
