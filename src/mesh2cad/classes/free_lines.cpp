// The edges of the input that bound no face, as lines between the vertices where they must end.
#include "foundation/geometry.h"
#include "mesh2cad/classes/classify.h"

struct line_search {
    mesh2cad_context &context;
    buffer<bool> used; // by the place of a neighbour in the graph: the edge to it is in a line
};

static int tag_of(const mesh2cad_context &context, int_pair edge)
{
    const int *tag = hash_value(context.edge_tags, edge);
    return tag ? *tag : 0;
}

// Whether lines end at a vertex for a reason of their own.
static bool is_end(const mesh2cad_context &context, int v)
{
    constexpr double right_angle = -1e-6; // cosine; a little less, for rounding
    const std::span<const int> next = context.free_edges.of(v);
    if (next.size() != 2)
        return true;
    for (const int w : next)
        if (hash_find(context.required_edges, {v, w}))
            return true;
    if (context.settings.respect_tags && tag_of(context, {v, next[0]}) != tag_of(context, {v, next[1]}))
        return true;
    return angle_cosine_3d(context.vertex(next[0]).xyz, context.vertex(v).xyz, context.vertex(next[1]).xyz) >=
           right_angle;
}

static int mark_ends(mesh2cad_context &context)
{
    buffer<bool> on_face;
    TRY(on_face.resize(context.vertices.count + 1));
    for (const mesh2cad_working_face &f : context.faces)
        for (const int v : f.vertices)
            on_face[v] = true;
    for (int v = 1; v <= context.vertices.count; v++)
        if (context.free_edges.degree(v) > 0 && (on_face[v] || is_end(context, v)))
            context.vertex(v).flags |= mesh2cad_vertex_corner;
    return status_ok;
}

// The first neighbour of v to which no line leads yet, 0 when there is none. The edge is used from now on.
static int take_edge(line_search &search, int v)
{
    const vertex_graph &graph = search.context.free_edges;
    for (int i = graph.first[v]; i < graph.first[v + 1]; i++) {
        if (search.used[i])
            continue;
        const int w = graph.neighbours[i];
        int back = graph.first[w];
        while (graph.neighbours[back] != v)
            back++;
        search.used[i] = search.used[back] = true;
        return w;
    }
    return 0;
}

// Draws all lines that begin at a vertex, each up to the next corner.
static int draw_lines(line_search &search, int start)
{
    mesh2cad_context &context = search.context;
    int_vector &vertices = context.ridge_line_vertices;
    while (int w = take_edge(search, start)) {
        mesh2cad_ridge_line line;
        line.first = vertices.count;
        TRY(vertices.append(start));
        TRY(vertices.append(w));
        while (!(context.vertex(w).flags & mesh2cad_vertex_corner)) {
            w = take_edge(search, w);
            TRY(vertices.append(w));
        }
        line.count = vertices.count - line.first;
        TRY(context.ridge_lines.append(line));
    }
    return status_ok;
}

int mesh2cad_ridge_lines(mesh2cad_context &context)
{
    const int vertex_count = context.free_edges.vertex_count();
    if (vertex_count == 0)
        return status_ok;
    line_search search{context, {}};
    TRY(search.used.resize(context.free_edges.neighbours.count));
    TRY(mark_ends(context));
    for (int v = 1; v <= vertex_count; v++)
        if (context.vertex(v).flags & mesh2cad_vertex_corner)
            TRY(draw_lines(search, v));
    // Closed lines without a corner are left: the first vertex of each becomes one.
    for (int v = 1; v <= vertex_count; v++)
        if (!(context.vertex(v).flags & mesh2cad_vertex_corner) && context.free_edges.degree(v) > 0 &&
            !search.used[context.free_edges.first[v]]) {
            context.vertex(v).flags |= mesh2cad_vertex_corner;
            TRY(draw_lines(search, v));
        }
    return status_ok;
}
