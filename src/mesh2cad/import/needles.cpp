// Triangles without area, whose corners are on one line, join sides that were divided differently. They would become no
// CAD faces, and what they join would be open. Files have them a little off the line, so that their normals point
// anywhere: as CAD faces they would be full of tiny sides.
#include "mesh2cad/import/needles.h"

#include "foundation/geometry.h"
#include "mesh2cad/hybrid/hybrid.h"
#include "mesh2cad/import/adjacency.h"
#include "mesh2cad/import/ridges.h"
#include "mesh2cad/import/twins.h"
#include "mesh2cad/triangle_shape.h"

// An edge of the input that is divided stays one in both parts. False for one that must stay whole.
static int divide_edge(mesh2cad_context &context, int_pair edge, int m, bool &divided)
{
    divided = !hash_find(context.required_edges, edge);
    const int *number = hash_value(context.edge_numbers, edge);
    if (!divided || !number)
        return status_ok;
    const int n = *number;
    const int *tag = hash_value(context.edge_tags, edge);
    const int t = tag ? *tag : 0;
    const bool ridge = hash_find(context.input_ridges, edge);
    for (const int_pair part : {int_pair{edge.a, m}, int_pair{m, edge.b}}) {
        if (hash_value(context.edge_numbers, part))
            continue;
        TRY(hash_stored(hash_set(context.edge_numbers, part, n)));
        if (t)
            TRY(hash_stored(hash_set(context.edge_tags, part, t)));
        if (ridge)
            TRY(hash_stored(hash_insert(context.input_ridges, part)));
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
    if (mesh2cad_is_needle(context, g)) {
        const double step2 = length2(context.vertex(o).xyz - context.vertex(m).xyz);
        return mesh2cad_longest_side(context, g) == back && step2 < mesh2cad_side_length2(context, f, k);
    }
    const vec3 &p = context.vertex(m).xyz, &q = context.vertex(o).xyz;
    const double lower2 = std::min(mesh2cad_height2(q, context.vertex(side.a).xyz, p),
                                   mesh2cad_height2(q, p, context.vertex(side.b).xyz));
    return lower2 > mesh2cad_height2(context.corner(f, 0), context.corner(f, 1), context.corner(f, 2));
}

static int note_needles_around(const mesh2cad_context &context, int face, int_vector &needles)
{
    if (mesh2cad_is_needle(context, context.face(face)))
        TRY(needles.append(face));
    for (const int beyond : context.face(face).neighbours)
        if (beyond && mesh2cad_is_needle(context, context.face(beyond)))
            TRY(needles.append(beyond));
    return status_ok;
}

// The face that takes the corner of a needle: the one beyond its longest side. Where more meet, it is any that has an
// area, as long as there is a needle for each: else the others would go on meeting without the corner.
static mesh2cad_side find_taker(const mesh2cad_context &context, const mesh2cad_side &own)
{
    int around = 1, needles = 1;
    mesh2cad_side taker;
    const bool crowded = !mesh2cad_side_is_manifold(context, own.face, own.side);
    for (mesh2cad_side at = mesh2cad_next_side(context, own); at.face && at != own;
         at = mesh2cad_next_side(context, at), around++) {
        const mesh2cad_working_face &g = context.face(at.face);
        const bool is_one = mesh2cad_is_needle(context, g);
        needles += is_one;
        if (!taker.face && !(g.flags & mesh2cad_face_required) && !(crowded && is_one) &&
            exchange_helps(context, context.face(own.face), own.side, g, at.side))
            taker = at;
    }
    return crowded && 2 * needles != around ? mesh2cad_side{} : taker;
}

// Dissolves a needle where it can be; then those around it, and what is left of it, are to be looked at again.
static int dissolve(mesh2cad_context &context, int needle, int_vector &needles, bool &changed)
{
    const mesh2cad_working_face &f = context.face(needle);
    if (f.flags & (mesh2cad_face_required | mesh2cad_face_dissolved) || !mesh2cad_is_needle(context, f))
        return status_ok;
    const mesh2cad_side own{needle, mesh2cad_longest_side(context, f)}, taker = find_taker(context, own);
    if (taker.face == 0)
        return status_ok;
    bool divided = true; // where others meet at the side, it stays for them
    if (mesh2cad_side_is_manifold(context, needle, own.side))
        TRY(divide_edge(context, f.side(own.side), f.vertices[own.side], divided));
    if (!divided)
        return status_ok;
    context.vertex(f.vertices[own.side]).left_needle = true;
    mesh2cad_exchange_side(context, own, taker);
    changed = true;
    TRY(note_needles_around(context, needle, needles));
    return note_needles_around(context, taker.face, needles);
}

// Gives the corners of needles to the faces beside them, as long as that helps.
static int dissolve_all(mesh2cad_context &context, bool &changed)
{
    int_vector needles;
    for (int f = 1; f <= context.faces.count; f++)
        if (mesh2cad_is_needle(context, context.face(f)))
            TRY(needles.append(f));
    changed = false;
    for (int left = 100 * needles.count; !needles.empty() && left > 0; left--) { // should one undo another for ever
        const int needle = needles.back();
        needles.count--;
        TRY(dissolve(context, needle, needles, changed));
    }
    return changed ? mesh2cad_face_adjacency(context) : status_ok; // a new side may lie on others
}

// ---- Caps ----

// Two faces with a common side: their corners in order, and those beyond the sides from each to the next one, null
// where not two faces meet.
struct face_pair {
    const vec3 *corners[4], *beyond[4];
};

static face_pair pair_of(const mesh2cad_context &context, const mesh2cad_side &one, const mesh2cad_side &other)
{
    const mesh2cad_working_face &f = context.face(one.face), &g = context.face(other.face);
    const auto [p, q] = f.side(one.side);
    const auto beyond_side = [&context](int face, int opposite) -> const vec3 * {
        const mesh2cad_side at{face, context.face(face).corner_of(opposite)}, next = mesh2cad_next_side(context, at);
        return mesh2cad_side_is_manifold(context, face, at.side) ? &context.corner(context.face(next.face), next.side)
                                                                 : nullptr;
    };
    return {
        {&context.corner(f, one.side), &context.vertex(p).xyz, &context.corner(g, other.side), &context.vertex(q).xyz},
        {beyond_side(one.face, q), beyond_side(other.face, q), beyond_side(other.face, p), beyond_side(one.face, p)}};
}

struct pair_ridges {
    int count = 0;
    int at[4] = {}; // by corner: how many come there
};

// The ridges in and around the pair when that is cut from a corner to the one opposite.
static pair_ridges find_ridges(const face_pair &pair, int from, double cosine)
{
    pair_ridges found;
    const auto corner = [&pair](int i) -> const vec3 & { return *pair.corners[i % 4]; };
    const auto look = [&found, cosine](const vec3 &one, const vec3 &other, int a, int b) {
        if (dot(one, other) > cosine)
            return;
        found.count++;
        found.at[a % 4]++;
        found.at[b % 4]++;
    };
    vec3 halves[2], outer;
    for (int h = 0; h < 2; h++)
        triangle_unit_normal(corner(from + 2 * h), corner(from + 2 * h + 1), corner(from + 2 * h + 2), halves[h]);
    for (int i = 0; i < 4; i++)
        if (const vec3 *beyond = pair.beyond[(from + i) % 4]) {
            triangle_unit_normal(corner(from + i), *beyond, corner(from + i + 1), outer);
            look(halves[i / 2], outer, from + i, from + i + 1);
        }
    look(halves[0], halves[1], from, from + 2);
    return found;
}

// Whether a side leads from corner k of a face to a vertex, or may do so beyond a border.
static bool is_joined(const mesh2cad_context &context, int face, int k, int vertex)
{
    const int corner = context.face(face).vertices[k];
    mesh2cad_side at{face, (k + 1) % 3};
    do {
        if (!mesh2cad_side_is_manifold(context, at.face, at.side))
            return true;
        const mesh2cad_side entered = mesh2cad_next_side(context, at);
        const mesh2cad_working_face &g = context.face(entered.face);
        if (g.corner_of(vertex) < 3)
            return true;
        at = {entered.face, 3 - entered.side - g.corner_of(corner)};
    } while (at.face != face);
    return false;
}

// How many ridges come to a corner of the first face from elsewhere than the pair; two where the surface ends.
static int ridges_beside(const mesh2cad_context &context, const int_pair &pair, int vertex, double cosine)
{
    int found = 0;
    mesh2cad_side at{pair.a, (context.face(pair.a).corner_of(vertex) + 1) % 3};
    do {
        if (!mesh2cad_side_is_manifold(context, at.face, at.side))
            return 2;
        const mesh2cad_side entered = mesh2cad_next_side(context, at);
        const bool is_own = at.face == pair.a || at.face == pair.b || entered.face == pair.a || entered.face == pair.b;
        found += !is_own && mesh2cad_folds_at(context, at.face, at.side, cosine);
        at = {entered.face, 3 - entered.side - context.face(entered.face).corner_of(vertex)};
    } while (at.face != pair.a);
    return found;
}

// Whether fewer ridges end at a pair when it is cut the other way; or as many, but the pair has none left, or leads one
// on that ended there. A cap with a ridge at one of its short sides belongs to the face beyond the other.
static bool smooths(const mesh2cad_context &context, const mesh2cad_side &one, const mesh2cad_side &other,
                    double cosine)
{
    const face_pair pair = pair_of(context, one, other);
    const pair_ridges now = find_ridges(pair, 1, cosine), then = find_ridges(pair, 0, cosine);
    if (now.count + then.count == 0)
        return false;
    // A gap has ridges all around, which go together. Other caps are facets of a solid, unless they are low.
    constexpr double low = 1e-3, highest = 1e-2; // of the model
    const double most_height = (now.count >= then.count + 2 ? highest : low) * context.model_size;
    if (mesh2cad_height2(*pair.corners[0], *pair.corners[1], *pair.corners[3]) > most_height * most_height)
        return false;
    const int_pair forth{one.face, other.face}, back{other.face, one.face};
    const int_pair side = context.face(one.face).side(one.side);
    const int beside[4] = {ridges_beside(context, forth, context.face(one.face).vertices[one.side], cosine),
                           ridges_beside(context, forth, side.a, cosine),
                           ridges_beside(context, back, context.face(other.face).vertices[other.side], cosine),
                           ridges_beside(context, forth, side.b, cosine)};
    const auto count_ends = [&beside](const pair_ridges &ridges) {
        int ends = 0;
        for (int i = 0; i < 4; i++)
            ends += beside[i] + ridges.at[i] == 1;
        return ends;
    };
    const int before = count_ends(now), after = count_ends(then);
    return after < before || (after == before && (then.count == 0 ? now.at[0] != 1 : now.count == 0 && before > 0));
}

// Where a mesh has the chord of an arc on one side and the arc on the other, caps fill the gap, and look anywhere. One
// is cut the other way, together with the face at its longest side, where that leaves fewer ridges without an end.
static int smooth_caps(mesh2cad_context &context, bool &changed)
{
    const double cosine = std::cos(context.settings.ridge_angle * mesh2cad_degree);
    const bool may_be_noise = context.settings.compute_ridges && !context.quadratic; // curved sides make a real shape
    changed = false;
    for (int id = 1; id <= context.faces.count && may_be_noise; id++) {
        const mesh2cad_working_face &f = context.face(id);
        const mesh2cad_side own{id, mesh2cad_longest_side(context, f)}, other = mesh2cad_next_side(context, own);
        if (!mesh2cad_side_is_manifold(context, id, own.side) || !mesh2cad_is_cap(context, f, own.side) ||
            hash_value(context.edge_numbers, f.side(own.side)))
            continue;
        const mesh2cad_working_face &g = context.face(other.face);
        if (f.tag != g.tag || (f.flags | g.flags) & mesh2cad_face_required ||
            !exchange_helps(context, f, own.side, g, other.side))
            continue;
        if (!smooths(context, own, other, cosine) || is_joined(context, id, own.side, g.vertices[other.side]))
            continue;
        mesh2cad_exchange_side(context, own, other);
        changed = true;
    }
    return changed ? mesh2cad_face_adjacency(context) : status_ok;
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
        if (mesh2cad_side_length2(context, f, k) < mesh2cad_side_length2(context, f, shortest))
            shortest = k;
    const double own2 = mesh2cad_side_length2(context, f, shortest);
    int_pair side = f.side(shortest);
    if (own2 > 0 && !context.vertex(side.a).left_needle && !context.vertex(side.b).left_needle)
        return;
    if (closing.is_fixed[side.a])
        std::swap(side.a, side.b);
    if ((closing.is_fixed[side.a] && !are_one_point(context, side)) || closing.into[side.a] || closing.into[side.b] ||
        own2 > least2 * context.model_size * context.model_size ||
        own2 > negligible2 * mesh2cad_side_length2(context, f, mesh2cad_longest_side(context, f)))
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

// ---- The whole ----

int mesh2cad_dissolve_needles(mesh2cad_context &context)
{
    constexpr int most_rounds = 20; // a few do
    bool dropped = true, exchanged = true, closed = true, smoothed = true;
    for (int round = 0; (dropped || exchanged || closed || smoothed) && round < most_rounds; round++) {
        TRY(mesh2cad_drop_twins(context, dropped));
        TRY(dissolve_all(context, exchanged));
        TRY(close_sides(context, closed));
        TRY(smooth_caps(context, smoothed));
    }
    return status_ok;
}
