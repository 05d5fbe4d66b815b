// Boundary curves of one face that touch or cross where they should not. A grid over the parameter plane holds all
// their segments; those that meet away from a common corner are reported, and their samples are moved back onto the
// edges' own curves in space. Where that does not part them, all curves of the face get a finer sampling.
#include "kordo/core/face_geometry.h"

#include "foundation/geometry.h"
#include "foundation/grid.h"
#include "foundation/surface_inverse.h"
#include "kordo/core/curve_sampling.h"
#include "kordo/uvtopo/uv_corrections.h"
#include "kordo/xyztopo/curve_measure.h"

#include <algorithm>

constexpr double contact_uv = 1e-8;   // in parts of the diagonal of the uv box, squared
constexpr double contact_xyz = 1e-9;  // in parts of the model's size
constexpr double largest_move = 0.01; // squared distance in uv, in parts of the diagonal of the uv box
constexpr int projection_steps = 111;
constexpr int message_close_edges = 5342;
constexpr int message_face_with_close_edges = 5341;

// ---- The segments of the boundary ----

struct kordo_boundary_segment {
    kordo_curve *curve;
    int sample;     // at which it begins
    int stamp;      // last query that met it
    bool isolated;  // its own query met nothing
    vec2 low, high; // the box with which it was entered in the grid
    bool stays[2];  // its ends, where a move back to the edge was tried in vain

    const curve_sample &a() const { return curve->samples[sample]; }
    const curve_sample &b() const { return curve->samples[sample + 1]; }
};

struct kordo_segment_grid {
    owned<grid2d> grid; // of the numbers below
    buffer<kordo_boundary_segment> segments;
    double margin = 0; // of the segments' boxes
    int stamp = 0;
};

static void segment_box(const kordo_boundary_segment &segment, double margin, vec2 &low, vec2 &high)
{
    const vec2 a = segment.a().uv, b = segment.b().uv;
    low = {std::min(a.x, b.x) - margin, std::min(a.y, b.y) - margin};
    high = {std::max(a.x, b.x) + margin, std::max(a.y, b.y) + margin};
}

static int enter_segment(kordo_segment_grid &segments, int i)
{
    kordo_boundary_segment &s = segments.segments[i];
    segment_box(s, segments.margin, s.low, s.high);
    return grid2d_insert_box(*segments.grid, s.low, s.high, i);
}

static int kordo_face_boundary_point_grid(const kordo_face &face, double margin, kordo_segment_grid &made)
{
    made.margin = margin;
    for (kordo_curve *curve : face.curves) {
        if (!kordo_curve_has_length(curve))
            continue;
        for (int i = curve->first_sample; i < curve->last_sample; i++)
            TRY(made.segments.append({curve, i, 0, false, {}, {}, {}}));
    }
    const int count = made.segments.count + 11;
    made.grid = grid2d_new(face.uv_box.low, face.uv_box.high, count, count, 0);
    if (!made.grid)
        return status_no_memory;
    for (int i = 0; i < made.segments.count; i++) {
        TRY(kordo_check_interrupt_in_loop(*face.model->process));
        TRY(enter_segment(made, i));
    }
    return status_ok;
}

// ---- Moving samples back to their edge ----

// Puts a sample where the edge's curve in space meets the surface; `moved` says whether it did.
static int kordo_curve_enhance_support_locally(kordo_curve &curve, int i, double tolerance2, bool &moved)
{
    moved = false;
    orvel_cad_curve3d_fn curve3d = nullptr;
    void *data = nullptr;
    curve_sample &sample = curve.samples[i];
    vec3 target, xyz;
    if (!curve.cad_edge || orvel_cad_edge_get_curve3d(curve.cad_edge, &curve3d, &data) != 0 || !curve3d ||
        curve3d(sample.t, target.data(), data) != 0)
        return status_ok;
    const kordo_face &face = *curve.face;
    surface_projection projection;
    projection.max_steps = projection_steps;
    projection.near_enough2 = INFINITY; // edges may run beside their surface
    vec2 uv = sample.uv;
    if (surface_newton_project(face.cad_face, target, uv, xyz, tolerance2, &projection) != 0 || !(projection.gain > 0))
        return status_ok;
    const double move2 = length2(uv - sample.uv), limit = largest_move * face.uv_diagonal;
    kordo_trace(*face.model, 100,
                move2 > limit ? "Rejecting local support enhancement : %e : %e / %e \n"
                              : "Local support enhancement : %e : %e / %e\n",
                projection.gain, move2, limit);
    if (move2 > limit)
        return status_ok;
    sample.uv = uv;
    sample.xyz = target;
    moved = true;
    return status_ok;
}

// ---- Finer sampling ----

constexpr double outside_box = 1e-4;       // in parts of the extents of the uv box
constexpr double on_chord_uv = 1e-5;       // in parts of its diagonal
constexpr double on_chord_of_model = 1e-6; // in parts of the model's size
constexpr double on_chord_of_face = 5e-6;  // in parts of the face's

struct chord_tolerances {
    double uv2, xyz2;
};

