// Cuts a curve in two. Both parts are made in records of their own, with samples and measures, and then get their
// identities; only when nothing can fail any more does the curve that is cut become one of them.
#include "kordo/xyztopo/curve_edits.h"

#include "kordo/core/curve_sampling.h"
#include "kordo/core/identities.h"
#include "kordo/xyztopo/proximity_grid.h"

#include <algorithm>
#include <cmath>
#include <utility>

// The two parts of a curve, from its first end to the cut and on to its last end.
struct split_parts {
    owned<kordo_curve> part[2];

    kordo_curve &first() { return *part[0]; }
    kordo_curve &second() { return *part[1]; }
};

// ---- The place of the cut ----

// A sample of the edge about the part s of the way between two samples, s by parameter.
static bool sample_edge(kordo_curve &curve, const curve_sample &a, const curve_sample &b, double s, curve_sample &found)
{
    const double reach = std::min(s, 1 - s); // the first sample tried lies halfway between the two that are given
    const curve_sample low = kordo_sample_between(a, b, s - reach), high = kordo_sample_between(a, b, s + reach);
    return kordo_curve_compute_midsample(curve, low, high, 0, 0.5, 1, found) != 0;
}

// The sample whose foot on the chord ab is at its part t. An edge may run unevenly, so its parameter is sought: by
// secants that keep the foot between their ends. False when the edge gives no sample near there.
static bool find_sample_at_foot(kordo_curve &curve, const curve_sample &a, const curve_sample &b, double t,
                                curve_sample &found)
{
    constexpr int most_steps = 12;
    constexpr double near_enough = 1e-4, too_far = 0.01; // of the chord
    const vec3 chord = b.xyz - a.xyz;
    double s[2] = {0, 1}, miss[2] = {-t, 1 - t}; // on both sides of the foot
    double least = INFINITY;
    int last_side = -1;
    for (int step = 0; step < most_steps && least > near_enough; step++) {
        curve_sample tried;
        const double at = (s[0] * miss[1] - s[1] * miss[0]) / (miss[1] - miss[0]);
        if (!(at > 0 && at < 1) || !sample_edge(curve, a, b, at, tried))
            break;
        const double foot = dot(tried.xyz - a.xyz, chord) / length2(chord);
        const double missed = std::isfinite(foot) ? foot - t : 0; // a closed segment has no chord: any place will do
        if (std::abs(missed) < least) {
            least = std::abs(missed);
            found = tried;
        }
        const int side = missed > 0;
        s[side] = (tried.t - a.t) / (b.t - a.t);
        miss[side] = missed;
        if (side == last_side)
            miss[1 - side] /= 2; // the other end has stayed for too long
        last_side = side;
    }
    return least < too_far;
}

// The point at the part t of the segment ab of a curve.
static curve_sample cut_point(kordo_curve &curve, const curve_sample &a, const curve_sample &b, double t)
{
    const kordo_face &face = *curve.face;
    const curve_sample even = kordo_sample_between(a, b, t);
    curve_sample found;
    if ((curve.flags & kordo_curve_shifted) || !curve.cad_edge || !face.cad_face || t == 0 || t == 1 ||
        !find_sample_at_foot(curve, a, b, t, found))
        return even;
    kordo_face_take_period(face, 0.5 * (a.uv + b.uv), found.uv);
    return found;
}

// ---- Samples ----

// What a part has of the curve whatever its ends are.
constexpr uint32_t inherited_flags = kordo_curve_boundary | kordo_curve_required | kordo_curve_required_discretization |
                                     kordo_curve_ridge | kordo_curve_seam | kordo_curve_shifted |
                                     kordo_curve_badly_sampled | kordo_curve_refinement_incomplete |
                                     kordo_curve_degenerated_candidate | kordo_curve_degenerated;

