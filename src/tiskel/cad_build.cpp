// A CAD with one face from a boundary that is a mesh of edges. The boundary is cut into chains at its corners; each
// chain becomes a CAD edge, with the vertices of the chain imposed on it. So the mesh keeps every one of them.
#include "foundation/int_vector.h"
#include "foundation/multimap.h"
#include "sizing/cad_properties.h"
#include "tiskel/tiskel.h"

// What a build works on, beside the session.
struct boundary_walk {
    const tiskel_session &session;
    tiskel_boundary &boundary;
    int_pair_multimap neighbours = {}; // of a vertex: (the other end, tag) of each edge that was not walked from here
    pair_hash internal_edges = {};
    int_vector corners = {};
    int next_corner = 0; // all before it are done, as are all vertices before `next_vertex`
    int next_vertex = 1;

    // The chain being built.
    buffer<vec2> uv = {};
    buffer<vec3> xyz = {};
    int first = 0, before_last = 0, last = 0; // vertices
    int tag = 0;                              // of its last edge

    tiskel_boundary_vertex &vertex(int id) { return boundary.vertices[id]; }
    bool done(int id) { return vertex(id).visits == vertex(id).degree; }
};

// The face's surface, in the order of arguments of the core library.
static int evaluate(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                    double dvv[3], void *data)
{
    const tiskel_session &session = *static_cast<const tiskel_session *>(data);
    return session.parameterisation(uv, xyz, du, dv, duu, dvv, duv, session.parameterisation_data);
}

// ---- Corners ----

static void see_tag(tiskel_boundary_vertex &vertex, int tag)
{
    if (tag == 0)
        return;
    if (vertex.chain_tag == 0)
        vertex.chain_tag = tag;
    else if (vertex.chain_tag != tag)
        vertex.corner = true;
}

static int add_edge(boundary_walk &walk, const tiskel_boundary_edge &edge)
{
    const auto [a, b] = edge.ends;
    if (a == b || multimap_find(walk.neighbours, a, {b, edge.tag}))
        return tiskel_refuse_boundary(walk.session);
    TRY(hash_stored(int_pair_multimap_insert(walk.neighbours, a, {b, edge.tag})));
    TRY(hash_stored(int_pair_multimap_insert(walk.neighbours, b, {a, edge.tag})));
    for (const int end : {a, b}) {
        see_tag(walk.vertex(end), edge.tag);
        walk.vertex(end).degree++;
    }
    return edge.internal ? hash_stored(hash_insert(walk.internal_edges, edge.ends)) : status_ok;
}

static int mark_corner(boundary_walk &walk, int id)
{
    walk.vertex(id).corner = true;
    return walk.corners.append(id);
}

static int find_corners(boundary_walk &walk)
{
    for (int i = 1; i < walk.boundary.vertices.count; i++) {
        if (walk.vertex(i).corner || walk.vertex(i).degree != 2)
            TRY(mark_corner(walk, i));
    }
    return walk.corners.empty() ? mark_corner(walk, 1) : status_ok;
}

static int prepare(boundary_walk &walk)
{
    const int vertices = walk.boundary.vertices.count - 1;
    const int buckets = std::max(walk.boundary.edges.count / 10, 2);
    TRY(hash_resize(walk.internal_edges, buckets, buckets));
    TRY(multimap_init(walk.neighbours, vertices, vertices, 2, 2));
    for (const tiskel_boundary_edge &edge : walk.boundary.edges)
        TRY(add_edge(walk, edge));
    return find_corners(walk);
}

// ---- Chains ----

// Where the next chain begins: at a corner, or on a loop that has none. 0 when all edges are walked.
static int next_start(boundary_walk &walk)
{
    for (; walk.next_corner < walk.corners.count; walk.next_corner++) {
        if (const int corner = walk.corners[walk.next_corner]; !walk.done(corner))
            return corner;
    }
    for (; walk.next_vertex < walk.boundary.vertices.count; walk.next_vertex++) {
        if (!walk.done(walk.next_vertex)) {
            walk.vertex(walk.next_vertex).corner = true;
            return walk.next_vertex;
        }
    }
    return 0;
}

