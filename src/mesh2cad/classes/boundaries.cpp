// The borders of the classes, cut into chains of vertices. Each chain becomes a CAD edge, and the classes on both sides
// of it must cut it at the same places. So every corner is found first, over all classes, and only then are chains
// drawn: between two corners a line has no choice, and whoever walks it finds the same vertices.
#include "foundation/geometry.h"
#include "mesh2cad/classes/classify.h"
#include "mesh2cad/import/adjacency.h"

// Pairs of vertices, those of one class after those of another.
struct edge_groups {
    buffer<int_pair> edges;
    int_vector ends; // of each class in `edges`

    std::span<const int_pair> of(int i) const
    {
        const int first = i > 0 ? ends[i - 1] : 0;
        return {edges.data + first, static_cast<size_t>(ends[i] - first)};
    }
};

struct border_analysis {
    mesh2cad_context &context;
    buffer<mesh2cad_class *> classes;
    edge_groups borders;    // with the class on one side
    edge_groups features;   // feature edges with the class on both sides
    edge_groups seams;      // other edges along which the flattening cut the class open
    edge_groups flat_sides; // all of these in the flattened class, by its vertices
    int_vector count_at;    // by vertex; 0 between uses
};

static void make_corner(mesh2cad_context &context, int v)
{
    context.vertex(v).flags |= mesh2cad_vertex_corner;
}

// ---- What bounds a class ----

// How many members of a face's class have one of its sides, and whether the face is the first of them.
static int count_members_at(const mesh2cad_context &context, int face, int k, bool &is_first)
{
    const mesh2cad_side own{face, k};
    int members = 1;
    is_first = true;
    for (mesh2cad_side at = mesh2cad_next_side(context, own); at.face && at != own;
         at = mesh2cad_next_side(context, at))
        if (context.face(at.face).in_class == context.face(face).in_class) {
            members++;
            is_first = is_first && face < at.face;
        }
    return members;
}

static int add_flat_sides(border_analysis &a, const mesh2cad_class &c, int_pair edge)
{
    if (c.flat)
        for (const int_pair side : multimap_items(c.flat->edge_sides, edge))
            TRY(a.flat_sides.edges.append(side));
    return status_ok;
}

static int look_at_side(border_analysis &a, mesh2cad_class &c, int face, int k)
{
    mesh2cad_context &context = a.context;
    const mesh2cad_working_face &f = context.face(face);
    const int_pair edge = f.side(k);
    bool is_first = false;
    const bool inside = count_members_at(context, face, k, is_first) > 1;
    if (context.settings.parent && (!inside || f.ridge[k] || hash_value(context.edge_tags, edge)))
        TRY(hash_stored(hash_set(c.segment_faces, edge, face)));
    if (inside && !(f.ridge[k] && is_first))
        return status_ok;
    TRY((inside ? a.features : a.borders).edges.append(edge));
    return add_flat_sides(a, c, edge);
}

static int collect_seams(border_analysis &a, const mesh2cad_class &c)
{
    const pair_pair_multimap &sides = c.flat->edge_sides;
    for (int id = 1; id <= sides.keys.count(); id++) {
        const int_pair edge = sides.keys.key(id);
        if (multimap_count(sides, id) < 2 || hash_find(a.context.feature_edges, edge))
            continue;
        TRY(a.seams.edges.append(edge));
        TRY(add_flat_sides(a, c, edge));
    }
    return status_ok;
}

static int collect_borders(border_analysis &a, mesh2cad_class &c)
{
    if (a.context.settings.parent)
        TRY(hash_resize(c.segment_faces, c.faces.count, 0));
    for (const int f : c.faces)
        for (int k = 0; k < 3; k++)
            TRY(look_at_side(a, c, f, k));
    if (c.flat)
        TRY(collect_seams(a, c));
    for (edge_groups *groups : {&a.borders, &a.features, &a.seams, &a.flat_sides})
        TRY(groups->ends.append(groups->edges.count));
    return a.classes.append(&c);
}

// ---- Corners ----

static void count_ends(int_vector &count_at, std::span<const int_pair> edges)
{
    for (const int_pair &e : edges) {
        count_at[e.a]++;
        count_at[e.b]++;
    }
}

