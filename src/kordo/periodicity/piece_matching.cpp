// The points of a combination cut the curves of both sides into pieces. A piece corresponds to the one between the
// images of its ends; where several curves join the same points, to the one that lies nearest.
#include "kordo/core/polyline_distance.h"
#include "kordo/periodicity/recovery.h"
#include "kordo/periodicity/transformations.h"

// ---- Pieces ----

static bool is_matched(const kordo_periodicity_recovery &recovery, const kordo_edges_bis_record &record, int a, int b)
{
    return int_pair_multimap_find(recovery.matched_pairs, record.number, {a, b}) ||
           int_pair_multimap_find(recovery.matched_pairs, record.number, {b, a});
}

bool kordo_edges_bis_next_pair(kordo_periodicity_recovery &recovery, kordo_edges_bis_record &record, int_pair &points)
{
    const int_vector &list = record.points;
    const auto is_used = [&](int position) { return recovery.used[list[position] - 1] != 0; };
    for (int p = 0; p + 1 < list.count; p++) {
        int q = p + 1;
        while (q < list.count && !is_used(q))
            q++;
        if (!is_used(p) || q == list.count || record.handled[q] || is_matched(recovery, record, list[p], list[q]))
            continue;
        record.handled[p] = record.handled[q] = 1;
        points = {list[p], list[q]};
        return true;
    }
    return false;
}

// The pieces of a record between two points, one of which may be at both ends. None goes through a used point.
static int add_pieces(kordo_periodicity_recovery &recovery, int side, int record_index, int a, int b)
{
    kordo_recovery_side &at = recovery.sides[side];
    const int_vector &list = at.edges_bis[record_index]->points;
    const auto is_clear = [&](int from, int to) {
        for (int p = std::min(from, to) + 1; p < std::max(from, to); p++)
            if (recovery.used[list[p] - 1])
                return false;
        return true;
    };
    for (int from = 0; from < list.count; from++)
        for (int to = 0; list[from] == a && to < list.count; to++)
            if (list[to] == b && from != to && is_clear(from, to))
                TRY(at.candidates.append({side, record_index, {from, to}, {a, b}}));
    return status_ok;
}

// Lists the pieces of a side that join two of its points.
static int kordo_combination_shared_edges(const kordo_recovery_job &job, int side, int a, int b, bool inner)
{
    kordo_periodicity_recovery &recovery = job.recovery();
    kordo_recovery_side &at = recovery.sides[side];
    const kordo_trial_point &point_a = recovery.trial_points[a - 1], &point_b = recovery.trial_points[b - 1];
    at.candidates.clear();
    recovery.closed_loop = a == b;
    for (const kordo_trial_point *point : {&point_a, &point_b})
        if (point->kind == kordo_trial_inside_curve) {
            const int record = kordo_edges_bis_find(at, kordo_curve_xyz_edge(*point->curve).id);
            return is_matched(recovery, *at.edges_bis[record], a, b) ? status_ok
                                                                     : add_pieces(recovery, side, record, a, b);
        }
    const int_set &edges = job.model.xyz_vertices[point_a.vertex]->edge_ids;
    for (int i = 1; i <= edges.count(); i++) {
        // An edge stands there once for each of its curves.
        const int id = edges.key(i), edge = job.model.xyz_edges[id]->id, record = kordo_edges_bis_find(at, edge);
        if (record < 0 || id != at.edges_bis[record]->curve->xyz_edge_id)
            continue;
        const kordo_edges_bis_record &r = *at.edges_bis[record];
        if ((r.kind != kordo_record_boundary) == inner && !is_matched(recovery, r, a, b))
            TRY(add_pieces(recovery, side, record, a, b));
    }
    return status_ok;
}

static int image_of(const kordo_periodicity_recovery &recovery, int number)
{
    const kordo_trial_point &point = recovery.trial_points[number - 1];
    return point.images[number <= recovery.end_count ? recovery.choice[number - 1] : 0];
}

int kordo_combination_check_pair(const kordo_recovery_job &job, int side, const int_pair &points, bool inner)
{
    const kordo_periodicity_recovery &recovery = job.recovery();
    TRY(kordo_combination_shared_edges(job, side, points.a, points.b, inner));
    return kordo_combination_shared_edges(job, 1 - side, image_of(recovery, points.a), image_of(recovery, points.b),
                                          inner);
}