// Both parts with a copy of segment (k, k + 1) at the cut.
static int make_parts(const kordo_curve &curve, int k, split_parts &parts)
{
    for (owned<kordo_curve> &made : parts.part) {
        made = kordo_curve_new(*curve.face, curve.cad_edge);
        if (!made)
            return status_no_memory;
        made->flags = (curve.flags & inherited_flags) | kordo_curve_split_piece;
        made->midsample_adapt_count = curve.midsample_adapt_count;
        made->discretization_deviation = curve.discretization_deviation;
    }
    kordo_curve &first = parts.first(), &second = parts.second();
    TRY(first.samples.resize(k + 2));
    TRY(second.samples.resize(curve.samples.count - k));
    std::copy_n(curve.samples.data, first.samples.count, first.samples.data);
    std::copy_n(curve.samples.data + k, second.samples.count, second.samples.data);
    first.first_sample = curve.first_sample;
    first.last_sample = k + 1;
    second.first_sample = 0;
    second.last_sample = curve.last_sample - k;
    return status_ok;
}

// Ends the first part and begins the second at the cut; a sample too close to it goes.
static void join_at(const curve_sample &cut, double t, split_parts &parts)
{
    constexpr double close2 = 0.01; // squared, in lengths of the segment
    kordo_curve &first = parts.first(), &second = parts.second();
    const vec2 a = second.samples[0].uv, b = first.samples[first.last_sample].uv;
    if (length2(cut.uv - (t > 0.5 ? b : a)) < close2 * length2(b - a)) {
        if (t > 0.5 && second.last_sample - second.first_sample > 1)
            second.first_sample++;
        else if (t <= 0.5 && first.last_sample - first.first_sample > 1)
            first.last_sample--;
    }
    first.samples[first.last_sample] = cut;
    second.samples[second.first_sample] = cut;
}

// Refines the samples next to the cut; the ends stay as they are.
static int sample_cut_end(kordo_curve &part, int end)
{
    kordo_curve_update_lengths(part);
    return part.cad_edge ? kordo_curve_rediscretize(part, end) : status_ok;
}

// Gives a part the CAD edges of the samples `low` to `high` of a curve that has several. `offset` leads from places in
// the curve to places in the part.
static int share_sources(const kordo_curve &curve, int low, int high, int offset, kordo_curve &part)
{
    const auto place = [&](int sample) { return std::clamp(sample + offset, part.first_sample, part.last_sample); };
    buffer<kordo_curve_source> &sources = part.sources;
    if (curve.sources.count > 1) {
        for (const kordo_curve_source &source : sources)
            orvel_cad_edge_delete(source.cad_edge);
        sources.clear();
        TRY(sources.reserve(curve.sources.count));
        for (const kordo_curve_source &source : curve.sources) {
            if (std::min(source.last, high) <= std::max(source.first, low))
                continue;
            sources.data[sources.count++] = {orvel_cad_edge_clone(source.cad_edge), place(source.first),
                                             place(source.last)};
            if (!sources.back().cad_edge)
                return status_no_memory;
        }
    }
    if (!sources.empty()) {
        sources[0].first = part.first_sample;
        sources.back().last = part.last_sample;
    }
    return status_ok;
}

void kordo_curve_share_window(kordo_curve &first, kordo_curve &second)
{
    const double sum = first.xyz_length + second.xyz_length;
    first.lt1 = second.lt0 = first.lt0 + (second.lt1 - first.lt0) * (sum > 0 ? first.xyz_length / sum : 0);
}

static void measure_parts(const kordo_curve &curve, split_parts &parts)
{
    for (owned<kordo_curve> &part : parts.part) {
        kordo_curve_update_lengths(*part);
        part->chord_deviation = kordo_curve_max_chord_deviation(*part);
    }
    parts.first().lt0 = curve.lt0;
    parts.second().lt1 = curve.lt1;
    kordo_curve_share_window(parts.first(), parts.second());
}