static int append_point(boundary_walk &walk, int id)
{
    TRY(walk.uv.append(walk.vertex(id).uv));
    return walk.xyz.append(walk.vertex(id).xyz);
}

// The edge by which the chain leaves its last vertex: not back, nor to a vertex whose edges are all walked.
static int_pair choose_edge(boundary_walk &walk)
{
    int_pair chosen;
    for (const int_pair &edge : multimap_items(walk.neighbours, walk.last)) {
        chosen = edge;
        if (edge.a != walk.before_last && !walk.done(edge.a))
            break;
    }
    return chosen;
}

static int build_chain(boundary_walk &walk, int start)
{
    walk.uv.clear();
    walk.xyz.clear();
    walk.first = walk.before_last = walk.last = start;
    TRY(append_point(walk, start));
    do {
        const int_pair edge = choose_edge(walk);
        if (!edge.a)
            return tiskel_refuse_boundary(walk.session);
        multimap_remove(walk.neighbours, walk.last, edge);
        walk.vertex(walk.last).visits++;
        walk.vertex(edge.a).visits++;
        walk.before_last = walk.last;
        walk.last = edge.a;
        walk.tag = edge.b;
        TRY(append_point(walk, edge.a));
    } while (!walk.vertex(walk.last).corner);
    return status_ok;
}

// ---- CAD edges ----

static int impose_points(orvel_dcad *dcad, orvel_cad_edge *edge)
{
    int32_t count = 0;
    const double *t = nullptr, *uv = nullptr, *xyz = nullptr;
    orvel_dcad_edge_discretization *points = nullptr;
    TRY(orvel_cad_edge_get_support_vertices(edge, &count, &t, &uv, &xyz));
    TRY(orvel_dcad_get_edge_discretization(dcad, edge, &points));
    TRY(orvel_dcad_edge_discretization_set_vertex_count(points, count));
    for (int i = 0; i < count; i++)
        TRY(orvel_dcad_edge_discretization_set_vertex_coordinates(points, i + 1, t[i], uv + 2 * i, xyz + 3 * i));
    return orvel_dcad_edge_discretization_set_property(points, dcad_required);
}

static int make_edge(const boundary_walk &walk, orvel_cad_face *face, orvel_dcad *dcad, int id)
{
    orvel_cad_edge *edge =
        orvel_cad_edge_new_newton1(face, id, walk.uv.count, walk.uv.data->data(), walk.xyz.data->data());
    if (!edge)
        return status_no_memory;
    TRY(orvel_cad_edge_set_tag(edge, walk.tag));
    TRY(orvel_cad_edge_set_extremities(edge, walk.first, walk.last));
    TRY(orvel_cad_edge_set_uv_extremities(edge, walk.first, walk.last));
    TRY(orvel_cad_edge_set_property(edge, cad_edge_required));
    if (hash_find(walk.internal_edges, {walk.before_last, walk.last}))
        TRY(orvel_cad_edge_set_property(edge, cad_edge_internal));
    return impose_points(dcad, edge);
}

int tiskel_build_cad(tiskel_session &session)
{
    boundary_walk walk{session, session.boundary};
    session.cad = orvel_cad_new(session.context);
    session.dcad = orvel_dcad_new(session.cad);
    orvel_cad_face *face = orvel_cad_face_new(session.cad, 1, evaluate, &session);
    if (!session.cad || !session.dcad || !face)
        return status_no_memory;
    TRY(prepare(walk));
    int id = 0;
    while (const int start = next_start(walk)) {
        TRY(build_chain(walk, start));
        TRY(make_edge(walk, face, session.dcad, ++id));
    }
    return status_ok;
}
