#include "kordo/core/size_tracks.h"

#include "kordo/core/output_build.h"
#include "kordo/core/output_cad.h"
#include "kordo/periodicity/state.h"

#include <algorithm>
#include <utility>

constexpr int no_stretch = -1;

// ---- The caller's edges under a curve ----

bool size_track_follows(const size_tracks &tracks, const size_track &track, int edge_id)
{
    return std::any_of(tracks.stretches.data + track.first_stretch, tracks.stretches.data + track.last_stretch + 1,
                       [edge_id](const size_stretch &stretch) { return stretch.edge_id == edge_id; });
}

// Not on the face of the model, whose parameters may have been scaled.
static int evaluate(orvel_cad_edge *edge, double t, vec3 &xyz)
{
    vec2 uv;
    orvel_cad_face *face = nullptr;
    if (orvel_cad_edge_curve3d(edge, t, xyz.data()) == status_ok)
        return status_ok;
    TRY(orvel_cad_edge_get_face(edge, &face));
    TRY(orvel_cad_edge_curve(edge, t, uv.data(), nullptr, nullptr));
    return surface_point(face, uv, xyz);
}

// Length of an edge between two parameters; 0 where it can't be evaluated. A thread winds many times: the chords get
// shorter until their sum stays, by the golden ratio, lest each of them spans whole turns again.
static double edge_length(orvel_cad_edge *edge, double from, double to)
{
    constexpr int fewest_steps = 64, most_steps = 16384;
    constexpr double least_change = 1e-3;
    double before = 0, sum = 0;
    for (int steps = fewest_steps; steps <= most_steps; steps = static_cast<int>(1.618 * steps)) {
        vec3 last, next;
        before = std::exchange(sum, 0);
        for (int i = 0; i <= steps; i++, last = next) {
            if (evaluate(edge, from + i * (to - from) / steps, next) != status_ok)
                return 0;
            sum += i > 0 ? length(next - last) : 0;
        }
        if (std::abs(sum - before) <= least_change * sum)
            break;
    }
    return sum;
}

// What share of the caller's edge a stretch from t = a to b takes, and whether that edge is closed.
static int describe_stretch(const kordo_face &face, orvel_cad_edge *edge, double a, double b, size_stretch &stretch)
{
    constexpr double whole = 1 - 1e-6;
    double start = 0, stop = 0;
    int32_t ends[2] = {0, 0};
    vec3 first, last;
    TRY(orvel_cad_edge_get_id(edge, &stretch.edge_id));
    TRY(orvel_cad_edge_get_range(edge, &start, &stop));
    TRY(orvel_cad_edge_get_extremities(edge, &ends[0], &ends[1]));
    if (ends[0] != 0 && ends[1] != 0)
        stretch.closed = ends[0] == ends[1];
    else if (evaluate(edge, start, first) == status_ok && evaluate(edge, stop, last) == status_ok)
        stretch.closed = length(last - first) <= face.model->process->options.sewing_tolerance.absolute;
    stretch.part = 1;
    if (std::abs(b - a) < whole * (stop - start))
        if (const double all = edge_length(edge, start, stop); all > 0)
            stretch.part = std::min(edge_length(edge, std::min(a, b), std::max(a, b)) / all, 1.0);
    return status_ok;
}

static int add_stretches(size_tracks &tracks, const kordo_curve &curve)
{
    for (const kordo_curve_source &source : curve.sources) {
        const int first = std::max(source.first, curve.first_sample), last = std::min(source.last, curve.last_sample);
        size_stretch stretch;
        stretch.alone = curve.sources.count == 1;
        if (first <= last)
            TRY(describe_stretch(*curve.face, source.cad_edge, curve.samples[first].t, curve.samples[last].t, stretch));
        TRY(tracks.stretches.append(stretch));
    }
    return status_ok;
}

