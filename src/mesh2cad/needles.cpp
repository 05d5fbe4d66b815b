// Triangles without area, whose corners are on one line, join sides that were divided differently. They would become no
// CAD faces, and what they join would be open. Files have them a little off the line, so that their normals point
// anywhere: as CAD faces they would be full of tiny sides.
#include "mesh2cad/needles.h"

#include "foundation/geometry.h"
#include "mesh2cad/adjacency.h"
#include "mesh2cad/hybrid.h"

// Squared, above the longest side.
static double height2(const vec3 &a, const vec3 &b, const vec3 &c)
{
    const double longest2 = std::max({length2(b - a), length2(c - b), length2(a - c)});
    return longest2 > 0 ? length2(cross(b - a, c - a)) / longest2 : 0;
}

bool mesh2cad_is_needle(const mesh2cad_context &context, const vec3 &a, const vec3 &b, const vec3 &c)
{
    constexpr double worst_quality = 1e6;
    constexpr double least_height = 5e-5; // of the model; exporters leave such triangles at the ends of fillets
    constexpr double flattest = 10;       // heights in the shortest side: a narrow strip has corners at both its ends
    if (!(triangle_shape_quality(a, b, c) <= worst_quality))
        return true;
    const double height = std::sqrt(height2(a, b, c));
    return height <= least_height * context.model_size &&
           flattest * height <= std::sqrt(std::min({length2(b - a), length2(c - b), length2(a - c)}));
}

