// The backmap of a curve sums up how many segments its sizes want. Curves that correspond to each other under a
// periodicity share one: wherever one of them wants smaller segments, all have them.
#include "linemesh/backmaps.h"

#include "linemesh/line_mesher.h"
#include "sizing/process.h"
#include "sizing/size_edge.h"
#include "sizing/size_rules.h"

// ---- The sizes along a curve ----

namespace
{

// The sizes wanted along a curve, which change linearly between their places.
struct curve_profile {
    buffer<double> abscissae;
    buffer<float> sizes;

    double length() const { return abscissae.back(); }
    int reserve(int count)
    {
        TRY(abscissae.reserve_exact(count));
        return sizes.reserve_exact(count);
    }
    int add(double abscissa, float size)
    {
        TRY(abscissae.append(abscissa));
        return sizes.append(size);
    }
    void swap(curve_profile &other)
    {
        abscissae.swap(other.abscissae);
        sizes.swap(other.sizes);
    }

    // The size at an abscissa of which `next` is the next place.
    float size_at(double abscissa, int next) const
    {
        const int k = std::clamp(next, 1, sizes.count - 1);
        const double from = abscissae[k - 1], to = abscissae[k];
        if (!(to > from))
            return sizes[k];
        return sizes[k - 1] + (sizes[k] - sizes[k - 1]) * static_cast<float>((abscissa - from) / (to - from));
    }
};

} // namespace

// The size wanted along a curve at a point of its backmap.
static int size_along(const dcm &model, const dcm_curve_spec &spec, int k, float &size)
{
    const aniso_metric &metric = spec.backmap_sizes[k];
    if (!model.run->params.anisotropic()) {
        size = metric.size();
        return status_ok;
    }
    if (spec.reference && (spec.reference->flags & dcm_edge_degenerated)) {
        size = static_cast<float>(model.run->params.max_size);
        return status_ok;
    }
    vec3 tangent;
    TRY(dcm_polyline_tangent_at_param(spec.reference, spec.wire, spec.backmap_abscissae[k], tangent));
    size = static_cast<float>(metric_size_along(metric, tangent));
    return status_ok;
}

static int read_profile(const dcm &model, const dcm_curve_spec &spec, curve_profile &profile)
{
    TRY(profile.reserve(spec.backmap_abscissae.count));
    for (int k = 0; k < spec.backmap_abscissae.count; k++) {
        float size = 0;
        TRY(size_along(model, spec, k, size));
        TRY(profile.add(spec.backmap_abscissae[k], size));
    }
    return status_ok;
}

// The profile of a corresponding curve, stretched to a length and seen from its other end when the two run against each
// other.
static int align_profile(const curve_profile &profile, double length, bool reversed, curve_profile &aligned)
{
    const double share = profile.length() > 0 ? length / profile.length() : 0;
    const int last = profile.sizes.count - 1;
    for (int k = 0; k <= last; k++)
        TRY(reversed ? aligned.add(length - profile.abscissae[last - k] * share, profile.sizes[last - k])
                     : aligned.add(profile.abscissae[k] * share, profile.sizes[k]));
    return status_ok;
}

// Takes the smaller one of two profiles of the same length, at the places of both.
static int lower_profile(curve_profile &profile, const curve_profile &other)
{
    const double length = profile.length(), same_place = 1e-9 * length;
    const buffer<double> &own_places = profile.abscissae, &other_places = other.abscissae;
    curve_profile lower;
    for (int i = 0, j = 0; i < own_places.count || j < other_places.count;) {
        const double x = i == own_places.count     ? other_places[j]
                         : j == other_places.count ? own_places[i]
                                                   : std::min(own_places[i], other_places[j]);
        TRY(lower.add(x, std::min(profile.size_at(x, i), other.size_at(x, j))));
        while (i < own_places.count && !(own_places[i] > x + same_place))
            i++;
        while (j < other_places.count && !(other_places[j] > x + same_place))
            j++;
    }
    lower.abscissae.back() = length;
    profile.swap(lower);
    return status_ok;
}

// ---- Backmaps ----

