// CAD edges along the chains of a class, and along the seams where its flattening was cut open. Every face gets its own
// edge objects, in its own parameter plane; edges of two faces with one id are one curve.
#include "mesh2cad/cad/build.h"
#include "mesh2cad/hybrid/hybrid.h"
#include "mesh2cad/parent.h"
#include "sizing/cad_properties.h"

constexpr int message_null_length = -5105;

// The points of an edge: vertices of the working mesh with their places.
struct edge_points {
    int_vector vertices;
    buffer<vec2> uv;
    buffer<vec3> xyz;
    int first_corner = 0, last_corner = 0; // numbers of the ends in the parameter plane

    int count() const { return vertices.count; }
    void clear() { vertices.count = uv.count = xyz.count = 0; }
    int append(int vertex, const vec2 &place, const vec3 &position)
    {
        TRY(vertices.append(vertex));
        TRY(uv.append(place));
        return xyz.append(position);
    }
};

// What an edge is like, beside its points.
struct edge_role {
    int id = 0;
    bool feature = false, inside = false, ridge = false;
};

struct edge_build {
    mesh2cad_context &context;
    orvel_dcad *dcad;
    orvel_cad_face *face;
    mesh2cad_class &c;
    edge_points points;
};

// ---- Where an edge comes from ----

// The points of an edge with the edges of the parent that they lie on. A point where one of these ends, or turns back,
// is there twice: with the old one, then with the new one.
struct point_origins {
    buffer<vec2> uv;
    buffer<vec3> xyz;
    buffer<orvel_cad_edge *> edges;
    buffer<double> t;

    // Takes the point that lies a part of the way along the segment up to point i.
    int append(const edge_points &from, int i, double part, orvel_cad_edge *edge, double at)
    {
        TRY(uv.append((1 - part) * from.uv[i - 1] + part * from.uv[i]));
        TRY(xyz.append((1 - part) * from.xyz[i - 1] + part * from.xyz[i]));
        TRY(edges.append(edge));
        return t.append(at);
    }
};

static int find_origins(const edge_build &build, point_origins &found)
{
    const edge_points &p = build.points;
    const mesh2cad_parent &parent = *build.context.settings.parent;
    buffer<mesh2cad_segment_origin> origins;
    for (int i = 1; i < p.count(); i++) {
        origins.clear();
        TRY(parent.locate_segment(build.context, build.c, {p.vertices[i - 1], p.vertices[i]}, origins));
        double begin = 0;
        for (const mesh2cad_segment_origin &origin : origins) {
            const int last = found.t.count - 1;
            const bool goes_on = last > 0 && found.edges[last] == origin.edge &&
                                 (origin.t[1] - found.t[last]) * (found.t[last] - found.t[last - 1]) > 0;
            if (!goes_on)
                TRY(found.append(p, i, begin, origin.edge, origin.t[0]));
            TRY(found.append(p, i, origin.end, origin.edge, origin.t[1]));
            begin = origin.end;
        }
    }
    return status_ok;
}

// ---- One edge ----

static int refuse_null_length(const mesh2cad_context &context, int first, int last)
{
    const int data[2] = {mesh2cad_input_vertex(context, first), mesh2cad_input_vertex(context, last)};
    char text[128];
    format_text(text, "Invalid input mesh : the edge %ld - %ld has a null length.\n", data[0], data[1]);
    mesh2cad_report(context, message_null_length, text, data, 2);
    return status_error;
}

// Imposes the points of an edge as its only ones.
static int fix_points(const edge_build &build, orvel_cad_edge *edge)
{
    orvel_dcad_edge_discretization *given = nullptr;
    const edge_points &p = build.points;
    double t = 0, last = 0; // the length in the parameter plane
    TRY(orvel_dcad_get_edge_discretization(build.dcad, edge, &given));
    TRY(orvel_dcad_edge_discretization_set_vertex_count(given, p.count()));
    TRY(orvel_cad_edge_get_range(edge, &t, &last));
    for (int i = 0; i < p.count(); i++) {
        t = i + 1 == p.count() ? last : t + (i > 0 ? length(p.uv[i] - p.uv[i - 1]) : 0);
        TRY(orvel_dcad_edge_discretization_set_vertex_coordinates(given, i + 1, t, p.uv[i].data(), p.xyz[i].data()));
        TRY(orvel_dcad_edge_discretization_set_vertex_tag(given, i + 1, build.context.vertex(p.vertices[i]).tag));
    }
    TRY(orvel_dcad_edge_discretization_set_property(given, dcad_required));
    return build.context.hybrid ? status_ok : orvel_cad_edge_set_property(edge, cad_edge_required);
}

