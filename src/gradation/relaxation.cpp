// Sizes relax along the edges of a graph until, on every edge, the larger one exceeds the smaller one by no more than
// the length of the edge allows. Metrics do the same along their axes; an isotropic relaxation of their smallest sizes
// first gives each point a floor, since metrics with different axes would otherwise shrink each other without end.
#include "gradation/gradation.h"

#include "run/periodic_mesh.h"
#include "sizing/process.h"
#include "sizing/size_rules.h"

#include <algorithm>

constexpr int most_iterations = 500;
constexpr double iso_at_rest = 1e-4, aniso_at_rest = 1e-3; // relative changes that end the relaxation
constexpr int talkative = 4;                               // verbose level from which iterations are reported
constexpr float unset = -1;

static bool is_frozen(const gradation_rules &rules, int point)
{
    return rules.frozen && rules.frozen[point];
}

// By how much the sizes at the ends of an edge may differ.
static double growth_along(const gradation_rules &rules, const gradation_graph_edge &edge)
{
    return edge.length * (edge.volume ? rules.params.volume_gradation_log : rules.params.gradation_log);
}

// ---- Isotropic sizes ----

double gradation_relax_edge_iso(const gradation_rules &rules, const gradation_graph_edge &edge, aniso_metric *sizes)
{
    float &si = sizes[edge.i].size(), &sj = sizes[edge.j].size();
    if (si == 0 || sj == 0 || (si == unset && sj == unset) || edge.length == 0)
        return 0;
    const int larger_end = si == unset || (sj != unset && si > sj) ? edge.i : edge.j;
    float &larger = larger_end == edge.i ? si : sj;
    const float smaller = larger_end == edge.i ? sj : si;
    const double bound = static_cast<double>(smaller) + growth_along(rules, edge);
    if (larger == unset) {
        larger = static_cast<float>(std::min(bound, rules.params.max_size));
        return 1;
    }
    const float old = larger, lowered = static_cast<float>(bound);
    if (!(lowered < old) || is_frozen(rules, larger_end))
        return 0;
    larger = lowered;
    return static_cast<double>((old - lowered) / old);
}

static int gradation_iterate_iso(dcm &model, const gradation_graph &graph, const gradation_rules &rules,
                                 aniso_metric *sizes, double &change)
{
    veldra_process &run = *model.run;
    change = 0;
    for (int iteration = 1; iteration <= most_iterations; iteration++) {
        if (run.verbose >= talkative)
            veldra_message_format(run, "\nGradate iso : iter %ld\n", iteration);
        double move = 0;
        for (const gradation_graph_edge &edge : graph.edges)
            move = std::max(move, gradation_relax_edge_iso(rules, edge, sizes));
        if (model.flags & dcm_periodic) {
            double periodic_move = 0;
            TRY(periodic_mesh_sync_iso_sizes(model, sizes, periodic_move));
            move = std::max(move, periodic_move);
        }
        if (run.verbose >= talkative)
            veldra_message_format(run, "move_max : %e\n", move);
        change = std::max(change, move);
        if (move <= iso_at_rest)
            break;
    }
    return status_ok;
}

// ---- Metrics ----

static bool is_unset(const aniso_metric &metric)
{
    return metric.sizes[0] == unset;
}

// The largest relative difference between the sizes of two metrics.
static double relative_change(const aniso_metric &before, const aniso_metric &after)
{
    double change = 0;
    for (int k = 0; k < 3; k++)
        if (before.sizes[k] != after.sizes[k])
            change =
                std::max(change, static_cast<double>(std::abs((before.sizes[k] - after.sizes[k]) / before.sizes[k])));
    return change;
}

// Gives an unset metric the largest sizes that its neighbour allows.
static double fill(const gradation_rules &rules, const aniso_metric &bound, aniso_metric &metric)
{
    metric_union_in_frame(rules.params.anisotropy, metric, bound, metric);
    for (float &size : metric.sizes)
        size = std::min(size, static_cast<float>(rules.params.max_size));
    return 1;
}