static int add_track(size_tracks &tracks, const kordo_curve &curve)
{
    size_track track;
    size_track_point point;
    track.first_point = tracks.points.count;
    track.first_stretch = tracks.stretches.count;
    track.closed = kordo_curve_vertex(curve, kordo_first_end).id == kordo_curve_vertex(curve, kordo_last_end).id;
    TRY(add_stretches(tracks, curve));
    track.last_stretch = tracks.stretches.count - 1;
    int source = 0;
    for (int i = curve.first_sample; i <= curve.last_sample; i++) {
        const curve_sample &sample = curve.samples[i];
        source = output_source_of_sample(curve, i, source);
        if (i > curve.first_sample) {
            point.uv_along += length(sample.uv - curve.samples[i - 1].uv);
            point.along += length(sample.xyz - curve.samples[i - 1].xyz);
        }
        point.t = sample.t;
        if (i > curve.first_sample && source < curve.sources.count)
            tracks.stretches[track.first_stretch + source].length += length(sample.xyz - curve.samples[i - 1].xyz);
        point.stretch = source < curve.sources.count ? track.first_stretch + source : no_stretch;
        TRY(tracks.points.append(point));
    }
    track.last_point = tracks.points.count - 1;
    return tracks.all.append(track);
}

// Whether a curve follows an edge of the caller's that the leading one doesn't.
static int has_new_source(const size_tracks &tracks, const kordo_curve &curve, const size_track &leader, bool &is_new)
{
    is_new = false;
    for (const kordo_curve_source &source : curve.sources) {
        int32_t id = 0;
        TRY(orvel_cad_edge_get_id(source.cad_edge, &id));
        is_new |= !size_track_follows(tracks, leader, id);
    }
    return status_ok;
}

// Enters what a new track, the last one, has of the caller's edges, but for those that the leading one follows too.
static int add_pieces(size_tracks &tracks, const size_track *leader)
{
    const size_track &track = tracks.all.back();
    for (int i = track.first_stretch; i <= track.last_stretch; i++)
        if (!leader || !size_track_follows(tracks, *leader, tracks.stretches[i].edge_id))
            TRY(tracks.pieces.append(i));
    return status_ok;
}

// The tracks of one output edge.
static int add_tracks(size_tracks &tracks, const kordo_model &model, int edge_id)
{
    const kordo_curve *leader = kordo_leading_curve(model, edge_id);
    if (!leader)
        return status_ok;
    const int first = tracks.all.count;
    TRY(add_track(tracks, *leader));
    TRY(add_pieces(tracks, nullptr));
    TRY(hash_stored(int_pair_multimap_insert(tracks.of_edge, edge_id, {first, 1})));
    for (const int alias : model.xyz_edges[edge_id]->aliases) {
        const kordo_curve *curve = model.edge_curve_refs[alias].curve;
        bool is_new = false;
        if (!curve || curve == leader || curve->first_sample >= curve->last_sample)
            continue; // removed curves left their edge to this one, and are asked for it too
        TRY(has_new_source(tracks, *curve, tracks.all[first], is_new));
        if (!is_new)
            continue;
        const int direction = kordo_curve_compare_orientation(*leader, *curve);
        TRY(hash_stored(int_pair_multimap_insert(tracks.of_edge, edge_id, {tracks.all.count, direction})));
        TRY(add_track(tracks, *curve));
        TRY(add_pieces(tracks, &tracks.all[first]));
    }
    return status_ok;
}

// ---- All tracks ----

// The leading track of an output edge, and its direction against the curve whose id the edge has.
static bool leading_track(const size_tracks &tracks, const kordo_model &model, int edge_id, int_pair &track)
{
    const int_pair *first = nullptr;
    if (!multimap_get_nth(tracks.of_edge, multimap_key_id(tracks.of_edge, edge_id), 1, first))
        return false;
    const kordo_curve *leader = kordo_leading_curve(model, edge_id);
    track = {first->a, leader && output_coorientation(model, *leader) < 0 ? -1 : 1};
    return true;
}

static int share_tracks(size_tracks &tracks, const kordo_model &model)
{
    struct member {
        int edge_id;
        int_pair track; // with its direction in the class
    };
    const int_triple_multimap &classes = model.periodicity->edge_class_members;
    buffer<member> members;
    for (int c = 1; c <= classes.keys.count(); c++) {
        members.clear();
        for (const int_triple &item : multimap_items_of_id(classes, c)) {
            member m{output_edge_id(model, item.a), {}};
            if (!leading_track(tracks, model, m.edge_id, m.track))
                continue;
            m.track.b *= item.c;
            TRY(members.append(m));
        }
        for (const member &to : members)
            for (const member &from : members)
                if (to.edge_id != from.edge_id)
                    TRY(hash_stored(int_pair_multimap_insert(tracks.of_edge, to.edge_id,
                                                             {from.track.a, from.track.b * to.track.b})));
    }
    return status_ok;
}

