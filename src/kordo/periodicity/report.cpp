// What became of the periodicities, in counts for the caller.
#include "kordo/core/summary.h"
#include "kordo/periodicity/periodicity.h"

void kordo_periodicity_report(const kordo_model &model)
{
    const kordo_periodicity_state &state = *model.periodicity;
    const auto count = [&model](const char *text, const char *key, int value) {
        kordo_trace(model, 10, text, value);
        kordo_print_value(model, key, value);
    };
    if (state.failed_spec_count != 0)
        count("Number of failed periodic specifications : %ld\n", "periodicity_issue.count", state.failed_spec_count);
    count("Splits on periodic entities : %ld\n", "periodicity.split_curve.count", state.split_count);
    count("Number of periodic specifications : %ld\n", "periodic_specifications.count", state.distances.count);
    count("Number of periodic tolerance conflicts : %ld\n", "periodic_tolerance_conflicts.count",
          state.tolerance_conflict_count);
    double largest = 0;
    for (int i = 0; i < state.distances.count; i++) {
        kordo_trace(model, 10, "association %ld : distance : %e\n", i + 1, state.distances[i]);
        kordo_print_value(model, "association", i + 1);
        kordo_print_value(model, "distance", state.distances[i]);
        largest = std::max(largest, state.distances[i]);
    }
    kordo_trace(model, 10, "Distance maximum : %e\n", largest);
    kordo_print_value(model, "distance.max", largest);
}