int kordo_piece_points(const kordo_periodicity_recovery &recovery, const kordo_piece &piece, buffer<vec3> &points)
{
    const kordo_curve &curve = *recovery.sides[piece.side].edges_bis[piece.record]->curve;
    const int way = piece.positions[0] < piece.positions[1] ? 1 : -1;
    const kordo_trial_point *ends[2];
    int samples[2]; // first and last one of the piece
    for (int end = 0; end < 2; end++) {
        ends[end] = &recovery.trial_points[piece.points[end] - 1];
        const bool runs_away = (end == 0) == (way == 1); // from this end to later samples
        samples[end] = ends[end]->kind == kordo_trial_inside_curve ? ends[end]->segment + (runs_away ? 1 : 0)
                       : runs_away                                 ? curve.first_sample
                                                                   : curve.last_sample;
    }
    points.clear();
    if (ends[0]->kind == kordo_trial_inside_curve)
        TRY(points.append(ends[0]->xyz));
    for (int k = samples[0]; way * k <= way * samples[1]; k += way)
        TRY(points.append(curve.samples[k].xyz));
    return ends[1]->kind == kordo_trial_inside_curve ? points.append(ends[1]->xyz) : status_ok;
}

// ---- Distances ----

// How far the inner points of a polyline lie at most from the curve through the points of another one.
static double one_way_distance(const buffer<vec3> &from, const buffer<vec3> &to, double near_enough)
{
    const auto point_of = [&to](int k) { return to[k]; };
    const int last = to.count - 1;
    double largest = 0;
    for (int i = 1, at = 0; i + 1 < from.count && last > 0; i++) {
        const double step2 = length2(from[i] - from[i - 1]);
        const double d2 = polyline_advance(point_of, last, at, from[i], step2, near_enough * near_enough);
        largest = std::max(largest, std::sqrt(d2) - polyline_arc_height(point_of, 0, last, at, from[i]));
    }
    return largest;
}

// How far a piece of side 0, moved to side 1, lies from a piece there. Ends that could be sewn don't count.
static int kordo_edge_image_distance(const kordo_recovery_job &job, const kordo_piece &piece, const kordo_piece &other,
                                     double &distance)
{
    buffer<vec3> moved, there;
    TRY(kordo_piece_points(job.recovery(), piece, moved));
    TRY(kordo_piece_points(job.recovery(), other, there));
    for (vec3 &p : moved) {
        const vec3 from = p;
        TRY(kordo_point_map_apply(job.spec.forward, from, p));
    }
    distance =
        std::max(one_way_distance(moved, there, job.tolerance()), one_way_distance(there, moved, job.tolerance()));
    const double sewn = job.model.process->options.sewing_tolerance.absolute;
    for (const double apart : {length(moved[0] - there[0]), length(moved.back() - there.back())})
        if (apart > sewn)
            distance = std::max(distance, apart);
    return status_ok;
}

// ---- Assignment ----

namespace
{

struct assignment_search {
    const buffer<double> &costs;
    int rows, columns;
    buffer<int> column_of; // by row
    buffer<char> taken;
    buffer<int> &best;
    double &least;

    void go_on(int row, double sum)
    {
        if (row == rows) {
            least = sum;
            std::copy(column_of.begin(), column_of.end(), best.begin());
            return;
        }
        for (int column = 0; column < columns; column++) {
            const double total = sum + costs[row * columns + column];
            if (taken[column] || !(total < least))
                continue;
            taken[column] = 1;
            column_of[row] = column;
            go_on(row + 1, total);
            taken[column] = 0;
        }
    }
};

} // namespace

int kordo_best_assignment(const buffer<double> &costs, int rows, int columns, buffer<int> &column_of, double &total)
{
    assignment_search search{costs, rows, columns, {}, {}, column_of, total};
    total = INFINITY;
    TRY(search.column_of.resize(rows));
    TRY(search.taken.resize(columns));
    TRY(column_of.resize(rows));
    search.go_on(0, 0);
    return status_ok;
}

static int add_match(kordo_periodicity_recovery &recovery, const kordo_piece_match &match)
{
    TRY(recovery.history.append(match));
    for (const kordo_piece &piece : match.pieces) {
        const int number = recovery.sides[piece.side].edges_bis[piece.record]->number;
        TRY(hash_stored(int_pair_multimap_insert(recovery.matched_pairs, number, {piece.points[0], piece.points[1]})));
    }
    return status_ok;
}

int kordo_combination_match_edges(const kordo_recovery_job &job, double &sum)
{
    kordo_periodicity_recovery &recovery = job.recovery();
    const buffer<kordo_piece> &pieces = recovery.sides[0].candidates, &others = recovery.sides[1].candidates;
    buffer<double> costs;
    buffer<int> partners;
    for (const kordo_piece &piece : pieces)
        for (const kordo_piece &other : others) {
            double distance = 0;
            TRY(kordo_edge_image_distance(job, piece, other, distance));
            TRY(costs.append(distance <= job.tolerance() ? distance : INFINITY));
        }
    TRY(kordo_best_assignment(costs, pieces.count, others.count, partners, sum));
    // A loop is there in both directions, one after the other.
    for (int i = 0; sum < INFINITY && i < pieces.count; i += recovery.closed_loop ? 2 : 1)
        TRY(add_match(recovery, {{pieces[i], others[partners[i]]}, costs[i * others.count + partners[i]]}));
    return status_ok;
}