static int set_ends(const edge_build &build, orvel_cad_edge *edge)
{
    mesh2cad_context &context = build.context;
    const edge_points &p = build.points;
    const int first = p.vertices[0], last = p.vertices.back();
    const mesh2cad_working_vertex &a = context.vertex(first), &b = context.vertex(last);
    const auto flag = [](const mesh2cad_working_vertex &v, uint32_t bit) { return v.flags & bit ? 1 : 0; };
    TRY(orvel_cad_edge_set_extremities(edge, first, last));
    TRY(orvel_cad_edge_set_uv_extremities(edge, p.first_corner, p.last_corner));
    TRY(orvel_cad_edge_set_extremities_tag(edge, a.tag, b.tag));
    TRY(orvel_cad_edge_set_extremities_required_property(edge, flag(a, mesh2cad_vertex_required),
                                                         flag(b, mesh2cad_vertex_required)));
    TRY(orvel_cad_edge_set_extremities_corner_property(edge, flag(a, mesh2cad_vertex_corner_property),
                                                       flag(b, mesh2cad_vertex_corner_property)));
    TRY(mesh2cad_attach(context, first));
    return mesh2cad_attach(context, last);
}

static int new_edge(const edge_build &build, int id, orvel_cad_edge *&edge)
{
    if (!build.context.settings.parent) {
        const edge_points &p = build.points;
        edge = orvel_cad_edge_new_newton1(build.face, id, p.count(), p.uv.data->data(), p.xyz.data->data());
    } else {
        point_origins found;
        TRY(find_origins(build, found));
        edge = orvel_cad_edge_new_newton1_with_ea(build.face, id, found.t.count, found.uv.data->data(),
                                                  found.xyz.data->data(), found.edges.data, found.t.data);
    }
    return edge ? status_ok : status_no_memory;
}

int mesh2cad_line_tag(mesh2cad_context &context, std::span<const int> line, int &tag)
{
    tag = 0;
    for (size_t i = 1; i < line.size(); i++) {
        const int *own = hash_value(context.edge_tags, {line[i - 1], line[i]});
        if (!own || (i > 1 && *own != tag)) {
            tag = 0;
            return status_ok;
        }
        tag = *own;
    }
    for (size_t i = 1; i < line.size(); i++)
        TRY(hash_stored(hash_insert(context.kept_tags, {line[i - 1], line[i]})));
    return status_ok;
}

static int make_edge(const edge_build &build, const edge_role &role)
{
    mesh2cad_context &context = build.context;
    const edge_points &p = build.points;
    const std::span<const int> vertices{p.vertices.data, static_cast<size_t>(p.count())};
    const int_pair ends{vertices.front(), vertices.back()};
    int tag = 0;
    if (p.count() == 2 && length2(p.xyz[1] - p.xyz[0]) == 0)
        return refuse_null_length(context, ends.a, ends.b);
    orvel_cad_edge *edge = nullptr;
    TRY(new_edge(build, role.id, edge));
    if (!role.feature)
        TRY(orvel_cad_edge_set_property(edge, cad_edge_free));
    if (role.ridge)
        TRY(orvel_cad_edge_set_property(edge, cad_edge_ridge));
    if (role.inside)
        TRY(orvel_cad_edge_set_property(edge, cad_edge_internal));
    if (hash_find(context.required_edges, {vertices[0], vertices[1]}))
        TRY(fix_points(build, edge));
    if (hash_find(context.required_face_sides, ends))
        TRY(orvel_cad_edge_set_property(edge, cad_edge_required));
    TRY(mesh2cad_line_tag(context, vertices, tag));
    TRY(orvel_cad_edge_set_tag(edge, tag));
    TRY(set_ends(build, edge));
    return hybrid_cad_name_edge(context, edge, role.id, vertices);
}

// ---- Chains ----

// The flattened side of an edge, from a to b.
static int_pair flat_side(const mesh2cad_planar_mesh &flat, int a, int b)
{
    const int_pair side = *multimap_items(flat.edge_sides, {a, b});
    return flat.face->mesh.vertex(side.a).vertex == a ? side : int_pair{side.b, side.a};
}