static bool is_needle(const mesh2cad_context &context, const mesh2cad_working_face &f)
{
    return mesh2cad_is_needle(context, context.corner(f, 0), context.corner(f, 1), context.corner(f, 2));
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
// of needles get shorter ones; else the lower of the two must gain, so that no exchange is undone later.
static bool exchange_helps(const mesh2cad_context &context, const mesh2cad_working_face &f, int k,
                           const mesh2cad_working_face &g, int back)
{
    const int m = f.vertices[k], o = g.vertices[back];
    const int_pair side = g.side(back);
    if (m == o)
        return false;
    if (is_needle(context, g)) {
        const double step2 = length2(context.vertex(o).xyz - context.vertex(m).xyz);
        return longest_side(context, g) == back && step2 < side_length2(context, f, k);
    }
    const vec3 &p = context.vertex(m).xyz, &q = context.vertex(o).xyz;
    const double lower2 =
        std::min(height2(q, context.vertex(side.a).xyz, p), height2(q, p, context.vertex(side.b).xyz));
    return lower2 > height2(context.corner(f, 0), context.corner(f, 1), context.corner(f, 2));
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

static side_place previous_in_ring(const mesh2cad_context &context, const side_place &at)
{
    side_place before = next_in_ring(context, at);
    while (next_in_ring(context, before) != at)
        before = next_in_ring(context, before);
    return before;
}

// Takes a side out of its ring. The last one of a ring has no neighbour.
static void leave_ring(mesh2cad_context &context, const side_place &at)
{
    const side_place after = next_in_ring(context, at);
    if (after.face == 0)
        return;
    const side_place before = previous_in_ring(context, at);
    set_next(context, before, before == after ? side_place{} : after);
    set_next(context, at, {});
}

static void drop(mesh2cad_context &context, int face)
{
    for (int k = 0; k < 3; k++)
        leave_ring(context, {face, k});
    context.face(face).flags |= mesh2cad_face_dissolved;
}

// A side that another face, or another corner of the same one, has from now on.
struct moved_side {
    side_place to, before, after; // `to` stands between the two others; without neighbours these are 0
};

static moved_side move_side(const mesh2cad_context &context, const side_place &from, const side_place &to)
{
    const side_place after = next_in_ring(context, from);
    return {to, after.face ? previous_in_ring(context, from) : side_place{}, after};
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

static int note_needles_around(const mesh2cad_context &context, int face, int_vector &needles)
{
    if (is_needle(context, context.face(face)))
        TRY(needles.append(face));
    for (const int beyond : context.face(face).neighbours)
        if (beyond && is_needle(context, context.face(beyond)))
            TRY(needles.append(beyond));
    return status_ok;
}

// The face that takes the corner of a needle: the one beyond its longest side. Where more meet, it is any that has an
// area, as long as there is a needle for each: else the others would go on meeting without the corner.
static side_place find_taker(const mesh2cad_context &context, const side_place &own)
{
    int around = 1, needles = 1;
    side_place taker;
    const bool crowded = !mesh2cad_side_is_manifold(context, own.face, own.side);
    for (side_place at = next_in_ring(context, own); at.face && at != own; at = next_in_ring(context, at), around++) {
        const mesh2cad_working_face &g = context.face(at.face);
        const bool is_one = is_needle(context, g);
        needles += is_one;
        if (!taker.face && !(g.flags & mesh2cad_face_required) && !(crowded && is_one) &&
            exchange_helps(context, context.face(own.face), own.side, g, at.side))
            taker = at;
    }
    return crowded && 2 * needles != around ? side_place{} : taker;
}

// Dissolves a needle where it can be; then those around it, and what is left of it, are to be looked at again.
static int dissolve(mesh2cad_context &context, int needle, int_vector &needles, bool &changed)
{
    const mesh2cad_working_face &f = context.face(needle);
    if (f.flags & (mesh2cad_face_required | mesh2cad_face_dissolved) || !is_needle(context, f))
        return status_ok;
    const side_place own{needle, longest_side(context, f)}, taker = find_taker(context, own);
    if (taker.face == 0)
        return status_ok;
    bool divided = true; // where others meet at the side, it stays for them
    if (mesh2cad_side_is_manifold(context, needle, own.side))
        TRY(divide_edge(context, f.side(own.side), f.vertices[own.side], divided));
    if (!divided)
        return status_ok;
    context.vertex(f.vertices[own.side]).left_needle = true;
    leave_ring(context, own);
    leave_ring(context, taker);
    exchange(context, needle, own.side, taker.face, taker.side);
    changed = true;
    TRY(note_needles_around(context, needle, needles));
    return note_needles_around(context, taker.face, needles);
}

// Gives the corners of needles to the faces beside them, as long as that helps.
static int dissolve_all(mesh2cad_context &context, bool &changed)
{
    int_vector needles;
    for (int f = 1; f <= context.faces.count; f++)
        if (is_needle(context, context.face(f)))
            TRY(needles.append(f));
    changed = false;
    for (int left = 100 * needles.count; !needles.empty() && left > 0; left--) { // should one undo another for ever
        const int needle = needles.back();
        needles.count--;
        TRY(dissolve(context, needle, needles, changed));
    }
    return changed ? mesh2cad_face_adjacency(context) : status_ok; // a new side may lie on others
}

// ---- Sides without length ----

struct side_closing {
    mesh2cad_context &context;
    buffer<bool> is_fixed; // by vertex: has a part in the input beside its place and its edges
    int_vector into;       // by vertex: the one that takes its place, or 0
};

static int find_fixed(side_closing &closing)
{
    const mesh2cad_context &context = closing.context;
    TRY(closing.is_fixed.resize(context.vertices.count + 1));
    for (int id = 1; id <= context.vertices.count; id++)
        closing.is_fixed[id] = context.vertex(id).tag || context.vertex(id).flags;
    for (int id = 1; id <= context.required_edges.count(); id++) {
        const int_pair edge = context.required_edges.key(id);
        closing.is_fixed[edge.a] = closing.is_fixed[edge.b] = true;
    }
    return status_ok;
}

// Whether two vertices are one point of the CAD, as at a pole that its mesh has once for every triangle.
static bool are_one_point(const mesh2cad_context &context, const int_pair &side)
{
    const auto point = [&context](int v) { return context.hybrid ? context.hybrid->point_ids[v - 1] : 0; };
    return point(side.a) && point(side.a) == point(side.b);
}

// Joins the ends of the shortest side of a face, when it has no length, or next to none and is what needles left: a
// foil keeps its thickness. Each vertex takes part once.
static void close_side(side_closing &closing, const mesh2cad_working_face &f, bool &changed)
{
    constexpr double least2 = 1e-11;     // of the model
    constexpr double negligible2 = 1e-6; // of the longest side, all squared
    const mesh2cad_context &context = closing.context;
    int shortest = 0;
    for (int k = 1; k < 3; k++)
        if (side_length2(context, f, k) < side_length2(context, f, shortest))
            shortest = k;
    const double own2 = side_length2(context, f, shortest);
    int_pair side = f.side(shortest);
    if (own2 > 0 && !context.vertex(side.a).left_needle && !context.vertex(side.b).left_needle)
        return;
    if (closing.is_fixed[side.a])
        std::swap(side.a, side.b);
    if ((closing.is_fixed[side.a] && !are_one_point(context, side)) || closing.into[side.a] || closing.into[side.b] ||
        own2 > least2 * context.model_size * context.model_size ||
        own2 > negligible2 * side_length2(context, f, longest_side(context, f)))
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

// Gives the edges in a table their ends of now. Those without length are gone.
template <class table> static int move_edges(table &edges, const int_vector &into)
{
    const auto now = [&into](int v) { return into[v] ? into[v] : v; };
    table moved;
    TRY(hash_resize(moved, edges.heads.count, edges.count()));
    for (int id = 1; id <= edges.count(); id++) {
        const int_pair edge{now(edges.key(id).a), now(edges.key(id).b)};
        if (edge.a != edge.b)
            TRY(hash_stored(hash_insert(moved, edge, edges.value(id))));
    }
    std::swap(edges, moved);
    return status_ok;
}

static int move_all_edges(mesh2cad_context &context, const int_vector &into)
{
    TRY(move_edges(context.edge_numbers, into));
    TRY(move_edges(context.edge_tags, into));
    TRY(move_edges(context.input_ridges, into));
    TRY(move_edges(context.required_edges, into));
    return context.hybrid ? move_edges(context.hybrid->edge_segments, into) : status_ok;
}

// Two needles on one side, whose middle corners are two vertices at one place, leave a side between these.
static int close_sides(mesh2cad_context &context, bool &changed)
{
    side_closing closing{context, {}, {}};
    TRY(find_fixed(closing));
    TRY(closing.into.resize(context.vertices.count + 1));
    changed = false;
    for (const mesh2cad_working_face &f : context.faces)
        if (!(f.flags & (mesh2cad_face_required | mesh2cad_face_dissolved)))
            close_side(closing, f, changed);
    if (!changed)
        return status_ok;
    move_corners(closing);
    TRY(move_all_edges(context, closing.into));
    return mesh2cad_face_adjacency(context);
}

// ---- Twins ----

// Another face with the same corners, 0 when there is none.
static int twin_of(const mesh2cad_context &context, int face)
{
    const mesh2cad_working_face &f = context.face(face);
    const side_place own{face, 0};
    for (side_place at = next_in_ring(context, own); at.face && at != own; at = next_in_ring(context, at))
        if (context.face(at.face).vertices[at.side] == f.vertices[0])
            return at.face;
    return 0;
}

static int make_tag_system(mesh2cad_context &context)
{
    context.tag_system = orvel_tag_system_new(11);
    if (!context.tag_system)
        return status_no_memory;
    const auto declare = [&context](int tag) {
        return tag ? orvel_tag_system_add_base_tag(context.tag_system, tag) : status_ok;
    };
    for (const mesh2cad_working_face &f : context.faces)
        TRY(declare(f.tag));
    for (const mesh2cad_working_vertex &v : context.vertices)
        TRY(declare(v.tag));
    for (int id = 1; id <= context.edge_tags.count(); id++)
        TRY(declare(context.edge_tags.value(id)));
    return status_ok;
}

// Gives a face what is said of its twin, which goes.
static int replace_twin(mesh2cad_context &context, int face, int twin)
{
    mesh2cad_working_face &f = context.face(face);
    const mesh2cad_working_face &g = context.face(twin);
    const int *at = std::find(g.vertices, g.vertices + 3, f.vertices[0]);
    const bool same_sense = g.vertices[(at - g.vertices + 1) % 3] == f.vertices[1];
    for (mesh2cad_subdomain_record &record : context.subdomains)
        if (record.face == twin)
            record = {face, record.subdomain, same_sense == (record.side == 1) ? 1 : 0};
    if (f.tag != g.tag && context.settings.composite_tags) {
        const int32_t both[2] = {f.tag, g.tag};
        if (!context.tag_system)
            TRY(make_tag_system(context));
        TRY(orvel_tag_system_get_composite_tag(context.tag_system, both, 2, &f.tag));
    }
    drop(context, twin);
    return status_ok;
}

// Where two bodies touch, a mesh that names the contact for both has each face of it twice: one does. Two needles that
// have their longest side for themselves are nothing together.
static int drop_twins(mesh2cad_context &context, bool &changed)
{
    changed = false;
    for (int id = 1; id <= context.faces.count; id++) {
        const mesh2cad_working_face &f = context.face(id);
        const int twin = twin_of(context, id);
        if (!twin || (f.flags | context.face(twin).flags) & mesh2cad_face_required)
            continue;
        if (!is_needle(context, f)) {
            if (context.hybrid)
                continue; // whoever gave the faces asks for each
            TRY(replace_twin(context, id, twin));
        } else if (mesh2cad_side_is_manifold(context, id, longest_side(context, f))) {
            drop(context, twin);
            drop(context, id);
        } else {
            continue;
        }
        changed = true;
    }
    return status_ok;
}

int mesh2cad_dissolve_needles(mesh2cad_context &context)
{
    constexpr int most_rounds = 20; // a few do
    bool dropped = true, exchanged = true, closed = true;
    for (int round = 0; (dropped || exchanged || closed) && round < most_rounds; round++) {
        TRY(drop_twins(context, dropped));
        TRY(dissolve_all(context, exchanged));
        TRY(close_sides(context, closed));
    }
    return status_ok;
}
