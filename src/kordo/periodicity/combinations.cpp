// Combinations: one image for every end of a curve. They are counted through like the digits of a number, the last end
// first, and those that contradict themselves are passed over.
#include "kordo/periodicity/recovery.h"

// Ends are the first trial points: end i is point i + 1.
static int first_image(const kordo_periodicity_recovery &recovery, int end)
{
    return recovery.trial_points[end].images[0];
}

static int chosen_image(const kordo_periodicity_recovery &recovery, int end)
{
    return recovery.trial_points[end].images[recovery.choice[end]];
}

static void fix(kordo_periodicity_recovery &recovery, int end, int choice)
{
    recovery.choice[end] = choice;
    recovery.fixed[end] = 1;
}

// The only point that has this end for its image takes it.
static void fix_mutual_images(kordo_periodicity_recovery &recovery)
{
    for (int end = 0; end < recovery.end_count; end++) {
        const kordo_trial_point &image = recovery.trial_points[first_image(recovery, end) - 1];
        if (recovery.trial_points[end].image_count > 1 && image.image_count == 1 && image.images[0] == end + 1)
            fix(recovery, end, 0);
    }
}

// An end whose nearest point prefers another one has to take its second image.
static bool fix_broken_images(kordo_periodicity_recovery &recovery)
{
    for (int end = 0; end < recovery.end_count; end++) {
        const int image = first_image(recovery, end);
        const int back = image <= recovery.end_count ? first_image(recovery, image - 1) : end + 1;
        if (back == end + 1 || back > recovery.end_count)
            continue;
        if (recovery.trial_points[end].image_count < 2)
            return false;
        fix(recovery, end, 1);
    }
    return true;
}

// Two ends that are each other's images leave one another together.
static int link_ends(kordo_periodicity_recovery &recovery)
{
    const buffer<kordo_trial_point> &points = recovery.trial_points;
    const int links = std::max(recovery.end_count, 1);
    TRY(hash_resize(recovery.links, links, 0));
    for (int end = 0; end < recovery.end_count; end++) {
        const int partner = first_image(recovery, end) - 1;
        if (partner >= recovery.end_count || points[end].image_count != 2 || points[partner].image_count != 2)
            continue;
        TRY(hash_stored(hash_set(recovery.links, end, partner)));
        TRY(hash_stored(hash_set(recovery.links, partner, end)));
    }
    return status_ok;
}

int kordo_combination_init(kordo_model &model)
{
    kordo_periodicity_recovery &recovery = model.periodicity->recovery;
    TRY(recovery.choice.resize(recovery.end_count));
    TRY(recovery.fixed.resize(recovery.end_count));
    TRY(recovery.used.resize(recovery.trial_points.count));
    fix_mutual_images(recovery);
    if (!fix_broken_images(recovery)) {
        kordo_trace(model, 5,
                    "Not possible to find a good combination. Check the periodicity and rerun with other "
                    "periodic tolerance and split sensibility\n");
        return status_error;
    }
    return link_ends(recovery);
}

// ---- Coherence ----

// Marks the points of a combination; false when two ends claim the same one.
static bool claim_points(kordo_periodicity_recovery &recovery)
{
    int_vector &used = recovery.used;
    used.fill(0);
    for (int end = 0; end < recovery.end_count; end++) {
        if (end < recovery.first_side_end_count || !used[end]) {
            int &image = used[chosen_image(recovery, end) - 1];
            if (image)
                return false;
            image = 1;
        }
        used[end] = 1;
    }
    return true;
}

static bool is_coherent(kordo_periodicity_recovery &recovery)
{
    for (int end = 0; end < recovery.end_count; end++) {
        const int image = chosen_image(recovery, end);
        if (image <= recovery.end_count && chosen_image(recovery, image - 1) != end + 1)
            return false;
    }
    return claim_points(recovery);
}

// ---- Counting ----

static bool advance(kordo_periodicity_recovery &recovery)
{
    int_vector &choice = recovery.choice;
    for (int end = recovery.end_count - 1; end >= 0; end--) {
        if (recovery.fixed[end])
            continue;
        int partner = -1;
        int_map_get(recovery.links, end, partner);
        const bool is_last = choice[end] + 1 >= recovery.trial_points[end].image_count;
        const bool waits = partner >= 0 && partner < end && choice[partner] == 0; // for its partner to move
        if (is_last || waits) {
            choice[end] = 0;
            continue;
        }
        choice[end]++;
        if (partner > end)
            choice[partner] = 1;
        return true;
    }
    return false;
}

static void choose_second_images(kordo_periodicity_recovery &recovery)
{
    for (int end = recovery.end_count - 1; end >= 0; end--) {
        int partner = -1;
        if (!recovery.fixed[end] && int_map_get(recovery.links, end, partner) && partner > end)
            recovery.choice[end] = recovery.choice[partner] = 1;
    }
}

static void reset_choices(kordo_periodicity_recovery &recovery)
{
    for (int end = 0; end < recovery.end_count; end++)
        if (!recovery.fixed[end])
            recovery.choice[end] = 0;
}

bool kordo_combination_next(kordo_periodicity_recovery &recovery, kordo_combination_start start)
{
    constexpr int most_advances = 1000000; // a search, however many ends it has, comes to an end
    if (start == kordo_combination_start::linked)
        choose_second_images(recovery);
    const bool tries_current = start == kordo_combination_start::at || start == kordo_combination_start::linked;
    if (tries_current && is_coherent(recovery))
        return true;
    if (start == kordo_combination_start::linked || start == kordo_combination_start::after_first)
        reset_choices(recovery);
    while (recovery.advance_count++ < most_advances && advance(recovery))
        if (is_coherent(recovery))
            return true;
    return false;
}
