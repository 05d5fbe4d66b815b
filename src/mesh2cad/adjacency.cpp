#include "mesh2cad/adjacency.h"

#include "foundation/geometry.h"
#include "mesh2cad/ridges.h"

// ---- Neighbours ----

// A side of a face, listed at the smaller of its two vertices.
struct side_use {
    int other = 0; // vertex
    int face = 0, side = 0;
};

// All sides, those of each vertex together and ordered by their other vertex; `first` is indexed as in a vertex_graph.
static int list_sides(const mesh2cad_context &context, buffer<int> &first, buffer<side_use> &sides)
{
    const int vertices = context.vertices.count;
    if (context.faces.count > INT32_MAX / 3)
        return status_no_memory;
    TRY(first.resize(vertices + 2));
    TRY(sides.resize(3 * context.faces.count));
    const auto smaller = [](const int_pair &side) { return std::min(side.a, side.b); };
    for (const mesh2cad_working_face &f : context.faces)
        for (int k = 0; k < 3; k++)
            first[smaller(f.side(k)) + 1]++;
    for (int v = 1; v <= vertices + 1; v++)
        first[v] += first[v - 1];
    buffer<int> next;
    TRY(next.copy_from(first));
    for (int f = 1; f <= context.faces.count; f++)
        for (int k = 0; k < 3; k++) {
            const int_pair side = context.face(f).side(k);
            sides[next[smaller(side)]++] = {std::max(side.a, side.b), f, k};
        }
    for (int v = 1; v <= vertices; v++)
        std::sort(sides.begin() + first[v], sides.begin() + first[v + 1], [](const side_use &a, const side_use &b) {
            return a.other != b.other ? a.other < b.other : a.face < b.face;
        });
    return status_ok;
}

// Joins the faces round one side, each with the next one.
static void link(mesh2cad_context &context, const side_use *uses, int count)
{
    for (int i = 0; i < count; i++) {
        const side_use &next = uses[(i + 1) % count];
        mesh2cad_working_face &f = context.face(uses[i].face);
        f.neighbours[uses[i].side] = count > 1 ? next.face : 0;
        f.neighbour_sides[uses[i].side] = static_cast<uint8_t>(next.side);
    }
}

int mesh2cad_face_adjacency(mesh2cad_context &context)
{
    buffer<int> first;
    buffer<side_use> sides;
    TRY(list_sides(context, first, sides));
    context.non_manifold = false;
    for (int v = 1; v <= context.vertices.count; v++)
        for (int i = first[v], end; i < first[v + 1]; i = end) {
            for (end = i + 1; end < first[v + 1] && sides[end].other == sides[i].other;)
                end++;
            link(context, &sides[i], end - i);
            context.non_manifold = context.non_manifold || end - i > 2;
        }
    if (context.non_manifold)
        mesh2cad_trace(context, 30, "non manifold geometry detected\n");
    return status_ok;
}

bool mesh2cad_side_is_manifold(const mesh2cad_context &context, int face, int side)
{
    const mesh2cad_working_face &f = context.face(face);
    const int g = f.neighbours[side];
    const int back = f.neighbour_sides[side];
    return g != 0 && context.face(g).neighbours[back] == face && context.face(g).neighbour_sides[back] == side;
}

// ---- Needles ----

static double quality_of(const mesh2cad_context &context, int a, int b, int c)
{
    return triangle_shape_quality(context.vertex(a).xyz, context.vertex(b).xyz, context.vertex(c).xyz);
}

static double quality_of(const mesh2cad_context &context, const mesh2cad_working_face &f)
{
    return quality_of(context, f.vertices[0], f.vertices[1], f.vertices[2]);
}

static double side_length2(const mesh2cad_context &context, const mesh2cad_working_face &f, int k)
{
    const int_pair side = f.side(k);
    return length2(context.vertex(side.b).xyz - context.vertex(side.a).xyz);
}

static int longest_side(const mesh2cad_context &context, const mesh2cad_working_face &f)
{
    int longest = 0;
    for (int k = 1; k < 3; k++)
        if (side_length2(context, f, k) > side_length2(context, f, longest))
            longest = k;
    return longest;
}

