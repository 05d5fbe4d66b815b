// Triangles without area, whose corners are on one line, join sides that were divided differently. They would become no
// CAD faces, and what they join would be open.
#include "mesh2cad/needles.h"

#include "foundation/geometry.h"
#include "mesh2cad/adjacency.h"
#include "mesh2cad/ridges.h"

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
    divided = !hash_find(context.required_edges, edge);
    const int *number = pair_map_find(context.edge_numbers, edge);
    if (!divided || !number)
        return status_ok;
    const int n = *number;
    const int *tag = pair_map_find(context.edge_tags, edge);
    const int t = tag ? *tag : 0;
    const bool ridge = hash_find(context.input_ridges, edge);
    for (const int_pair part : {int_pair{edge.a, m}, int_pair{m, edge.b}}) {
        if (pair_map_find(context.edge_numbers, part))
            continue;
        TRY(hash_stored(pair_map_set(context.edge_numbers, part, n)));
        if (t)
            TRY(hash_stored(pair_map_set(context.edge_tags, part, t)));
        if (ridge)
            TRY(hash_stored(pair_hash_insert_unordered(context.input_ridges, part)));
    }
    hash_remove(context.edge_numbers, edge);
    hash_remove(context.edge_tags, edge);
    hash_remove(context.input_ridges, edge);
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

// A side of a face, and where it is in the ring of those that lie on one edge.
struct side_place {
    int face = 0, side = 0;

    bool operator==(const side_place &) const = default;
};

static side_place next_in_ring(const mesh2cad_context &context, const side_place &at)
{
    const mesh2cad_working_face &f = context.face(at.face);
    return {f.neighbours[at.side], f.neighbour_sides[at.side]};
}

static void set_next(mesh2cad_context &context, const side_place &at, const side_place &next)
{
    mesh2cad_working_face &f = context.face(at.face);
    f.neighbours[at.side] = next.face;
    f.neighbour_sides[at.side] = static_cast<uint8_t>(next.side);
}

// A side that another face, or another corner of the same one, has from now on.
struct moved_side {
    side_place to, before, after; // `to` stands between the two others; without neighbours these are 0
};

static moved_side move_side(const mesh2cad_context &context, const side_place &from, const side_place &to)
{
    moved_side moved{to, {}, next_in_ring(context, from)};
    if (moved.after.face == 0)
        return moved;
    moved.before = moved.after;
    while (next_in_ring(context, moved.before) != from)
        moved.before = next_in_ring(context, moved.before);
    return moved;
}

// Replaces the common side (a, b) of f = (m, ., .) and g = (o, a, b) by (m, o). Both faces keep the sense and the tag of
// g, which has an area.
static void exchange(mesh2cad_context &context, int f_id, int k, int g_id, int back)
{
    mesh2cad_working_face &f = context.face(f_id), &g = context.face(g_id);
    const int m = f.vertices[k], o = g.vertices[back];
    const auto [a, b] = g.side(back);
    const int next = (k + 1) % 3, last = (k + 2) % 3;
    const int to_a = f.vertices[next] == b ? next : last; // side (m, a), opposite b
    const moved_side moved[4] = {move_side(context, {f_id, to_a}, {f_id, 0}),
                                 move_side(context, {g_id, (back + 2) % 3}, {f_id, 2}),
                                 move_side(context, {f_id, to_a == next ? last : next}, {g_id, 0}),
                                 move_side(context, {g_id, (back + 1) % 3}, {g_id, 1})};
    const int corners_of_f[3] = {o, a, m}, corners_of_g[3] = {o, m, b};
    std::copy(corners_of_f, corners_of_f + 3, f.vertices);
    std::copy(corners_of_g, corners_of_g + 3, g.vertices);
    f.tag = g.tag;
    for (const moved_side &side : moved) {
        set_next(context, side.to, side.after);
        if (side.before.face)
            set_next(context, side.before, side.to);
    }
    set_next(context, {f_id, 1}, {g_id, 2});
    set_next(context, {g_id, 2}, {f_id, 1});
}

static bool is_needle(const mesh2cad_context &context, int face)
{
    return quality_of(context, context.face(face)) > mesh2cad_needle_quality;
}

static int note_needles_around(const mesh2cad_context &context, int face, int_vector &needles)
{
    if (is_needle(context, face))
        TRY(needles.append(face));
    for (const int beyond : context.face(face).neighbours)
        if (beyond && is_needle(context, beyond))
            TRY(needles.append(beyond));
    return status_ok;
}

