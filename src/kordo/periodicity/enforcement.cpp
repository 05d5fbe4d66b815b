// Makes the two sides of every periodicity correspond, one specification after the other. What can't be kept is told to
// the caller, and the model is meshed without it.
#include "kordo/periodicity/periodicity.h"
#include "kordo/periodicity/recovery.h"
#include "kordo/periodicity/transformations.h"

using answer = kordo_recovery_answer;

// ---- The search for the best combination ----

namespace
{

struct combination_search {
    const kordo_recovery_job &job;
    double best_total = INFINITY;
    int evaluated = 0;
    int printed = -1; // progress in percent
    double scale = 1; // evaluations for 100 percent

    kordo_periodicity_recovery &recovery() const { return job.recovery(); }
};

constexpr int most_evaluations = 50;

} // namespace

// How many combinations there may be.
static double degrees_of_freedom(const kordo_periodicity_recovery &recovery)
{
    double product = 1;
    for (int end = 0; end < recovery.end_count; end++)
        product *= recovery.trial_points[end].image_count;
    return product;
}

// Adds up the distances along the records of a side; `total` is infinite when the combination is no good.
static int evaluate_side(const combination_search &search, int side, bool inner, double &total)
{
    kordo_periodicity_recovery &recovery = search.recovery();
    for (kordo_edges_bis_record *record : recovery.sides[side].edges_bis) {
        int_pair points;
        if ((record->kind != kordo_record_boundary) != inner)
            continue;
        while (total < search.best_total && kordo_edges_bis_next_pair(recovery, *record, points)) {
            double sum = 0;
            TRY(kordo_combination_check_pair(search.job, side, points, inner));
            const int count = recovery.sides[0].candidates.count;
            if (count != recovery.sides[1].candidates.count) {
                kordo_trace(search.job.model, 100,
                            inner ? "  V0 : changing combination because of incoherency\n"
                                  : "changing combination because of incoherency\n");
                sum = INFINITY;
            } else if (count > 0) {
                TRY(kordo_combination_match_edges(search.job, sum));
            }
            total += sum;
        }
    }
    return status_ok;
}

static void print_progress(combination_search &search)
{
    const int percent = static_cast<int>(search.evaluated * 100 / search.scale);
    if (percent != search.printed)
        kordo_trace(search.job.model, 100, "complex periodicity recovery progress : %ld %%\n", percent);
    search.printed = percent;
    kordo_trace(search.job.model, 100, "cbi %ld\n", ++search.evaluated);
}

static int evaluate_combination(combination_search &search)
{
    kordo_periodicity_recovery &recovery = search.recovery();
    double total = 0;
    print_progress(search);
    recovery.history.clear();
    multimap_clear(recovery.matched_pairs);
    for (const bool inner : {false, true})
        for (int side = 0; side < 2; side++)
            TRY(evaluate_side(search, side, inner, total));
    if (total < search.best_total) {
        search.best_total = total;
        recovery.best_history.swap(recovery.history);
    }
    for (const kordo_recovery_side &side : recovery.sides)
        for (kordo_edges_bis_record *record : side.edges_bis)
            record->handled.fill(0);
    return status_ok;
}

static int search_combinations(combination_search &search)
{
    constexpr int pairs_of_record = 3;
    kordo_periodicity_recovery &recovery = search.recovery();
    const kordo_model &model = search.job.model;
    const int records = std::max(recovery.sides[0].edges_bis.count() + recovery.sides[1].edges_bis.count(), 1);
    TRY(multimap_init(recovery.matched_pairs, records, records, pairs_of_record, pairs_of_record));
    const double freedom = degrees_of_freedom(recovery);
    search.scale = std::min<double>(freedom, most_evaluations);
    kordo_trace(model, 100, "Liberty degre number : %ld\n", static_cast<long long>(std::min(freedom, 1e18)));
    kordo_trace(model, 100, "Covering combination :\n");

    using start = kordo_combination_start;
    constexpr start order[] = {start::at, start::linked, start::after_first, start::after};
    while (search.evaluated < most_evaluations && !(search.best_total <= search.job.state().early_stop_threshold) &&
           kordo_combination_next(recovery, order[std::min(search.evaluated, 3)]))
        TRY(evaluate_combination(search));
    return status_ok;
}

