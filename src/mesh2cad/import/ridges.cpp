// Where the surface is divided. Feature edges are its borders, its folds, and what the caller marked; they bound the
// CAD faces. Cut edges follow weaker folds, which end anywhere: their lines are drawn on along the sides of the mesh as
// straight as these allow, and short lines cross them, so that a patch that must be opened opens along few long lines.
#include "mesh2cad/import/ridges.h"

#include "foundation/geometry.h"
#include "mesh2cad/dump.h"
#include "mesh2cad/import/adjacency.h"
#include "mesh2cad/triangle_shape.h"

int mesh2cad_mark_feature(mesh2cad_context &context, pair_hash &edges, int_pair edge)
{
    TRY(hash_stored(hash_insert(edges, edge)));
    context.vertex(edge.a).feature_count++;
    context.vertex(edge.b).feature_count++;
    return status_ok;
}

// ---- Folds ----

// The side of a surface that a face shows, 0 for one that says nothing of it. The normal of a needle is noise, but it
// ends the face beyond its longest side, as the ears of a finely divided disc do, and lies in the plane of that.
static vec3 normal_of(const mesh2cad_context &context, int face)
{
    constexpr int most_needles = 100; // on each other
    double sense = 1;
    for (int i = 0, entered = -1; i < most_needles; i++) {
        const mesh2cad_working_face &f = context.face(face);
        if (!mesh2cad_is_needle(context, f))
            return sense * mesh2cad_face_normal(context, f);
        const int longest = mesh2cad_longest_side(context, f);
        if (longest == entered || !mesh2cad_side_is_manifold(context, face, longest))
            break;
        const mesh2cad_side next = mesh2cad_next_side(context, {face, longest});
        sense *= context.face(next.face).side(next.side).a == f.side(longest).a ? -1 : 1;
        face = next.face;
        entered = next.side;
    }
    return {};
}

// Whether the surface folds at a side by the angle with this cosine, or more. The neighbour counts as turned like the
// face, however the input has it.
static bool folds(const mesh2cad_context &context, const mesh2cad_working_face &f, const vec3 &normal, int k,
                  double cosine)
{
    const int beyond = f.neighbours[k];
    const vec3 other = normal_of(context, beyond);
    const bool is_turned = context.face(beyond).side(f.neighbour_sides[k]).a == f.side(k).a;
    return length2(normal) > 0 && length2(other) > 0 && (is_turned ? -1 : 1) * dot(normal, other) <= cosine;
}

// ---- Feature edges ----

struct ridge_search {
    mesh2cad_context &context;
    double cosine = 0;                      // of the ridge angle
    int_vector border_edges, crowded_edges; // by vertex: sides of one face, and of more than two
};

static bool is_ridge(const ridge_search &search, const mesh2cad_working_face &f, const vec3 &normal, int k)
{
    const mesh2cad_context &context = search.context;
    const int_pair side = f.side(k);
    if (context.settings.respect_tags &&
        (f.tag != context.face(f.neighbours[k]).tag || hash_value(context.edge_tags, side)))
        return true;
    return hash_find(context.input_ridges, side) ||
           (context.settings.compute_ridges && folds(context, f, normal, k, search.cosine));
}

static void count_side(int_vector &edges, int_pair side)
{
    edges[side.a]++;
    edges[side.b]++;
}

static int look_at_side(ridge_search &search, int face, const vec3 &normal, int k)
{
    mesh2cad_context &context = search.context;
    const mesh2cad_working_face &f = context.face(face);
    const int_pair side = f.side(k);
    if (f.neighbours[k] == 0) {
        count_side(search.border_edges, side);
        return mesh2cad_mark_feature(context, context.feature_edges, side);
    }
    if (f.neighbours[k] < face)
        return status_ok;
    if (!mesh2cad_side_is_manifold(context, face, k)) {
        if (hash_find(context.feature_edges, side))
            return status_ok;
        count_side(search.crowded_edges, side);
        return mesh2cad_mark_feature(context, context.feature_edges, side);
    }
    return is_ridge(search, f, normal, k) ? mesh2cad_mark_feature(context, context.feature_edges, side) : status_ok;
}

// Makes corners of the vertices where lines end or branch.
static int mark_corners(mesh2cad_context &context, const int_vector &edges)
{
    int made = 0;
    for (int id = 1; id <= context.vertices.count; id++) {
        mesh2cad_working_vertex &v = context.vertex(id);
        if (v.flags & mesh2cad_vertex_corner || edges[id] == 0 || edges[id] == 2)
            continue;
        v.flags |= mesh2cad_vertex_corner;
        made++;
    }
    return made;
}