static void take_branches(border_analysis &a, std::span<const int_pair> edges)
{
    for (const int_pair &e : edges)
        for (const int v : {e.a, e.b}) {
            if (a.count_at[v] != 0 && a.count_at[v] != 2)
                make_corner(a.context, v);
            a.count_at[v] = 0;
        }
}

// Makes corners of the vertices where lines of edges end or branch.
static void mark_branches(border_analysis &a, std::span<const int_pair> edges, std::span<const int_pair> more = {})
{
    count_ends(a.count_at, edges);
    count_ends(a.count_at, more);
    take_branches(a, edges);
    take_branches(a, more);
}

// A missing tag differs from every tag.
static bool tags_differ(const mesh2cad_context &context, int_pair one, int_pair other)
{
    const int *a = hash_value(context.edge_tags, one), *b = hash_value(context.edge_tags, other);
    return a && b ? *a != *b : a != b;
}

// Whether a line turns too much at v, between its neighbours a and b, changes its tag, or is required on one side only.
// Lines that only part two flats run zigzag along the triangles: their turns say nothing.
static bool is_corner_between(const mesh2cad_context &context, int a, int v, int b)
{
    const auto is_feature = [&](int w) { return hash_find(context.feature_edges, {v, w}) > 0; };
    const double c = angle_cosine_3d(context.vertex(a).xyz, context.vertex(v).xyz, context.vertex(b).xyz);
    if (c >= std::cos(135 * mesh2cad_degree) && (is_feature(a) || is_feature(b)))
        return true;
    const auto is_required = [&](int w) { return hash_find(context.required_edges, {v, w}) > 0; };
    return is_required(a) != is_required(b) || (context.settings.respect_tags && tags_differ(context, {a, v}, {v, b}));
}

// Corners of the lines that all features and borders make together.
static int mark_line_corners(border_analysis &a)
{
    mesh2cad_context &context = a.context;
    buffer<int_pair> lines;
    TRY(lines.reserve_exact(context.feature_edges.count() + a.borders.edges.count));
    for (int id = 1; id <= context.feature_edges.count(); id++)
        TRY(lines.append(context.feature_edges.key(id)));
    mark_branches(a, {lines.data, static_cast<size_t>(lines.count)});
    for (const int_pair &e : a.borders.edges)
        TRY(lines.append(e));
    vertex_graph graph;
    TRY(vertex_graph_build(graph, context.vertices.count, {lines.data, static_cast<size_t>(lines.count)}));
    for (int v = 1; v <= context.vertices.count; v++) {
        const std::span<const int> next = graph.of(v);
        if (next.empty() || context.vertex(v).flags & mesh2cad_vertex_corner)
            continue;
        if (next.size() != 2 || is_corner_between(context, next[0], v, next[1]))
            make_corner(context, v);
    }
    return status_ok;
}

// Where the border of a flattened class ends, branches or turns back on itself.
static int mark_flat_corners(border_analysis &a, int i)
{
    const mesh2cad_class &c = *a.classes[i];
    if (!c.flat || a.flat_sides.of(i).empty())
        return status_ok;
    const mesh2cad_uv_mesh &face = c.flat->face->mesh;
    vertex_graph graph;
    TRY(vertex_graph_build(graph, face.vertices.count, a.flat_sides.of(i)));
    for (int v = 1; v <= face.vertices.count; v++) {
        const std::span<const int> next = graph.of(v);
        const auto direction = [&](int k) { return face.vertex(next[k]).uv - face.vertex(v).uv; };
        if (next.empty())
            continue;
        bool is_corner = next.size() != 2;
        if (!is_corner) {
            const vec2 to_a = direction(0), to_b = direction(1);
            const double norm2 = length2(to_a) * length2(to_b);
            is_corner = norm2 > 0 && dot(to_a, to_b) >= std::cos(20 * mesh2cad_degree) * std::sqrt(norm2);
        }
        if (is_corner)
            make_corner(a.context, face.vertex(v).vertex);
    }
    mark_branches(a, a.borders.of(i), a.seams.of(i));
    return status_ok;
}

static int mark_corners(border_analysis &a)
{
    for (int i = 0; i < a.classes.count; i++) {
        mark_branches(a, a.features.of(i));
        mark_branches(a, a.seams.of(i));
        mark_branches(a, a.features.of(i), a.seams.of(i)); // where they cross
    }
    TRY(mark_line_corners(a));
    for (int i = 0; i < a.classes.count; i++)
        TRY(mark_flat_corners(a, i));
    return status_ok;
}

