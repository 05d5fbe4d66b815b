// All meshes of a CAD in one, which becomes faces, edges and wires like the mesh of a caller who has no CAD. Meshes
// that meet share no vertices: their edges have the same ids, and that joins them later.
#include "mesh2cad/hybrid/hybrid_build.h"
#include "mesh2cad/import/mesh_reader.h"
#include "sizing/cad_entities.h"

constexpr int corners_of_edge = 2;

// An edge of the gathered mesh that lies on a given edge or wire.
struct curve_segment {
    int_pair vertices;
    int curve = 0; // its index
};

struct gathering {
    mesh2cad_context &context;
    hybrid_cad_translation &hybrid;
    orvel_mesh *mesh; // the gathered one
    int edge_count = 0;
    buffer<curve_segment> edge_segments, wire_segments;
    buffer<int_pair> imposed_sides;
    // Where the halves of quadrangles come from: they follow after all triangles.
    int_vector quadrangles, imposed_quadrangles;
    buffer<orvel_cad_face *> quadrangle_faces;
};

// A mesh on its way; its vertices follow after `base`.
struct gathered_part {
    orvel_mesh *mesh = nullptr;
    mesh2cad_counts counts;
    int base = 0;
};

static int refuse(const gathering &g, const char *entity, int id, const char *why)
{
    char text[200];
    format_text(text, "The %s %ld is given by a mesh, and %s\n", entity, id, why);
    mesh2cad_report(g.context, 0, text, nullptr, 0);
    return status_error;
}

// ---- Vertices and edges ----

static int add_vertices(gathering &g, orvel_mesh *mesh, gathered_part &part)
{
    part.mesh = mesh;
    part.base = g.hybrid.source_vertices.count;
    TRY(mesh2cad_count(mesh, part.counts));
    for (int i = 1; i <= part.counts.vertices; i++) {
        vec3 xyz;
        const int to = part.base + i;
        TRY(orvel_mesh_get_vertex_coordinates(mesh, i, xyz.data()));
        TRY(orvel_mesh_set_vertex_coordinates(g.mesh, to, xyz.data()));
        TRY(orvel_mesh_set_vertex_tag(g.mesh, to, mesh2cad_ask(orvel_mesh_get_vertex_tag, mesh, i)));
        TRY(orvel_mesh_set_vertex_required_property(g.mesh, to,
                                                    mesh2cad_ask(orvel_mesh_get_vertex_required_property, mesh, i)));
        TRY(orvel_mesh_set_vertex_corner_property(g.mesh, to,
                                                  mesh2cad_ask(orvel_mesh_get_vertex_corner_property, mesh, i)));
        TRY(g.hybrid.source_vertices.append(i));
        TRY(g.hybrid.point_ids.append(0));
    }
    return status_ok;
}

static int add_edge(gathering &g, int_pair vertices, int tag, int &edge)
{
    const int32_t ends[2] = {vertices.a, vertices.b};
    edge = ++g.edge_count;
    TRY(orvel_mesh_set_edge_vertices(g.mesh, edge, ends));
    return orvel_mesh_set_edge_tag(g.mesh, edge, tag);
}

// ---- Elements ----

static int add_sides(gathering &g, const int *corners, int count)
{
    for (int k = 0; k < count; k++)
        TRY(g.imposed_sides.append({corners[k], corners[(k + 1) % count]}));
    return status_ok;
}

// The corners of an element in the gathered mesh.
static int read_corners(const gathering &g, const gathered_part &part, int kind, int number, int face, int *corners)
{
    mesh2cad_element_nodes e;
    TRY(mesh2cad_read_nodes(part.mesh, kind, number, e));
    if (!e.is_sound(kind, part.counts.vertices))
        return refuse(g, "face", face, "an element of that names a vertex that is not there");
    for (int k = 0; k < kind; k++)
        corners[k] = part.base + e.corners[k];
    return status_ok;
}

// How the elements of a face are tagged: with the tag of the face, or their own when the mesh must keep them.
struct face_role {
    orvel_cad_face *face = nullptr;
    int32_t id = 0, tag = 0, imposed = 0;
};

static int add_triangles(gathering &g, const gathered_part &part, const face_role &role)
{
    for (int t = 1; t <= part.counts.triangles; t++) {
        int corners[3];
        const int to = g.hybrid.source_elements.count + 1;
        TRY(read_corners(g, part, mesh2cad_triangle, t, role.id, corners));
        TRY(orvel_mesh_set_triangle_vertices(g.mesh, to, corners));
        TRY(orvel_mesh_set_triangle_tag(
            g.mesh, to, role.imposed ? mesh2cad_ask(orvel_mesh_get_triangle_tag, part.mesh, t) : role.tag));
        TRY(orvel_mesh_set_triangle_required_property(
            g.mesh, to, mesh2cad_ask(orvel_mesh_get_triangle_required_property, part.mesh, t)));
        TRY(g.hybrid.source_elements.append(t));
        TRY(g.hybrid.imposed_elements.append(role.imposed ? t : 0));
        TRY(g.hybrid.source_faces.append(role.face));
        if (role.imposed)
            TRY(add_sides(g, corners, 3));
    }
    return status_ok;
}