static int place_in_plane(edge_build &build, std::span<const int> chain)
{
    edge_points &p = build.points;
    for (const int v : chain) {
        const vec3 &position = build.context.vertex(v).xyz;
        TRY(p.append(v, build.c.plane.uv(position), position));
    }
    p.first_corner = chain.front();
    p.last_corner = chain.back();
    return status_ok;
}

static int place_in_flat(edge_build &build, std::span<const int> chain)
{
    const mesh2cad_planar_mesh &flat = *build.c.flat;
    edge_points &p = build.points;
    for (size_t i = 0; i < chain.size(); i++) {
        const int corner = i == 0 ? flat_side(flat, chain[0], chain[1]).a : flat_side(flat, chain[i - 1], chain[i]).b;
        const mesh2cad_discrete_vertex &at = flat.face->mesh.vertex(corner);
        TRY(p.append(chain[i], at.uv, at.xyz));
        (i == 0 ? p.first_corner : p.last_corner) = corner;
    }
    return status_ok;
}

// Chains that the flattening cut open are left to the seams.
static bool is_seam(const mesh2cad_planar_mesh &flat, int_pair segment)
{
    return multimap_count(flat.edge_sides, multimap_key_id(flat.edge_sides, segment)) > 1;
}

static int make_chain_edge(edge_build &build, const mesh2cad_chain &chain)
{
    const mesh2cad_context &context = build.context;
    const mesh2cad_class &c = build.c;
    const std::span<const int> vertices{c.chain_vertices.data + chain.first, static_cast<size_t>(chain.count)};
    const int_pair last{vertices[vertices.size() - 2], vertices.back()};
    if (c.flat && is_seam(*c.flat, {vertices[0], vertices[1]}))
        return status_ok;
    build.points.clear();
    TRY(c.flat ? place_in_flat(build, vertices) : place_in_plane(build, vertices));
    edge_role role;
    role.id = chain.edge_id;
    role.feature = chain.feature;
    role.inside = chain.inside;
    role.ridge = hash_find(context.input_ridges, last);
    return make_edge(build, role);
}

// ---- Seams ----

// The flattened sides of a cut, each a link between two flattened vertices. Links come in pairs, one for each
// direction.
struct seam_link {
    int to = 0;
    int next = 0; // link of the same vertex, counted from 1; 0 after the last
    bool used = false;
};

struct seam_search {
    edge_build &build;
    int_vector first_link; // by flattened vertex
    buffer<seam_link> links;

    const mesh2cad_discrete_vertex &at(int corner) const { return build.c.flat->face->mesh.vertex(corner); }
};

static int collect_seams(seam_search &search)
{
    const pair_pair_multimap &sides = search.build.c.flat->edge_sides;
    TRY(search.first_link.resize(search.build.c.flat->face->mesh.vertices.count + 1));
    for (int id = 1; id <= sides.keys.count(); id++) {
        if (multimap_count(sides, id) < 2)
            continue;
        for (const int_pair side : multimap_items_of_id(sides, id))
            for (const int_pair from : {side, int_pair{side.b, side.a}}) {
                TRY(search.links.append({from.b, search.first_link[from.a], false}));
                search.first_link[from.a] = search.links.count;
            }
    }
    return status_ok;
}

// The next flattened vertex along a seam, 0 at its end. The way back over the other bank of the cut is no way on.
static int take_seam_link(seam_search &search, int corner, int previous_vertex)
{
    for (int id = search.first_link[corner]; id; id = search.links[id - 1].next) {
        seam_link &link = search.links[id - 1];
        if (link.used || search.at(link.to).vertex == previous_vertex)
            continue;
        link.used = search.links[(id - 1) ^ 1].used = true;
        return link.to;
    }
    return 0;
}

// The id of the CAD edge along a segment: both banks of a cut get the same.
static int seam_edge_id(mesh2cad_context &context, int_pair segment)
{
    const int *known = hash_value(context.segment_edges, segment);
    return known ? *known : ++context.last_edge_id;
}