int size_tracks_make(const kordo_model &model, size_tracks &tracks)
{
    const int edges = std::max(model.xyz_edges.count(), 2);
    TRY(multimap_init(tracks.of_edge, edges, edges, 1, 1));
    for (int e = 1; e <= model.xyz_edges.count(); e++)
        if (model.xyz_edges[e] && model.xyz_edges[e]->id == e)
            TRY(add_tracks(tracks, model, e));
    std::sort(tracks.pieces.begin(), tracks.pieces.end(), [&tracks](int a, int b) {
        const size_stretch &first = tracks.stretches[a], &second = tracks.stretches[b];
        if (first.edge_id != second.edge_id)
            return first.edge_id < second.edge_id;
        return first.part != second.part ? first.part < second.part : a < b;
    });
    return model.periodicity ? share_tracks(tracks, model) : status_ok;
}

// ---- Places and points ----

size_track_place size_track_find_place(const size_tracks &tracks, const size_track &track,
                                       double size_track_point::*length, double at)
{
    const size_track_point *first = tracks.points.data + track.first_point;
    const size_track_point *last = tracks.points.data + track.last_point;
    const size_track_point *b = std::lower_bound(
        first + 1, last, at, [length](const size_track_point &point, double value) { return point.*length < value; });
    const size_track_point *a = b - 1;
    const double step = b->*length - a->*length;
    const double part = step > 0 ? std::clamp((at - a->*length) / step, 0.0, 1.0) : 0;
    const double along = a->along + part * (b->along - a->along);
    size_track_place place;
    place.stretch = a->stretch == no_stretch ? nullptr : &tracks.stretches[a->stretch];
    // Where the caller's edge changes, the point is there twice.
    place.t = a->stretch == b->stretch ? a->t + part * (b->t - a->t) : a->t;
    place.fraction = last->along > 0 ? along / last->along : 0;
    return place;
}

// How many segments of one of the caller's edges a stretch of it gets: whole numbers, that add up to what is wanted for
// all its pieces. What is an edge of its own needs one, so the smallest pieces choose first.
static int share_segments(const size_tracks &tracks, int stretch, int segments)
{
    const int edge_id = tracks.stretches[stretch].edge_id;
    const int *piece = std::lower_bound(tracks.pieces.begin(), tracks.pieces.end(), edge_id,
                                        [&](int i, int id) { return tracks.stretches[i].edge_id < id; });
    double wanted = 0;
    for (int given = 0; piece != tracks.pieces.end(); piece++) {
        const size_stretch &next = tracks.stretches[*piece];
        wanted += segments * next.part;
        const int share = std::max(next.alone ? 1 : 0, static_cast<int>(std::lround(wanted)) - given);
        if (*piece == stretch)
            return share;
        given += share;
    }
    return segments;
}

// The caller's edges in a row have their segments one after the other. Edges for which nothing is wanted take the
// density of the others.
int size_track_count_points(const size_tracks &tracks, const size_track &track, orvel_size_count_fn wanted, void *data)
{
    double segments = 0, known = 0, whole = 0;
    bool refused = false;
    for (int i = track.first_stretch; i <= track.last_stretch; i++) {
        const size_stretch &stretch = tracks.stretches[i];
        int32_t count = 0;
        whole += stretch.length;
        if (const int status = wanted(stretch.edge_id, &count, data); status != status_ok || count < 1) {
            refused |= status != status_ok;
            continue;
        }
        segments += share_segments(tracks, i, stretch.closed ? count : count - 1);
        known += stretch.length;
    }
    if (!(known > 0))
        return refused ? -1 : 0;
    const int all = std::max(1, static_cast<int>(std::lround(segments * whole / known)));
    return track.closed ? all : all + 1;
}