// Both parts, complete but for their identities. The curve stays as it is.
static int cut_samples(const kordo_curve &curve, int k, double t, bool seam, split_parts &parts)
{
    TRY(make_parts(curve, k, parts));
    kordo_curve &first = parts.first(), &second = parts.second();
    if (seam) {
        first.flags |= kordo_curve_shifted;
        second.flags |= kordo_curve_shifted;
    } else {
        join_at(cut_point(first, curve.samples[k], curve.samples[k + 1], t), t, parts);
        second.midsample_adapt_count = first.midsample_adapt_count;
        TRY(sample_cut_end(first, kordo_last_end));
        TRY(sample_cut_end(second, kordo_first_end));
    }
    TRY(share_sources(curve, curve.first_sample, k + 1, first.first_sample - curve.first_sample, first));
    TRY(share_sources(curve, k, curve.last_sample, second.last_sample - curve.last_sample, second));
    measure_parts(curve, parts);
    return status_ok;
}

// ---- Identities ----

// Takes back the identities given since it was made, and what the grid knows of the piece, unless told to keep them.
struct identity_guard {
    kordo_curve &piece;
    kordo_face &face = *piece.face;
    kordo_model &model = *face.model;
    const int edges = model.xyz_edges.count(), vertices = model.xyz_vertices.count(), points = face.uv_points.count();
    bool keep = false;

    ~identity_guard()
    {
        if (keep)
            return;
        for (int i = 1; i <= piece.cells.count(); i++)
            hash_remove(model.grid_cells[piece.cells.key(i)], piece.xyz_edge_id);
        kordo_forget_after(model.xyz_edges, edges);
        kordo_forget_after(model.xyz_vertices, vertices);
        kordo_forget_after(face.uv_points, points);
        model.edge_curve_refs.count = edges + 1;
    }
};

// The ids at the cut, by the end of the whole curve to which their part runs.
struct cut_ids {
    int vertices[2] = {0, 0};
    int uv_points[2] = {0, 0};
};

// Makes one vertex of the cut, and one uv point unless it is a seam.
static int make_ids(kordo_curve &first, kordo_curve &second, bool seam, cut_ids &ids)
{
    kordo_face &face = *first.face;
    ids = {{kordo_model_new_xyz_vertex(first), kordo_model_new_xyz_vertex(second)},
           {kordo_face_new_uv_point(first), kordo_face_new_uv_point(second)}};
    const bool made = ids.vertices[0] && ids.vertices[1] && ids.uv_points[0] && ids.uv_points[1] &&
                      kordo_model_merge_xyz_vertices(*face.model, ids.vertices[0], ids.vertices[1]) > 0 &&
                      (seam || kordo_face_merge_uv_points(face, ids.uv_points[0], ids.uv_points[1]) > 0);
    return made ? status_ok : status_no_memory;
}

// Everything that can fail about the identities of a piece that takes the end `moved` of the curve.
static int identify_piece(kordo_curve &curve, kordo_curve &piece, int moved, int vertex_id, bool seam, cut_ids &ids)
{
    kordo_face &face = *curve.face;
    kordo_model &model = *face.model;
    piece.xyz_edge_id = kordo_model_new_xyz_edge(piece);
    TRY(hash_stored(piece.xyz_edge_id));
    const bool is_first = moved == kordo_first_end;
    TRY(make_ids(is_first ? piece : curve, is_first ? curve : piece, seam, ids));
    TRY(face.curves.reserve(face.curves.count() + 1));
    int_set &edges_at_end = kordo_curve_vertex(curve, moved).edge_ids;
    TRY(hash_reserve(edges_at_end, edges_at_end.count() + 1));
    if (!model.grid_cells.empty())
        TRY(kordo_proximity_grid_insert_curve(piece));
    if (vertex_id && kordo_model_merge_xyz_vertices(model, vertex_id, ids.vertices[0]) == 0)
        return status_no_memory;
    return status_ok;
}

// ---- The curve becomes its two parts ----

static void take_samples(kordo_curve &curve, kordo_curve &part)
{
    curve.samples.swap(part.samples);
    curve.first_sample = part.first_sample;
    curve.last_sample = part.last_sample;
    curve.sources.swap(part.sources);
    curve.lt0 = part.lt0;
    curve.lt1 = part.lt1;
    curve.uv_length = part.uv_length;
    curve.xyz_length = part.xyz_length;
    curve.chord_deviation = part.chord_deviation;
    curve.midsample_adapt_count = part.midsample_adapt_count;
    curve.flags |= part.flags;
}