static void report_ridges(const mesh2cad_context &context)
{
    const int ridges = context.feature_edges.count();
    mesh2cad_trace(context, 20, " detected %ld ridges\n", ridges);
    const auto has_feature = [](const mesh2cad_working_vertex &v) { return v.feature_count > 0; };
    if (ridges > 0)
        mesh2cad_trace(context, 20, "Following ridges (%ld, %ld) \n", ridges,
                       std::count_if(context.vertices.begin(), context.vertices.end(), has_feature));
}

int mesh2cad_detect_ridges(mesh2cad_context &context)
{
    ridge_search search{context, std::cos(context.settings.ridge_angle * mesh2cad_degree), {}, {}};
    TRY(search.border_edges.resize(context.vertices.count + 1));
    TRY(search.crowded_edges.resize(context.vertices.count + 1));
    for (int f = 1; f <= context.faces.count; f++) {
        const vec3 normal = normal_of(context, f);
        for (int k = 0; k < 3 && !(context.face(f).flags & mesh2cad_face_dissolved); k++)
            TRY(look_at_side(search, f, normal, k));
    }
    const int at_borders = mark_corners(context, search.border_edges);
    const int at_crowds = mark_corners(context, search.crowded_edges);
    mesh2cad_trace(context, 20, " found %ld + %ld topological corners\n", at_borders, at_crowds);
    report_ridges(context);
    return status_ok;
}

// ---- Cut edges ----

// The cosine of a right angle and a little more: to go on, a line must turn away from where it came from.
static const double onward = std::cos(1.5707965);

// Where a line that comes from `previous` goes on at v: the neighbour that is straightest ahead, 0 when there is none.
// `bend` is 0 straight ahead and 1 at a right angle.
static int straight_on(const mesh2cad_context &context, int previous, int v, std::span<const int> excluded,
                       double &bend)
{
    int best = 0;
    bend = 5;
    for (const int w : context.surface.of(v)) {
        if (w == previous || std::find(excluded.begin(), excluded.end(), w) != excluded.end())
            continue;
        const double c = angle_cosine_3d(context.vertex(previous).xyz, context.vertex(v).xyz, context.vertex(w).xyz);
        if (c < onward && std::fabs(c + 1) < bend) {
            bend = std::fabs(c + 1);
            best = w;
        }
    }
    return best;
}

static double distance2(const mesh2cad_context &context, int v, int w)
{
    return length2(context.vertex(w).xyz - context.vertex(v).xyz);
}

// Draws a line on from the end `v` of an edge (previous, v). `closed` tells that it came back to `home`.
static int walk(mesh2cad_context &context, int previous, int v, int home, const mesh2cad_extension_params &params,
                bool &added, bool &closed)
{
    constexpr int sample_interval = 17;
    constexpr double most_bend = 0.5;
    const int most_lines = params.through_lines ? 2 : 1; // that may meet at a vertex on the way
    for (int step = 1; params.max_steps == 0 || step <= params.max_steps; step++) {
        double bend = 0;
        if (context.vertex(v).feature_count > most_lines)
            return status_ok;
        const int w = straight_on(context, previous, v, {}, bend);
        if (w == 0 || (params.straight && bend > most_bend))
            return status_ok;
        const double step2 = distance2(context, v, w);
        if (params.max_step2 > 0 && step2 >= params.max_step2)
            return status_ok;
        if (!hash_find(context.cut_edges, {v, w})) {
            TRY(mesh2cad_mark_feature(context, context.cut_edges, {v, w}));
            added = true;
        }
        if (params.take_samples && step % sample_interval == 0)
            TRY(context.ridge_samples.append({v, step2}));
        previous = v;
        v = w;
        closed = w == home;
        if (closed)
            return status_ok;
    }
    return status_ok;
}

int mesh2cad_extend_line(mesh2cad_context &context, int_pair edge, const mesh2cad_extension_params &params, bool &added)
{
    added = false;
    const auto lines_at = [&context](int v) { return context.vertex(v).feature_count; };
    if (params.skip_isolated && lines_at(edge.a) <= 1 && lines_at(edge.b) <= 1)
        return status_ok;
    bool closed = false;
    for (const int_pair from : {int_pair{edge.b, edge.a}, edge})
        if (!closed && lines_at(from.b) < (params.through_lines ? 3 : 2))
            TRY(walk(context, from.a, from.b, edge.a, params, added, closed));
    return status_ok;
}