// Draws a seam from a flattened vertex to the next corner, and makes its edge. `made` is false when none begins there.
static int make_seam_edge(seam_search &search, int corner, bool &made)
{
    mesh2cad_context &context = search.build.context;
    edge_points &p = search.build.points;
    edge_role role;
    p.clear();
    TRY(p.append(search.at(corner).vertex, search.at(corner).uv, search.at(corner).xyz));
    p.first_corner = corner;
    int previous = 0;
    while (const int next = take_seam_link(search, corner, previous)) {
        const int_pair segment{search.at(corner).vertex, search.at(next).vertex};
        if (p.count() == 1)
            role.id = seam_edge_id(context, segment);
        TRY(hash_stored(hash_set(context.segment_edges, segment, role.id)));
        role.ridge = role.ridge || hash_find(context.input_ridges, segment);
        role.feature = hash_find(context.feature_edges, segment);
        TRY(p.append(segment.b, search.at(next).uv, search.at(next).xyz));
        p.last_corner = corner = next;
        previous = segment.a;
        if (context.vertex(segment.b).flags & mesh2cad_vertex_corner)
            break;
    }
    made = p.count() > 1;
    return made ? make_edge(search.build, role) : status_ok;
}

static int make_seam_edges(edge_build &build)
{
    seam_search search{build, {}, {}};
    TRY(collect_seams(search));
    if (search.links.empty())
        return status_ok;
    for (const bool at_corners : {true, false}) // then closed seams, which have none
        for (int corner = 1; corner < search.first_link.count; corner++) {
            bool made = !at_corners || build.context.vertex(search.at(corner).vertex).flags & mesh2cad_vertex_corner;
            while (made)
                TRY(make_seam_edge(search, corner, made));
        }
    return status_ok;
}

int mesh2cad_edges_new(mesh2cad_context &context, orvel_dcad *dcad, orvel_cad_face *face, mesh2cad_class &c)
{
    edge_build build{context, dcad, face, c, {}};
    for (const mesh2cad_chain &chain : c.chains)
        TRY(make_chain_edge(build, chain));
    return c.flat ? make_seam_edges(build) : status_ok;
}

// ---- Wires ----

// Imposes the two ends of a wire as its only points.
static int fix_ends(const mesh2cad_context &context, orvel_dcad *dcad, orvel_cad_wire *wire, const int vertices[2])
{
    orvel_dcad_wire_discretization *given = nullptr;
    int32_t count = 0;
    const double *t = nullptr, *xyz = nullptr;
    TRY(orvel_cad_wire_get_support_vertices(wire, &count, &t, &xyz));
    TRY(orvel_dcad_get_wire_discretization(dcad, wire, &given));
    TRY(orvel_dcad_wire_discretization_set_vertex_count(given, 2));
    for (int i = 0; i < 2; i++) {
        const mesh2cad_working_vertex &v = context.vertex(vertices[i]);
        TRY(orvel_dcad_wire_discretization_set_vertex_coordinates(given, i + 1, t[i], v.xyz.data()));
        TRY(orvel_dcad_wire_discretization_set_vertex_tag(given, i + 1, v.tag));
    }
    return orvel_dcad_wire_discretization_set_property(given, dcad_required);
}

int mesh2cad_wire_new(mesh2cad_context &context, orvel_cad *cad, orvel_dcad *dcad, mesh2cad_ridge_line &line)
{
    const std::span<const int> vertices{context.ridge_line_vertices.data + line.first, static_cast<size_t>(line.count)};
    const int first = vertices.front(), last = vertices.back();
    int tag = 0;
    buffer<vec3> points;
    TRY(points.reserve_exact(line.count));
    for (const int v : vertices)
        TRY(points.append(context.vertex(v).xyz));
    orvel_cad_wire *wire = orvel_cad_wire_new_newton1(cad, line.wire_id, line.count, points.data->data());
    if (!wire)
        return status_no_memory;
    TRY(orvel_cad_wire_set_extremities(wire, first, last));
    TRY(mesh2cad_line_tag(context, vertices, tag));
    TRY(orvel_cad_wire_set_tag(wire, tag));
    TRY(orvel_cad_wire_set_extremities_tag(wire, context.vertex(first).tag, context.vertex(last).tag));
    if (line.count == 2 && hash_find(context.required_edges, {first, last}))
        TRY(fix_ends(context, dcad, wire, vertices.data()));
    return hybrid_cad_name_wire(context, wire, line.wire_id, vertices);
}