// Adds the stretch up to the abscissa `to`, whose sizes go linearly from h0 to h1. The count grows with the logarithm
// of the size, but points are placed linearly between entries: where the size changes much, entries of equal count
// between keep the error small.
static int add_stretch(line_mesh_edge &edge, double to, float h0, float h1)
{
    constexpr double largest_step = 0.2; // of the logarithm
    constexpr double most_change = 20;   // of the logarithm: sizes that are beyond all reason get no entries between
    const double from = edge.backmap_abscissae.back(), before = edge.backmap_counts.back();
    const double count = size_log_ratio(h0, h1) * (to - from);
    const double low = static_cast<double>(h0), high = static_cast<double>(h1), change = std::log(high / low);
    const int steps = std::abs(change) < most_change ? 1 + static_cast<int>(std::abs(change) / largest_step) : 1;
    for (int i = 1; i < steps; i++) {
        const double part = static_cast<double>(i) / steps;
        TRY(edge.backmap_abscissae.append(from + (to - from) * std::expm1(part * change) / std::expm1(change)));
        TRY(edge.backmap_counts.append(before + count * part));
    }
    TRY(edge.backmap_abscissae.append(to));
    return edge.backmap_counts.append(before + count);
}

static int set_backmap(const curve_profile &profile, line_mesh_edge &edge)
{
    edge.backmap_abscissae.clear();
    edge.backmap_counts.clear();
    if (profile.sizes.empty())
        return status_ok;
    TRY(edge.backmap_abscissae.reserve(profile.sizes.count));
    TRY(edge.backmap_counts.reserve(profile.sizes.count));
    TRY(edge.backmap_abscissae.append(0));
    TRY(edge.backmap_counts.append(0));
    for (int k = 1; k < profile.sizes.count; k++)
        TRY(add_stretch(edge, profile.abscissae[k], profile.sizes[k - 1], profile.sizes[k]));
    return status_ok;
}

static int set_backmap(const dcm &model, const dcm_curve_spec &spec, line_mesh_edge &edge)
{
    curve_profile profile;
    TRY(read_profile(model, spec, profile));
    return set_backmap(profile, edge);
}

// ---- Periodicities ----

// Whether an edge has the backmap of its curve, and segments to place by it.
static bool leads_curve(const dcm_edge &edge, const line_mesh_edge &line)
{
    return (edge.flags & dcm_edge_reference) && (edge.flags & dcm_edge_remesh) &&
           !(edge.flags & dcm_edge_degenerated) && line.backmap_counts.count >= 2 &&
           !(line.first->flags & line_segment_fixed);
}

// Leaves one edge of a class with a backmap, that of the smallest sizes of all its curves.
static int join_backmaps_of_class(dcm &model, int edge_class)
{
    line_mesh_edge *leader = nullptr;
    curve_profile smallest;
    for (const int curve : multimap_items_of_id(model.periodicity->edge_classes, edge_class)) {
        for (const int_pair &use : multimap_items(model.curves, curve)) {
            const dcm_edge &edge = dcm_edge_of(model, use);
            line_mesh_edge &line = model.run->lines->faces[use.a].edges[use.b];
            if (!leads_curve(edge, line))
                continue;
            curve_profile own, aligned;
            TRY(read_profile(model, model.curve_specs[edge.curve_index], own));
            if (!leader) {
                leader = &line;
                smallest.swap(own);
                continue;
            }
            const bool reversed = line.first->orientation != leader->first->orientation;
            TRY(align_profile(own, smallest.length(), reversed, aligned));
            TRY(lower_profile(smallest, aligned));
            line.backmap_abscissae.clear();
            line.backmap_counts.clear();
        }
    }
    return leader ? set_backmap(smallest, *leader) : status_ok;
}

// ---- The model ----

static void mark(line_mesh_edge &line, bool remesh)
{
    line.flags &= ~(line_edge_rediscretise | line_edge_changed);
    line.flags |= remesh ? line_edge_rediscretise : 0;
}

int dcm_set_backmaps(dcm &model)
{
    line_mesher &mesher = *model.run->lines;
    for (int f = 0; f < model.faces.count; f++) {
        TRY(veldra_check_interrupt(*model.run));
        for (int e = 0; e < model.faces[f].edges.count; e++) {
            const dcm_edge &edge = model.faces[f].edges[e];
            line_mesh_edge &line = mesher.faces[f].edges[e];
            mark(line, edge.flags & dcm_edge_remesh);
            if ((edge.flags & dcm_edge_remesh) && (edge.flags & dcm_edge_reference))
                TRY(set_backmap(model, model.curve_specs[edge.curve_index], line));
        }
    }
    for (int i = 0; i < model.wires.count; i++) {
        const dcm_wire &wire = model.wires[i];
        mark(mesher.wires[i], wire.flags & dcm_wire_remesh);
        if (wire.flags & dcm_wire_remesh)
            TRY(set_backmap(model, model.curve_specs[wire.curve_index], mesher.wires[i]));
    }
    if (model.flags & dcm_periodic)
        for (int c = 1; c <= model.periodicity->edge_classes.keys.count(); c++)
            TRY(join_backmaps_of_class(model, c));
    return status_ok;
}
