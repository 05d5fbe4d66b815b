// The search for what corresponds on the two sides of one periodicity, in steps:
// - the curves that bound either side, with a trial point at each of their ends (edges_bis.cpp);
// - for each end its possible images on the other side: an end there, or a place inside a curve (trial_points.cpp);
// - combinations, which choose one image for every end (combinations.cpp);
// - the pieces of curves between the points of a combination, and how far they lie apart (piece_matching.cpp);
// - with the best combination: cuts where only one side has a point, and what corresponds into classes (history.cpp).
//
// All of it works on `recovery` in the state of the periodicities.
#pragma once

#include "kordo/periodicity/state.h"
#include "kordo/xyztopo/curve_measure.h"

// The specification at work.
struct kordo_recovery_job {
    kordo_model &model;
    const kordo_periodicity_spec &spec;
    bool of_faces;

    kordo_periodicity_state &state() const { return *model.periodicity; }
    kordo_periodicity_recovery &recovery() const { return model.periodicity->recovery; }
    double tolerance() const { return model.process->options.periodic_tolerance.absolute; }
};

// ---- Curves and points ----

// Lists the curves of both sides. `removed` tells that a face of them is gone.
[[nodiscard]] int kordo_edges_bis_init(const kordo_recovery_job &job, bool &removed);

// The record of an xyz edge on a side, or -1.
int kordo_edges_bis_find(const kordo_recovery_side &side, int edge_id);

// A curve of an edge that is still there, that with the edge's own id first; null when there is none.
kordo_curve *kordo_periodic_curve(const kordo_model &model, int edge_id);

// Whether a place is far enough from both ends of a curve to be cut.
bool kordo_curve_can_split_at(const kordo_curve &curve, const kordo_place &at);

// Finds the trial points with their images. -1 when an end has none.
[[nodiscard]] int kordo_trial_points_build(const kordo_recovery_job &job);

// ---- Combinations ----

// Fixes the choices that are forced, and ties ends that must move together. -1 when no combination can be good.
[[nodiscard]] int kordo_combination_init(kordo_model &model);

// Where the search for the next coherent combination starts: at the current one, at the one in which all tied ends take
// their second images, after the one in which all ends take their first, or after the current one.
enum class kordo_combination_start { at, linked, after_first, after };

// False when there is none left.
bool kordo_combination_next(kordo_periodicity_recovery &recovery, kordo_combination_start start);

// ---- Pieces ----

// The next two points along a record between which it has no partner yet; false at its end.
bool kordo_edges_bis_next_pair(kordo_periodicity_recovery &recovery, kordo_edges_bis_record &record, int_pair &points);

// Finds the pieces that join two points of a side, and those that join their images. Inner pieces are those between
// the faces of a side, and inside them.
[[nodiscard]] int kordo_combination_check_pair(const kordo_recovery_job &job, int side, const int_pair &points,
                                               bool inner);

// Gives every row of a matrix, stored by rows, a column of its own, so that the costs add up to the least total:
// infinite when that is impossible. Rows must not be more than columns. The first of equal assignments wins.
[[nodiscard]] int kordo_best_assignment(const buffer<double> &costs, int rows, int columns, buffer<int> &column_of,
                                        double &total);

// Pairs these pieces as near to each other as possible, and notes the pairs. The sum of the distances is infinite when
// that can't be done within the tolerance.
[[nodiscard]] int kordo_combination_match_edges(const kordo_recovery_job &job, double &sum);

// The points of a piece from its first end to its second one.
[[nodiscard]] int kordo_piece_points(const kordo_periodicity_recovery &recovery, const kordo_piece &piece,
                                     buffer<vec3> &points);

// ---- The curves behind chords ----

// The height of the arc over the segment after point `k`, at the place nearest to `p`, from how much a polyline between
// two of its points turns there. A corner of the curve itself counts as an arc too: beside one the height is more than
// there is.
template <class position> double polyline_arc_height(position point_of, int first, int last, int k, const vec3 &p)
{
    double t = 0;
    (void)point_segment_dist2(p, point_of(k), point_of(k + 1), t);
    const auto turn_at = [&](int i) {
        if (i <= first || i >= last)
            return 0.0;
        const vec3 before = point_of(i) - point_of(i - 1), after = point_of(i + 1) - point_of(i);
        return std::atan2(length(cross(before, after)), dot(before, after));
    };
    const double highest = length(point_of(k + 1) - point_of(k)) * std::max(turn_at(k), turn_at(k + 1)) / 8;
    return 4 * t * (1 - t) * highest;
}

// ---- Result ----

// What the search for one specification comes to, unless an error ends it.
enum class kordo_recovery_answer {
    matched,      // what corresponds is in classes
    search_again, // a cut reached curves that the search knew as whole
    refused,      // the two sides do not correspond
};

// Cuts both sides where the best combination has points, and enters what corresponds into classes.
[[nodiscard]] int kordo_periodicity_read_history(const kordo_recovery_job &job, kordo_recovery_answer &answer);