// ---- One specification ----

// How far a map leads curves of side 0 beyond a box.
static int distance_beyond(const kordo_recovery_job &job, const kordo_point_map &map, const kordo_box<vec3> &box,
                           double &distance)
{
    distance = 0;
    for (const kordo_edges_bis_record *record : job.recovery().sides[0].edges_bis)
        for (const int end : {kordo_first_end, kordo_last_end}) {
            vec3 image, beyond;
            TRY(kordo_point_map_apply(map, kordo_curve_end(*record->curve, end).xyz, image));
            for (int k = 0; k < 3; k++)
                beyond[k] = std::max({box.low[k] - image[k], image[k] - box.high[k], 0.0});
            distance = std::max(distance, length(beyond));
        }
    return status_ok;
}

// Refuses a specification whose map leads somewhere else altogether, and tells where: mostly it is the way back.
static int check_map(const kordo_recovery_job &job, answer &result)
{
    constexpr double far = 0.01; // of the other side's size: what lies nearer is compared curve by curve
    kordo_box<vec3> box;
    for (const kordo_edges_bis_record *record : job.recovery().sides[1].edges_bis)
        for (int k = record->curve->first_sample; k <= record->curve->last_sample; k++)
            box.add(record->curve->samples[k].xyz);
    const double most = far * length(box.extents()) + job.tolerance();
    double distance = 0, back = 0;
    TRY(distance_beyond(job, job.spec.forward, box, distance));
    if (box.empty() || distance <= most)
        return status_ok;
    TRY(distance_beyond(job, job.spec.inverse, box, back));
    kordo_trace(job.model, 0, "The map leads %g away from the CAD %s with id %ld%s\n", distance,
                job.of_faces ? "face" : "edge", job.spec.ids[1].key(1),
                back <= most ? " : is it that of the other direction?" : "");
    result = answer::refused;
    return status_ok;
}

static int recover(const kordo_recovery_job &job, int number, double &distance, answer &result)
{
    kordo_model &model = job.model;
    combination_search search{job};
    bool removed = false;
    result = answer::matched;
    kordo_trace(model, 100, "Initializing the edges_bis array\n");
    TRY(kordo_edges_bis_init(job, removed));
    if (removed) {
        kordo_trace(model, 5, "a periodic face has been removed : treat another periodicity\n");
        kordo_trace(model, 100, "periodic entities removed : keep going without this periodicity requirement\n");
        // When all of them are gone there is nothing left to correspond.
        if (job.recovery().sides[0].face_ids.count() + job.recovery().sides[1].face_ids.count() > 0)
            result = answer::refused;
        return status_ok;
    }
    TRY(check_map(job, result));
    if (result == answer::refused)
        return status_ok;
    kordo_trace(model, 100, "Completing the edges_bis array, construction of the trial_points array\n");
    TRY(kordo_trial_points_build(job));
    TRY(kordo_combination_init(model));
    TRY(search_combinations(search));
    if (search.evaluated == 0) {
        kordo_trace(model, 20, "No combination covered by the algorithm for %s periodicity %ld\n",
                    job.of_faces ? "face" : "edge", number);
        result = answer::refused;
        return status_ok;
    }
    if (search.best_total == INFINITY) // the sum of any number of distances, each within the tolerance, is all right
        kordo_trace(model, 0, "The distance between the periodic entities is too high\n");
    kordo_trace(model, 100, "complex periodicity recovery progress : 100%%\n");
    kordo_trace(model, 100, "reading history\n");
    distance = search.best_total;
    return kordo_periodicity_read_history(job, result);
}