// Is the sample worth its place between a and b? It must lie in the face, between them, and off their chord.
static bool is_useful(const kordo_face &face, const curve_sample &a, const curve_sample &middle, const curve_sample &b,
                      const chord_tolerances &tolerances)
{
    for (int axis : {0, 1}) {
        const double extent = face.uv_extents[axis], x = middle.uv[axis];
        if (x < face.uv_box.low[axis] - outside_box * extent || x > face.uv_box.high[axis] + outside_box * extent ||
            std::fabs(x - a.uv[axis]) > extent || std::fabs(x - b.uv[axis]) > extent)
            return false;
    }
    double t;
    return point_segment_dist2_2d(middle.uv, a.uv, b.uv, t) >= tolerances.uv2 ||
           point_segment_dist2(middle.xyz, a.xyz, b.xyz, t) >= tolerances.xyz2;
}

static int kordo_curve_enhance_discretization(kordo_curve &curve)
{
    const kordo_face &face = *curve.face;
    const double xyz = std::min(on_chord_of_model * face.model->diagonal, on_chord_of_face * face.size);
    const chord_tolerances tolerances = {square(on_chord_uv * face.uv_diagonal), square(xyz)};
    const bool precise = curve.discretization_deviation < tolerances.xyz2;
    kordo_trace(*face.model, 100, "curve %ld : deviation %e / %e\n", curve.xyz_edge_id, curve.discretization_deviation,
                tolerances.xyz2);
    if (precise && !(curve.flags & kordo_curve_refinement_incomplete))
        return status_ok;
    const int old_count = curve.last_sample - curve.first_sample + 1;
    buffer<curve_sample> samples, pending; // the next one on top
    TRY(samples.reserve_exact(2 * old_count));
    TRY(pending.reserve_exact(2 * old_count));
    TRY(samples.append(curve.samples[curve.first_sample]));
    for (int i = curve.last_sample; i > curve.first_sample; i--)
        TRY(pending.append(curve.samples[i]));
    while (pending.count > 0) {
        const curve_sample a = samples.back(), b = pending.back();
        curve_sample middle;
        if (kordo_segment_needs_enhanced_refinement(a, b, square(curve.uv_length), curve) &&
            kordo_curve_compute_midsample(curve, a, b, 0.3, 0.5, 0.7, middle) &&
            is_useful(face, a, middle, b, tolerances)) {
            TRY(pending.append(middle));
            continue;
        }
        TRY(samples.append(b));
        pending.count--;
    }
    curve.samples.swap(samples);
    curve.first_sample = 0;
    curve.last_sample = curve.samples.count - 1;
    if (curve.sources.count > 0) {
        curve.sources[0].first = 0;
        curve.sources[0].last = curve.last_sample;
    }
    kordo_curve_update_lengths(curve);
    curve.chord_deviation = kordo_curve_max_chord_deviation(curve);
    kordo_trace(*face.model, 10, "enhanced discretization@%ld : %ld -> %ld (%e %e)\n", face.face_id, old_count,
                curve.samples.count, tolerances.uv2, tolerances.xyz2);
    return status_ok;
}

// ---- Contacts ----

struct contact_search {
    kordo_face &face;
    kordo_segment_grid segments;
    pair_hash reported; // input edges that touch
    double uv, xyz2;    // tolerances
    int contacts = 0, remaining = 0;
};

// Tells the caller of two of his edges that touch, once.
static int report_contact(contact_search &search, const kordo_boundary_segment &s, const kordo_boundary_segment &t)
{
    const kordo_face &face = search.face;
    if (face.model->process->options.discard_input_topology)
        return status_ok;
    const int a = kordo_curve_input_edge(*s.curve), b = kordo_curve_input_edge(*t.curve),
              known = search.reported.count();
    TRY(hash_stored(hash_insert(search.reported, {a, b})));
    if (search.reported.count() == known)
        return status_ok;
    const vec3 at = t.a().xyz;
    kordo_report_by_original_ids(face, [&](int id) {
        char text[513];
        format_text(
            text,
            " The CAD edges with ids %ld and %ld on the CAD face with id %ld are adjacent and very close around "
            "(%lf, %lf, %lf)\n",
            a, b, id, at.x, at.y, at.z);
        const int data[3] = {id, a, b};
        kordo_message_emit_data(face.model->process, message_close_edges, data, 3, at.data(), 3, text);
    });
    return status_ok;
}

static bool touches_end(const kordo_boundary_segment &s, int end)
{
    return end == kordo_first_end ? s.sample == s.curve->first_sample : s.sample + 1 == s.curve->last_sample;
}

// Do both segments lead to one corner of the face?
static bool share_corner(const kordo_boundary_segment &s, const kordo_boundary_segment &t)
{
    for (int i : {kordo_first_end, kordo_last_end}) {
        for (int j : {kordo_first_end, kordo_last_end}) {
            if (touches_end(s, i) && touches_end(t, j) &&
                kordo_curve_uv_point(*s.curve, i).id == kordo_curve_uv_point(*t.curve, j).id)
                return true;
        }
    }
    return false;
}

