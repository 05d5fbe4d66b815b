// The first case that applies decides. Strict and other comparisons are meant as they stand: on a plane all distances
// are 0, and there the quality must decide alone.

#include "postprocess/operators/swap_rules.h"

#include <algorithm>
#include <cmath>

constexpr double fold_cosine = 0.9;
constexpr double same_plane_cosine = 0.99; // asked for when the surface is not known
constexpr double fold_least_gain = 0.1;    // of quality, when a fold goes away
constexpr double anisotropic_least_gain = 1.0 / 3;

bool swap_turns::has_fold() const
{
    return !keep_above(fold_cosine) || c12 < fold_cosine || c34 < fold_cosine;
}

// A fold may go for a worse shape when both new triangles lie nearer and flatter on the surface.
static bool unfolds(double old_quality, double new_quality, const swap_measures &m)
{
    return m.s1 * m.s2 > 0 && m.s3 * m.s4 > 0 &&
           std::min(std::abs(m.s3), std::abs(m.s4)) >= std::min(std::abs(m.s1), std::abs(m.s2)) &&
           m.old_distance2 > m.new_distance2 && std::abs(m.new_distance2 - m.old_distance2) > m.epsilon &&
           m.old_length2 * m.old_distance2 > m.new_length2 * m.new_distance2 &&
           new_quality > fold_least_gain * old_quality;
}

static bool both_are_usable(const swap_rule &rule, double old_quality, double new_quality)
{
    return rule.anisotropic && old_quality > rule.least_quality && new_quality > rule.least_quality;
}

// Whether the new side goes half the way round what the surface encloses, as one from pole to pole of a ball does: its
// triangles would no longer show the shape.
static bool hides_shape(const swap_measures &m)
{
    constexpr double deepest = 0.45; // of its length, below the surface
    return m.new_distance2 > m.old_distance2 && m.new_distance2 > deepest * deepest * m.new_length2;
}

bool swap_is_accepted(const swap_rule &rule, double old_quality, double new_quality, const swap_turns &turns,
                      const swap_measures *m)
{
    const double k = rule.quality_factor, g = rule.deviation_factor;
    const bool is_better = new_quality > k * old_quality;
    if (g < 1 && g != 0)
        return m && m->old_distance2 > g * g * m->new_distance2 && is_better && !hides_shape(*m);
    if (!m)
        return (g == 0 || turns.keep_above(same_plane_cosine)) && is_better;
    if (turns.has_fold())
        return unfolds(old_quality, new_quality, *m);
    const bool is_nearer =
        m->old_distance2 > g * g * m->new_distance2 && std::abs(m->new_distance2 - m->old_distance2) > m->epsilon;
    if (both_are_usable(rule, old_quality, new_quality))
        return is_nearer && new_quality > anisotropic_least_gain * old_quality;
    return (is_nearer && k * new_quality > old_quality) ||
           (m->old_distance2 >= m->new_distance2 - m->epsilon && is_better);
}

double swap_least_gain(const swap_rule &rule, const swap_turns &turns)
{
    const double k = rule.quality_factor, g = rule.deviation_factor;
    if (g < 1)
        return k;
    double gain = k > 0 ? std::min(k, 1 / k) : k;
    if (turns.has_fold())
        gain = std::min(gain, fold_least_gain);
    else if (rule.anisotropic)
        gain = std::min(gain, anisotropic_least_gain);
    return gain;
}