// An edge of the input that is divided stays one in both parts. False for one that must stay whole.
static int divide_edge(mesh2cad_context &context, int_pair edge, int m, bool &divided)
{
    divided = !hash_find<same_members>(context.required_edges, edge);
    const int *number = pair_map_find(context.edge_numbers, edge);
    if (!divided || !number)
        return status_ok;
    const int n = *number;
    const int *tag = pair_map_find(context.edge_tags, edge);
    const int t = tag ? *tag : 0;
    const bool ridge = hash_find<same_members>(context.input_ridges, edge);
    for (const int_pair part : {int_pair{edge.a, m}, int_pair{m, edge.b}}) {
        if (pair_map_find(context.edge_numbers, part))
            continue;
        TRY(hash_stored(pair_map_set(context.edge_numbers, part, n)));
        if (t)
            TRY(hash_stored(pair_map_set(context.edge_tags, part, t)));
        if (ridge)
            TRY(hash_stored(pair_hash_insert_unordered(context.input_ridges, part)));
    }
    hash_remove<same_members>(context.edge_numbers, edge);
    hash_remove<same_members>(context.edge_tags, edge);
    hash_remove<same_members>(context.input_ridges, edge);
    return status_ok;
}

// Whether two faces are better after their common side (p, q), longest in the first one, was replaced by (m, o). Lines
// of needles get shorter ones; else the worse of the two must gain, so that no exchange is undone later.
static bool exchange_helps(const mesh2cad_context &context, const mesh2cad_working_face &f, int k,
                           const mesh2cad_working_face &g, int back)
{
    const int m = f.vertices[k], o = g.vertices[back];
    const int_pair side = g.side(back);
    if (m == o)
        return false;
    if (quality_of(context, g) > mesh2cad_needle_quality) {
        const double step2 = length2(context.vertex(o).xyz - context.vertex(m).xyz);
        return longest_side(context, g) == back && step2 < side_length2(context, f, k);
    }
    const double worst = std::max(quality_of(context, o, side.a, m), quality_of(context, o, m, side.b));
    return worst < quality_of(context, f);
}

// Both faces keep the sense and the tag of the one that has an area.
static int dissolve(mesh2cad_context &context, int needle, int_vector &changed_in, int round, bool &changed)
{
    mesh2cad_working_face &f = context.face(needle);
    if (f.flags & mesh2cad_face_required || changed_in[needle] == round ||
        quality_of(context, f) <= mesh2cad_needle_quality)
        return status_ok;
    const int k = longest_side(context, f), beyond = f.neighbours[k], back = f.neighbour_sides[k];
    if (!mesh2cad_side_is_manifold(context, needle, k) || changed_in[beyond] == round)
        return status_ok;
    mesh2cad_working_face &g = context.face(beyond);
    if (g.flags & mesh2cad_face_required || !exchange_helps(context, f, k, g, back))
        return status_ok;
    const int m = f.vertices[k], o = g.vertices[back];
    const int_pair side = g.side(back);
    bool divided = false;
    TRY(divide_edge(context, side, m, divided));
    if (!divided)
        return status_ok;
    const auto become = [](mesh2cad_working_face &face, int a, int b, int c) {
        face.vertices[0] = a;
        face.vertices[1] = b;
        face.vertices[2] = c;
    };
    become(f, o, side.a, m);
    become(g, o, m, side.b);
    f.tag = g.tag;
    changed_in[needle] = changed_in[beyond] = round;
    changed = true;
    return status_ok;
}

int mesh2cad_dissolve_needles(mesh2cad_context &context)
{
    int_vector changed_in; // round in which a face was changed: its neighbours are not known then
    TRY(changed_in.resize(context.faces.count + 1));
    bool changed = true;
    for (int round = 1; changed; round++) {
        changed = false;
        for (int f = 1; f <= context.faces.count; f++)
            TRY(dissolve(context, f, changed_in, round, changed));
        if (changed)
            TRY(mesh2cad_face_adjacency(context));
    }
    return status_ok;
}