static void take_origin(const kordo_curve &curve, kordo_curve &piece)
{
    piece.edge_key = curve.edge_key;
    piece.uv_component_id = curve.uv_component_id;
    piece.multiplicity = curve.multiplicity;
    piece.shared = curve.shared;
    if (piece.shared)
        piece.shared->reference_count++;
}

// Gives the piece the end `moved` of the curve with all its properties, and both their ends at the cut.
static void take_end(kordo_curve &curve, kordo_curve &piece, int moved, const cut_ids &ids)
{
    kordo_face &face = *curve.face;
    for (const uint32_t *flag : {kordo_curve_end_required, kordo_curve_end_corner, kordo_curve_end_artificial}) {
        piece.flags |= curve.flags & flag[moved];
        curve.flags &= ~flag[moved];
    }
    piece.end_tags[moved] = std::exchange(curve.end_tags[moved], false);

    int_vector &edges_at_point = kordo_curve_uv_point(curve, moved).edge_ids;
    int *entry = std::find(edges_at_point.begin(), edges_at_point.end(), curve.xyz_edge_id);
    if (entry != edges_at_point.end())
        *entry = piece.xyz_edge_id;

    piece.xyz_vertex_ids[moved] = std::exchange(curve.xyz_vertex_ids[moved], ids.vertices[1 - moved]);
    piece.xyz_vertex_ids[1 - moved] = ids.vertices[moved];
    piece.uv_point_ids[moved] = std::exchange(curve.uv_point_ids[moved], ids.uv_points[1 - moved]);
    piece.uv_point_ids[1 - moved] = ids.uv_points[moved];

    kordo_xyz_vertex &vertex = kordo_curve_vertex(piece, moved);
    (void)hash_insert(vertex.edge_ids, piece.xyz_edge_id); // there is room
    if (vertex.id != kordo_curve_vertex(curve, kordo_first_end).id &&
        vertex.id != kordo_curve_vertex(curve, kordo_last_end).id)
        hash_remove(vertex.edge_ids, curve.xyz_edge_id);

    face.split_mark_counter++;
    for (int id : ids.uv_points)
        face.uv_points[id]->split_mark = face.split_mark_counter;
}

int kordo_curve_split(kordo_curve &curve, int k, int vertex_id, double t, bool seam, bool first_to_new,
                      kordo_curve *&piece)
{
    const int first = curve.first_sample, last = curve.last_sample;
    piece = nullptr;
    if (!(t >= 0 && t <= 1) || k < first || k >= last || (k == first && t == 0) || (k == last - 1 && t == 1))
        return status_ok;

    kordo_face &face = *curve.face;
    kordo_model &model = *face.model;
    const int moved = first_to_new ? kordo_first_end : kordo_last_end;
    split_parts parts;
    TRY(cut_samples(curve, k, t, seam, parts));
    owned<kordo_curve> &made = parts.part[moved];
    cut_ids ids;
    {
        identity_guard guard{*made};
        TRY(identify_piece(curve, *made, moved, vertex_id, seam, ids));
        guard.keep = true;
    }

    // Nothing fails from here on.
    if (curve.flags & kordo_curve_required_discretization) {
        kordo_trace(model, 5, "  Warning : splitting a curve with a required discretization @%ld\n", face.face_id);
        model.required_discretization_conflicts++;
    }
    take_origin(curve, *made);
    take_end(curve, *made, moved, ids);
    take_samples(curve, *parts.part[1 - moved]);
    piece = made.get();
    piece->index_in_face = face.curves.count();
    (void)face.curves.append(std::move(made)); // there is room
    for (const kordo_curve *part : {&curve, piece})
        kordo_curve_xyz_edge(*part).mark = 0;
    return status_ok;
}