// Dissolves a needle where it can be; then those around it, and what is left of it, are to be looked at again.
static int dissolve(mesh2cad_context &context, int needle, int_vector &needles, bool &changed)
{
    const mesh2cad_working_face &f = context.face(needle);
    if (f.flags & mesh2cad_face_required || !is_needle(context, needle))
        return status_ok;
    const int k = longest_side(context, f), beyond = f.neighbours[k], back = f.neighbour_sides[k];
    if (!mesh2cad_side_is_manifold(context, needle, k))
        return status_ok;
    const mesh2cad_working_face &g = context.face(beyond);
    if (g.flags & mesh2cad_face_required || !exchange_helps(context, f, k, g, back))
        return status_ok;
    bool divided = false;
    TRY(divide_edge(context, g.side(back), f.vertices[k], divided));
    if (!divided)
        return status_ok;
    exchange(context, needle, k, beyond, back);
    changed = true;
    TRY(note_needles_around(context, needle, needles));
    return note_needles_around(context, beyond, needles);
}

// Gives the corners of needles to the faces beside them, as long as that helps.
static int dissolve_all(mesh2cad_context &context, bool &changed)
{
    int_vector needles;
    for (int f = 1; f <= context.faces.count; f++)
        if (is_needle(context, f))
            TRY(needles.append(f));
    changed = false;
    while (!needles.empty()) {
        const int needle = needles.back();
        needles.count--;
        TRY(dissolve(context, needle, needles, changed));
    }
    return changed ? mesh2cad_face_adjacency(context) : status_ok; // a new side may lie on others
}

// ---- Sides without length ----

struct side_closing {
    mesh2cad_context &context;
    buffer<bool> is_fixed; // by vertex: has a part in the input beside its place
    int_vector into;       // by vertex: the one that takes its place, or 0
};

static int find_fixed(side_closing &closing)
{
    const mesh2cad_context &context = closing.context;
    TRY(closing.is_fixed.resize(context.vertices.count + 1));
    for (int id = 1; id <= context.vertices.count; id++)
        closing.is_fixed[id] = context.vertex(id).tag || context.vertex(id).flags;
    for (int id = 1; id <= context.edge_numbers.count(); id++) {
        const int_pair edge = context.edge_numbers.key(id);
        closing.is_fixed[edge.a] = closing.is_fixed[edge.b] = true;
    }
    return status_ok;
}

// Joins the ends of the shortest side of a needle, when it has next to no length. Each vertex takes part once.
static void close_side(side_closing &closing, const mesh2cad_working_face &f, bool &changed)
{
    constexpr double negligible2 = 1e-12; // of the longest side, both squared
    const mesh2cad_context &context = closing.context;
    int shortest = 0;
    for (int k = 1; k < 3; k++)
        if (side_length2(context, f, k) < side_length2(context, f, shortest))
            shortest = k;
    int_pair side = f.side(shortest);
    if (closing.is_fixed[side.a])
        std::swap(side.a, side.b);
    if (closing.is_fixed[side.a] || closing.into[side.a] || closing.into[side.b] ||
        side_length2(context, f, shortest) > negligible2 * side_length2(context, f, longest_side(context, f)))
        return;
    closing.into[side.a] = side.b;
    closing.is_fixed[side.b] = true;
    changed = true;
}

static void move_corners(side_closing &closing)
{
    for (mesh2cad_working_face &f : closing.context.faces) {
        for (int &v : f.vertices)
            v = closing.into[v] ? closing.into[v] : v;
        if (f.vertices[0] != f.vertices[1] && f.vertices[1] != f.vertices[2] && f.vertices[2] != f.vertices[0])
            continue;
        f.flags |= mesh2cad_face_dissolved;
        std::fill(f.neighbours, f.neighbours + 3, 0);
    }
}

// Two needles on one side, whose middle corners are two vertices at one place, leave a side between these.
static int close_sides(mesh2cad_context &context, bool &changed)
{
    side_closing closing{context, {}, {}};
    changed = false;
    for (int f = 1; f <= context.faces.count; f++) {
        const mesh2cad_working_face &face = context.face(f);
        if (face.flags & (mesh2cad_face_required | mesh2cad_face_dissolved) || !is_needle(context, f))
            continue;
        if (closing.into.empty()) {
            TRY(find_fixed(closing));
            TRY(closing.into.resize(context.vertices.count + 1));
        }
        close_side(closing, face, changed);
    }
    if (!changed)
        return status_ok;
    move_corners(closing);
    return mesh2cad_face_adjacency(context);
}

int mesh2cad_dissolve_needles(mesh2cad_context &context)
{
    bool changed = true;
    while (changed) {
        TRY(dissolve_all(context, changed));
        TRY(close_sides(context, changed));
    }
    return status_ok;
}