static bool touch(const kordo_boundary_segment &s, const kordo_boundary_segment &t, double tolerance)
{
    return segments_intersect_2d(s.a().uv, s.b().uv, t.a().uv, t.b().uv, tolerance);
}

// Whether they meet away from a common corner.
static bool are_in_contact(const kordo_boundary_segment &s, const kordo_boundary_segment &t, double tolerance)
{
    const bool neighbours = t.curve == s.curve && std::abs(t.sample - s.sample) <= 1;
    return !neighbours && touch(s, t, tolerance) && !share_corner(s, t); // few touch
}

// Tries to part two segments by moving their samples back to where their edges run.
static int part(contact_search &search, int i, int j)
{
    buffer<kordo_boundary_segment> &all = search.segments.segments;
    kordo_boundary_segment &s = all[i], &t = all[j];
    int moves = 0;
    for (kordo_boundary_segment *segment : {&s, &t}) {
        for (int end : {0, 1}) {
            bool moved = false;
            if (!segment->stays[end])
                TRY(kordo_curve_enhance_support_locally(*segment->curve, segment->sample + end, search.xyz2, moved));
            segment->stays[end] = !moved;
            moves += moved;
        }
    }
    if (moves > 0) {
        TRY(enter_segment(search.segments, i));
        TRY(enter_segment(search.segments, j));
    }
    if (moves > 0 && !touch(s, t, search.uv))
        search.face.model->removed_self_intersection_count++;
    else
        search.remaining++;
    return status_ok;
}

// Looks for contacts of one segment, and handles them.
static int check_segment(contact_search &search, int i)
{
    kordo_segment_grid &segments = search.segments;
    const int stamp = ++segments.stamp;
    const kordo_boundary_segment s = segments.segments[i];
    vec2 low, high;
    segment_box(s, segments.margin, low, high);
    int contacts = 0;
    grid2d_box_iter it;
    grid2d_box_iter_begin(it, *segments.grid, low, high);
    while (grid2d_box_iter_next(it)) {
        const int j = it.item();
        kordo_boundary_segment &t = segments.segments[j];
        if (t.isolated || t.stamp == stamp)
            continue;
        t.stamp = stamp;
        if (!are_in_contact(s, t, search.uv))
            continue;
        contacts++;
        kordo_trace(*search.face.model, 30, "contact@%ld : curves %ld and %ld\n", search.face.face_id,
                    s.curve->xyz_edge_id, t.curve->xyz_edge_id);
        TRY(report_contact(search, s, t));
        TRY(part(search, i, j));
    }
    segments.segments[i].isolated = contacts == 0;
    search.contacts += contacts;
    return status_ok;
}

static int kordo_face_check_close_adjacent_edges(contact_search &search)
{
    kordo_face &face = search.face;
    for (int i = 0; i < search.segments.segments.count; i++) {
        TRY(kordo_check_interrupt_in_loop(*face.model->process));
        TRY(check_segment(search, i));
    }
    if (search.contacts > 0) {
        kordo_report_by_original_ids(face, [&](int id) {
            char text[513];
            format_text(text, " The CAD face with id %ld contains some adjacent and very close CAD edges\n", id);
            kordo_message_emit_data(face.model->process, message_face_with_close_edges, &id, 1, nullptr, 0, text);
        });
    }
    face.model->remaining_self_intersection_count += search.remaining;
    if (search.remaining == 0)
        return status_ok;
    for (kordo_curve *curve : face.curves) {
        if (kordo_curve_is_edge(curve))
            TRY(kordo_curve_enhance_discretization(*curve));
    }
    kordo_face_fix_uv_uturns(face);
    return status_ok;
}

static double contact_distance(const kordo_face &face)
{
    return square(contact_uv * face.uv_diagonal);
}

// Most faces have none, and then a look at the pairs in each cell is all there is to do.
int kordo_face_has_contacts(const kordo_face &face, bool &has)
{
    kordo_segment_grid segments;
    const double uv = contact_distance(face);
    TRY(kordo_face_boundary_point_grid(face, uv, segments));
    const buffer<grid2d::entry> &entries = segments.grid->entries;
    has = false;
    for (const int head : segments.grid->heads)
        for (int i = head; i; i = entries[i].next) {
            TRY(kordo_check_interrupt_in_loop(*face.model->process)); // a cell may hold thousands
            const kordo_boundary_segment &t = segments.segments[entries[i].item];
            for (int j = entries[i].next; j; j = entries[j].next) {
                const kordo_boundary_segment &s = segments.segments[entries[j].item];
                if (s.low.x <= t.high.x && t.low.x <= s.high.x && s.low.y <= t.high.y && t.low.y <= s.high.y &&
                    are_in_contact(s, t, uv)) {
                    has = true;
                    return status_ok;
                }
            }
        }
    return status_ok;
}

int kordo_face_process_geometry(kordo_face &face)
{
    const double uv = contact_distance(face);
    contact_search search{face, {}, {}, uv, square(contact_xyz * face.model->diagonal)};
    TRY(hash_resize(search.reported, 5, 5));
    TRY(kordo_face_boundary_point_grid(face, uv, search.segments));
    return kordo_face_check_close_adjacent_edges(search);
}