// The two neighbours of v on the only line that runs through it; false when there are not exactly two.
static bool line_through(const mesh2cad_context &context, int v, int line[2])
{
    int found = 0;
    for (const int w : context.surface.of(v)) {
        if (context.vertex(w).feature_count == 0 ||
            (!hash_find(context.cut_edges, {v, w}) && !hash_find(context.feature_edges, {v, w})))
            continue;
        if (found == 2)
            return false;
        line[found++] = w;
    }
    return found == 2;
}

// The neighbour of v in the direction that is most nearly across its line; 0 when there is none.
static int straight_across(const mesh2cad_context &context, int v, const int line[2])
{
    constexpr double most_oblique = 0.5;
    double least = most_oblique;
    int best = 0;
    for (const int w : context.surface.of(v)) {
        if (w == line[0] || w == line[1])
            continue;
        const double c =
            std::fabs(angle_cosine_3d(context.vertex(w).xyz, context.vertex(v).xyz, context.vertex(line[0]).xyz));
        if (c < least) {
            least = c;
            best = w;
        }
    }
    return best;
}

static int cross_line_at(mesh2cad_context &context, const mesh2cad_ridge_sample &sample)
{
    mesh2cad_extension_params params;
    params.max_steps = 4;
    params.through_lines = true;
    params.max_step2 = 10 * sample.step2;
    const int v = sample.vertex;
    int line[2] = {0, 0};
    if (params.max_step2 == 0 || context.vertex(v).feature_count != 2 || !line_through(context, v, line))
        return status_ok;
    const int across = straight_across(context, v, line);
    if (across == 0)
        return status_ok;
    double bend = 0;
    const int opposite = straight_on(context, across, v, {line, 2}, bend);
    for (const int w : {across, opposite}) {
        bool added = false;
        if (w == 0 || distance2(context, v, w) >= params.max_step2)
            continue;
        TRY(mesh2cad_mark_feature(context, context.cut_edges, {v, w}));
        TRY(mesh2cad_extend_line(context, {v, w}, params, added));
    }
    return status_ok;
}

int mesh2cad_cross_cut_lines(mesh2cad_context &context)
{
    for (int i = 0; i < context.ridge_samples.count; i++) {
        const mesh2cad_ridge_sample sample = context.ridge_samples[i];
        TRY(cross_line_at(context, sample));
    }
    return status_ok;
}

static int extend_lines(mesh2cad_context &context, const pair_hash &edges)
{
    mesh2cad_extension_params params;
    params.take_samples = true;
    const int known = edges.count();
    mesh2cad_trace(context, 20, " detected %ld particular ridges\n", known);
    for (int id = 1; id <= known; id++) {
        bool added = false;
        TRY(mesh2cad_extend_line(context, edges.key(id), params, added));
    }
    return status_ok;
}

// Where no ridges are looked for, only folds of almost right angles: noise has all others.
static int cut_weak_folds(mesh2cad_context &context)
{
    constexpr double weak = 0.8; // part of the ridge angle
    constexpr double sharp = 80; // degrees
    const mesh2cad_settings &s = context.settings;
    const double cosine = std::cos((s.compute_ridges ? weak * s.ridge_angle : sharp) * mesh2cad_degree);
    for (int id = 1; id <= context.faces.count; id++) {
        const mesh2cad_working_face &f = context.face(id);
        const vec3 normal = normal_of(context, id);
        for (int k = 0; k < 3; k++)
            if (f.neighbours[k] > id && !hash_find(context.feature_edges, f.side(k)) &&
                folds(context, f, normal, k, cosine))
                TRY(mesh2cad_mark_feature(context, context.cut_edges, f.side(k)));
    }
    return status_ok;
}

bool mesh2cad_folds_at(const mesh2cad_context &context, int face, int k, double cosine)
{
    return folds(context, context.face(face), normal_of(context, face), k, cosine);
}

int mesh2cad_extend_ridges(mesh2cad_context &context)
{
    TRY(cut_weak_folds(context));
    context.ridge_samples.clear();
    TRY(extend_lines(context, context.cut_edges));
    TRY(extend_lines(context, context.feature_edges));
    TRY(mesh2cad_cross_cut_lines(context));
    return context.settings.debug ? mesh2cad_class_dump(context, mesh2cad_class_flat, "ridge_dump.mesh") : status_ok;
}