static double lower(const gradation_rules &rules, const aniso_metric &bound, float floor, aniso_metric &metric)
{
    const aniso_metric before = metric;
    size_combine_metrics(rules.params, before, bound, metric);
    for (float &size : metric.sizes)
        size = std::max(size, floor);
    return relative_change(before, metric);
}

void gradation_relax_edge_aniso(const gradation_rules &rules, const gradation_graph_edge &edge,
                                const aniso_metric *start, const aniso_metric *floors, aniso_metric *metrics,
                                double change[2])
{
    const int ends[2] = {edge.i, edge.j};
    const double growth = growth_along(rules, edge);
    change[0] = change[1] = 0;
    if (gradation_is_ignored(metrics[edge.i]) || gradation_is_ignored(metrics[edge.j]))
        return;
    for (int k = 0; k < 2; k++)
        if (is_unset(metrics[ends[k]])) {
            const aniso_metric &other = start[ends[1 - k]];
            if (!is_unset(other))
                change[k] = fill(rules, size_grow_metric(other, growth), metrics[ends[k]]);
            return;
        }
    for (const int k : {1, 0}) {
        const aniso_metric &other = start[ends[1 - k]];
        if (!is_unset(other) && !is_frozen(rules, ends[k])) // one that was filled just now has no say yet
            change[k] = lower(rules, size_grow_metric(other, growth), floors[ends[k]].size(), metrics[ends[k]]);
    }
}

static int gradation_iterate_aniso(dcm &model, const gradation_graph &graph, const gradation_rules &rules,
                                   const aniso_metric *floors, double &change)
{
    veldra_process &run = *model.run;
    buffer<aniso_metric> start;
    buffer<size_stamp> stamps; // the last iteration that changed each point
    TRY(stamps.resize(model.point_count()));
    change = 0;
    for (size_stamp iteration = 1; iteration <= most_iterations; iteration++) {
        if (run.verbose >= talkative)
            veldra_message_format(run, "\nGradate aniso : iter %ld\n", static_cast<int>(iteration));
        TRY(start.copy_from(model.sizes));
        double move = 0;
        for (const gradation_graph_edge &edge : graph.edges) {
            if (stamps[edge.i] < iteration - 1 && stamps[edge.j] < iteration - 1)
                continue;
            double changes[2];
            gradation_relax_edge_aniso(rules, edge, start.data, floors, model.sizes.data, changes);
            if (changes[0] != 0)
                stamps[edge.i] = iteration;
            if (changes[1] != 0)
                stamps[edge.j] = iteration;
            move = std::max({move, changes[0], changes[1]});
        }
        if (model.flags & dcm_periodic) {
            double periodic_move = 0;
            TRY(periodic_mesh_sync_aniso_sizes(model, model.sizes.data, stamps.data, iteration, periodic_move));
            move = std::max(move, periodic_move);
        }
        if (run.verbose >= talkative)
            veldra_message_format(run, "move_max : %e\n", move);
        change = std::max(change, move);
        if (move <= aniso_at_rest)
            break;
    }
    return status_ok;
}

// ---- Both ----

int gradation_apply(dcm &model, const gradation_graph &graph, double &change)
{
    const veldra_process &run = *model.run;
    if (graph.edges.empty())
        return status_ok;
    const gradation_rules rules{run.params, graph.frozen.data};
    if (!run.params.anisotropic())
        return gradation_iterate_iso(model, graph, rules, model.sizes.data, change);
    if (run.optimise_meshflow)
        return status_ok;
    buffer<aniso_metric> floors;
    TRY(floors.resize(model.point_count()));
    for (int p = 0; p < floors.count; p++)
        floors[p].size() = *std::min_element(model.sizes[p].sizes, model.sizes[p].sizes + 3);
    TRY(gradation_iterate_iso(model, graph, rules, floors.data, change));
    return gradation_iterate_aniso(model, graph, rules, floors.data, change);
}
