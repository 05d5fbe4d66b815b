#include "mesh2cad/import/adjacency.h"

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
        for (int k = 0; k < 3 && !(f.flags & mesh2cad_face_dissolved); k++)
            first[smaller(f.side(k)) + 1]++;
    for (int v = 1; v <= vertices + 1; v++)
        first[v] += first[v - 1];
    buffer<int> next;
    TRY(next.copy_from(first));
    for (int f = 1; f <= context.faces.count; f++)
        for (int k = 0; k < 3 && !(context.face(f).flags & mesh2cad_face_dissolved); k++) {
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
    const mesh2cad_side own{face, side}, next = mesh2cad_next_side(context, own);
    return next.face != 0 && mesh2cad_next_side(context, next) == own;
}

// ---- Rings ----

static void set_next(mesh2cad_context &context, const mesh2cad_side &at, const mesh2cad_side &next)
{
    mesh2cad_working_face &f = context.face(at.face);
    f.neighbours[at.side] = next.face;
    f.neighbour_sides[at.side] = static_cast<uint8_t>(next.side);
}

static mesh2cad_side previous_side(const mesh2cad_context &context, const mesh2cad_side &at)
{
    mesh2cad_side before = mesh2cad_next_side(context, at);
    while (mesh2cad_next_side(context, before) != at)
        before = mesh2cad_next_side(context, before);
    return before;
}

void mesh2cad_leave_ring(mesh2cad_context &context, const mesh2cad_side &at)
{
    const mesh2cad_side after = mesh2cad_next_side(context, at);
    if (after.face == 0)
        return;
    const mesh2cad_side before = previous_side(context, at);
    set_next(context, before, before == after ? mesh2cad_side{} : after);
    set_next(context, at, {});
}

// A side that another face, or another corner of the same one, has from now on.
struct moved_side {
    mesh2cad_side to, before, after; // `to` stands between the two others; without neighbours these have no face
};

static moved_side move_side(const mesh2cad_context &context, const mesh2cad_side &from, const mesh2cad_side &to)
{
    const mesh2cad_side after = mesh2cad_next_side(context, from);
    return {to, after.face ? previous_side(context, from) : mesh2cad_side{}, after};
}

void mesh2cad_exchange_side(mesh2cad_context &context, const mesh2cad_side &first, const mesh2cad_side &second)
{
    mesh2cad_leave_ring(context, first);
    mesh2cad_leave_ring(context, second);
    // From f = (m, a, b), in any sense, and g = (o, a, b) to f = (o, a, m) and g = (o, m, b).
    mesh2cad_working_face &f = context.face(first.face), &g = context.face(second.face);
    const int m = f.vertices[first.side], o = g.vertices[second.side];
    const auto [a, b] = g.side(second.side);
    const moved_side moved[4] = {move_side(context, {first.face, f.corner_of(b)}, {first.face, 0}),    // (a, m)
                                 move_side(context, {second.face, g.corner_of(b)}, {first.face, 2}),   // (o, a)
                                 move_side(context, {first.face, f.corner_of(a)}, {second.face, 0}),   // (m, b)
                                 move_side(context, {second.face, g.corner_of(a)}, {second.face, 1})}; // (b, o)
    const int corners_of_f[3] = {o, a, m}, corners_of_g[3] = {o, m, b};
    std::copy(corners_of_f, corners_of_f + 3, f.vertices);
    std::copy(corners_of_g, corners_of_g + 3, g.vertices);
    f.tag = g.tag;
    for (const moved_side &side : moved) {
        set_next(context, side.to, side.after);
        if (side.before.face)
            set_next(context, side.before, side.to);
    }
    set_next(context, {first.face, 1}, {second.face, 2});
    set_next(context, {second.face, 2}, {first.face, 1});
}