static int add_quadrangles(gathering &g, const gathered_part &part, const face_role &role)
{
    for (int q = 1; q <= part.counts.quadrangles; q++) {
        int corners[4];
        const int to = g.quadrangles.count + 1;
        TRY(read_corners(g, part, mesh2cad_quadrangle, q, role.id, corners));
        TRY(orvel_mesh_set_quadrangle_vertices(g.mesh, to, corners));
        TRY(orvel_mesh_set_quadrangle_tag(
            g.mesh, to, role.imposed ? mesh2cad_ask(orvel_mesh_get_quadrangle_tag, part.mesh, q) : role.tag));
        TRY(orvel_mesh_set_quadrangle_required_property(
            g.mesh, to, mesh2cad_ask(orvel_mesh_get_quadrangle_required_property, part.mesh, q)));
        TRY(g.quadrangles.append(-q));
        TRY(g.imposed_quadrangles.append(role.imposed ? -q : 0));
        TRY(g.quadrangle_faces.append(role.face));
        if (role.imposed)
            TRY(add_sides(g, corners, 4));
    }
    return status_ok;
}

// ---- Edges and points of a face ----

// Gives a vertex the point id of an edge that ends there, unless the edge has none.
static void name_end(gathering &g, int vertex, int id)
{
    if (id != 0)
        g.hybrid.point_ids[vertex - 1] = id;
}

static int add_face_edge(gathering &g, const gathered_part &part, int face, orvel_cad_edge *given)
{
    int32_t tag = 0, count = 0, first = 0, last = 0, ridge = 0;
    const int32_t *points = nullptr;
    if (orvel_cad_edge_get_discrete_definition(given, &count, &points) != status_ok || count < 2)
        return refuse(g, "face", face, "an edge of it is not");
    if (std::any_of(points, points + count, [&](int p) { return p < 1 || p > part.counts.vertices; }))
        return refuse(g, "face", face, "an edge of it names a vertex that is not there");
    TRY(orvel_cad_edge_get_tag(given, &tag));
    TRY(orvel_cad_edge_get_extremities(given, &first, &last));
    TRY(orvel_cad_edge_query_property(given, 2, &ridge));
    for (int k = 1; k < count; k++) {
        const int_pair segment{part.base + points[k - 1], part.base + points[k]};
        int edge;
        TRY(add_edge(g, segment, tag, edge));
        TRY(orvel_mesh_set_edge_ridge_property(g.mesh, edge, ridge));
        TRY(g.edge_segments.append({segment, g.hybrid.discrete_edges.count}));
    }
    name_end(g, part.base + points[0], first);
    name_end(g, part.base + points[count - 1], last);
    return g.hybrid.discrete_edges.append(given);
}

static int add_face_point(gathering &g, const gathered_part &part, int face, orvel_cad_point *given)
{
    int32_t id = 0, tag = 0, vertex = 0;
    TRY(orvel_cad_point_get_id(given, &id));
    TRY(orvel_cad_point_get_tag(given, &tag));
    if (orvel_cad_point_get_discrete_definition(given, &vertex) != status_ok || vertex < 1 ||
        vertex > part.counts.vertices)
        return refuse(g, "face", face, "a point of it is no vertex of that");
    if (id)
        g.hybrid.point_ids[part.base + vertex - 1] = id;
    return orvel_mesh_set_vertex_tag(g.mesh, part.base + vertex, tag);
}

static int add_face(gathering &g, orvel_cad_face *face)
{
    int32_t is_mesh = 0, edges = 0, points = 0;
    orvel_mesh *uv_mesh = nullptr, *mesh = nullptr;
    face_role role;
    gathered_part part;
    TRY(orvel_cad_face_has_discrete_definition(face, &is_mesh));
    if (!is_mesh)
        return status_ok;
    role.face = face;
    TRY(orvel_cad_face_get_discrete_definition(face, &uv_mesh, &mesh));
    TRY(orvel_cad_face_get_id(face, &role.id));
    TRY(orvel_cad_face_get_tag(face, &role.tag));
    TRY(orvel_cad_face_geometry_is_imposed(face, &role.imposed));
    if (uv_mesh)
        mesh2cad_report(g.context, 0, "Mesh in the parametric space ignored\n", nullptr, 0);
    if (!mesh)
        return refuse(g, "face", role.id, "that is missing");
    TRY(add_vertices(g, mesh, part));
    TRY(add_triangles(g, part, role));
    TRY(add_quadrangles(g, part, role));
    TRY(orvel_cad_face_get_edge_count(face, &edges));
    for (int32_t i = 1; i <= edges; i++) {
        orvel_cad_edge *edge = nullptr;
        TRY(orvel_cad_face_get_edge(face, i, &edge));
        TRY(add_face_edge(g, part, role.id, edge));
    }
    TRY(orvel_cad_face_get_point_count(face, &points));
    for (int32_t i = 1; i <= points; i++) {
        orvel_cad_point *point = nullptr;
        TRY(orvel_cad_face_get_point(face, i, &point));
        TRY(add_face_point(g, part, role.id, point));
    }
    return status_ok;
}