// ---- Chains ----

struct border_link {
    int to = 0;
    int next = 0; // link of the same vertex, 0 after the last
    bool inside = false;
    bool used = false;
};

// The lines of one class at a time. Links come in pairs, one for each direction: 1 and 2, 3 and 4 ...
struct chain_search {
    mesh2cad_context &context;
    int_vector first_link; // by vertex
    buffer<border_link> links;
};

static int add_links(chain_search &search, std::span<const int_pair> edges, bool inside)
{
    for (const int_pair &e : edges)
        for (const int_pair from : {e, int_pair{e.b, e.a}}) {
            TRY(search.links.append({from.b, search.first_link[from.a], inside, false}));
            search.first_link[from.a] = search.links.count;
        }
    return status_ok;
}

// A link of v that is in no chain yet, and is from now on; null when there is none.
static const border_link *take_link(chain_search &search, int v)
{
    for (int id = search.first_link[v]; id; id = search.links[id - 1].next) {
        if (search.links[id - 1].used)
            continue;
        search.links[id - 1].used = search.links[(id - 1) ^ 1].used = true;
        return &search.links[id - 1];
    }
    return nullptr;
}

// Draws a chain from v, over its first link, to the next corner. The class beyond may have named its edge already.
static int draw_chain(chain_search &search, mesh2cad_class &c, int v, const border_link *link)
{
    mesh2cad_context &context = search.context;
    const int *known = hash_value(context.segment_edges, {v, link->to});
    mesh2cad_chain chain;
    chain.first = c.chain_vertices.count;
    chain.inside = link->inside;
    chain.edge_id = known ? *known : ++context.last_edge_id;
    TRY(c.chain_vertices.append(v));
    for (; link; link = context.vertex(v).flags & mesh2cad_vertex_corner ? nullptr : take_link(search, v)) {
        const int_pair segment{v, link->to};
        if (!known)
            TRY(hash_stored(hash_set(context.segment_edges, segment, chain.edge_id)));
        TRY(c.chain_vertices.append(segment.b));
        chain.feature = hash_find(context.feature_edges, segment);
        v = segment.b;
    }
    make_corner(context, v);
    chain.count = c.chain_vertices.count - chain.first;
    return c.chains.append(chain);
}

static int draw_chains_from(chain_search &search, mesh2cad_class &c, int v)
{
    while (const border_link *link = take_link(search, v)) {
        make_corner(search.context, v);
        TRY(draw_chain(search, c, v, link));
    }
    return status_ok;
}

// Chains begin at corners; what is left then are closed lines, which get one.
static int draw_chains(chain_search &search, mesh2cad_class &c, std::span<const int_pair> borders,
                       std::span<const int_pair> features)
{
    search.links.clear();
    TRY(add_links(search, borders, false));
    TRY(add_links(search, features, true));
    for (const bool at_corners : {true, false})
        for (const border_link &link : search.links)
            if (!at_corners || search.context.vertex(link.to).flags & mesh2cad_vertex_corner)
                TRY(draw_chains_from(search, c, link.to));
    for (const border_link &link : search.links)
        search.first_link[link.to] = 0;
    return status_ok;
}

// ---- The analysis ----

int mesh2cad_analyse_boundaries(mesh2cad_context &context)
{
    border_analysis a{context, {}, {}, {}, {}, {}, {}};
    TRY(a.count_at.resize(context.vertices.count + 1));
    for (const mesh2cad_working_face &f : context.faces)
        if (f.flags & mesh2cad_face_owns_class && f.in_class->type != mesh2cad_class_unfitted)
            TRY(collect_borders(a, *f.in_class));
    TRY(mark_corners(a));
    const int expected = std::max(a.borders.edges.count / 2 + context.feature_edges.count(), 2);
    TRY(hash_resize(context.segment_edges, expected, 0));
    chain_search search{context, {}, {}};
    TRY(search.first_link.resize(context.vertices.count + 1));
    for (int i = 0; i < a.classes.count; i++)
        TRY(draw_chains(search, *a.classes[i], a.borders.of(i), a.features.of(i)));
    return status_ok;
}