// Repeats the search when a cut has changed the curves on which it was based: not for ever, since maps that contradict
// each other could ask for one cut after the other.
static int kordo_periodicity_recover_spec(const kordo_recovery_job &job, int number, answer &result)
{
    constexpr int most_reruns = 10;
    kordo_periodicity_state &state = job.state();
    double distance = INFINITY; // stays so when the faces are gone
    const int status = recover(job, number, distance, result);
    state.recovery = {};
    TRY(status);
    if (result == answer::search_again && ++state.rerun_count > most_reruns) {
        kordo_trace(job.model, 20, "fail in armonizing process : too much iteration\n");
        result = answer::refused;
    }
    if (result == answer::search_again)
        TRY(kordo_periodicity_recover_spec(job, -1, result));
    return result == answer::refused || distance == INFINITY ? status_ok : state.distances.append(distance);
}

// ---- All of them ----

static void tell_unknown_ids(const kordo_model &model, const kordo_periodicity_spec &spec, bool of_faces)
{
    for (const int_set &ids : spec.ids)
        for (int i = 1; i <= ids.count(); i++)
            if (of_faces ? !kordo_periodicity_face_by_id(model, ids.key(i))
                         : !multimap_key_id(model.periodicity->edge_replacement_map, ids.key(i)))
                kordo_trace(model, 0, "There is no CAD %s with id %ld\n", of_faces ? "face" : "edge", ids.key(i));
}

static int report_failure(const kordo_model &model, const kordo_periodicity_spec &spec, int number, bool of_faces)
{
    constexpr int message_faces = 8005, message_edges = 8006;
    buffer<int> data;
    char text[513];
    TRY(data.append(number));
    for (const int_set &ids : spec.ids) {
        TRY(data.append(ids.count()));
        for (int i = 1; i <= ids.count(); i++)
            TRY(data.append(ids.key(i)));
    }
    tell_unknown_ids(model, spec, of_faces);
    format_text(text, "%s periodicity #%ld cannot be respected\n", of_faces ? "Face" : "Edge", number);
    kordo_message_emit_data(model.process, of_faces ? message_faces : message_edges, data.data, data.count, nullptr, 0,
                            text);
    return status_ok;
}

static int process_spec(kordo_model &model, const kordo_periodicity_spec &spec, int index, bool of_faces)
{
    kordo_periodicity_state &state = *model.periodicity;
    answer result = answer::refused;
    state.rerun_count = 0;
    const int status = spec.valid ? kordo_periodicity_recover_spec({model, spec, of_faces}, index, result) : status_ok;
    if (status == status_no_memory)
        return status;
    if (status == status_ok && result != answer::refused)
        return status_ok;
    state.failed_spec_count++;
    return report_failure(model, spec, index + 1, of_faces);
}

// Specifications that share a group follow one another, so that what one of them cuts is still known to the next.
static int enforce(kordo_model &model, const owned_row<kordo_periodicity_spec> &specs, bool of_faces)
{
    buffer<int> pending, groups;
    for (int i = 0; i < specs.count(); i++)
        TRY(pending.append(i));
    while (!pending.empty()) {
        if (groups.empty())
            TRY(groups.append(specs[pending[0]]->group_ids[0]));
        const int group = groups[0];
        for (int i = 0; i < pending.count;) {
            const kordo_periodicity_spec &spec = *specs[pending[i]];
            if (spec.group_ids[0] != group && spec.group_ids[1] != group) {
                i++;
                continue;
            }
            TRY(process_spec(model, spec, pending[i], of_faces));
            for (int side = 0; side < 2; side++)
                if (spec.group_ids[1 - side] == group)
                    TRY(groups.append(spec.group_ids[side]));
            pending[i] = pending.back();
            pending.count--;
        }
        groups[0] = groups.back();
        groups.count--;
    }
    return status_ok;
}

int kordo_enforce_edge_periodicities(kordo_model &model)
{
    return enforce(model, model.periodicity->edge_specs, false);
}

int kordo_enforce_face_periodicities(kordo_model &model)
{
    return enforce(model, model.periodicity->face_specs, true);
}