// ---- Wires ----

static int add_wire(gathering &g, orvel_cad_wire *wire)
{
    int32_t is_mesh = 0, id = 0, tag = 0, first = 0, last = 0;
    orvel_mesh *mesh = nullptr;
    gathered_part part;
    TRY(orvel_cad_wire_has_discrete_definition(wire, &is_mesh));
    if (!is_mesh)
        return status_ok;
    TRY(orvel_cad_wire_get_discrete_definition(wire, &mesh));
    TRY(orvel_cad_wire_get_id(wire, &id));
    TRY(orvel_cad_wire_get_tag(wire, &tag));
    TRY(orvel_cad_wire_get_extremities(wire, &first, &last));
    TRY(add_vertices(g, mesh, part));
    for (int i = 1; i <= part.counts.edges; i++) {
        int32_t ends[corners_of_edge] = {};
        int edge;
        TRY(orvel_mesh_get_edge_vertices(mesh, i, ends));
        if (std::any_of(ends, ends + corners_of_edge, [&](int v) { return v < 1 || v > part.counts.vertices; }))
            return refuse(g, "wire", id, "an edge of that names a vertex that is not there");
        const int_pair segment{part.base + ends[0], part.base + ends[1]};
        TRY(add_edge(g, segment, tag, edge));
        TRY(g.wire_segments.append({segment, g.hybrid.discrete_wires.count}));
        if (i == 1)
            name_end(g, segment.a, first);
        if (i == part.counts.edges)
            name_end(g, segment.b, last);
    }
    return g.hybrid.discrete_wires.append(wire);
}

// ---- The whole ----

// Elements that must be kept have required sides, each once.
static int add_imposed_sides(gathering &g)
{
    pair_hash known;
    if (g.imposed_sides.empty())
        return status_ok;
    TRY(hash_resize(known, g.imposed_sides.count, 0));
    for (const int_pair side : g.imposed_sides) {
        const int before = known.count();
        int edge;
        TRY(hash_stored(hash_insert(known, side)));
        if (known.count() == before)
            continue;
        TRY(add_edge(g, side, 0, edge));
        TRY(orvel_mesh_set_edge_required_property(g.mesh, edge, 1));
    }
    return status_ok;
}

static int map_segments(const buffer<curve_segment> &segments, pair_map &map)
{
    TRY(hash_resize(map, std::max(segments.count, 1), segments.count));
    for (const curve_segment &s : segments)
        TRY(hash_stored(hash_set(map, s.vertices, s.curve)));
    return status_ok;
}

static int append_halves(gathering &g)
{
    for (int q = 0; q < g.quadrangles.count; q++)
        for (int half = 0; half < 2; half++) {
            TRY(g.hybrid.source_elements.append(g.quadrangles[q]));
            TRY(g.hybrid.imposed_elements.append(g.imposed_quadrangles[q]));
            TRY(g.hybrid.source_faces.append(g.quadrangle_faces[q]));
        }
    return status_ok;
}

static int gather(gathering &g, orvel_cad *cad)
{
    TRY(cad_visit_faces(cad, [&](orvel_cad_face *face) { return add_face(g, face); }));
    TRY(cad_visit_wires(cad, [&](orvel_cad_wire *wire) { return add_wire(g, wire); }));
    TRY(append_halves(g));
    TRY(add_imposed_sides(g));
    TRY(map_segments(g.edge_segments, g.hybrid.edge_segments));
    return map_segments(g.wire_segments, g.hybrid.wire_segments);
}

int hybrid_cad_gather_discrete(mesh2cad_context &context, orvel_cad *cad)
{
    orvel_mesh *mesh = orvel_mesh_new_in_memory(context.settings.context);
    if (!mesh)
        return status_no_memory;
    context.mesh = mesh;
    context.owns_mesh = true;
    gathering g{context, *context.hybrid, mesh, 0, {}, {}, {}, {}, {}, {}};
    TRY(gather(g, cad));
    if (!g.hybrid.source_vertices.empty())
        return status_ok;
    mesh2cad_report(context, 0, "No discrete definition in the hybrid CAD\n", nullptr, 0);
    orvel_mesh_delete(std::exchange(context.mesh, nullptr));
    return status_ok;
}
