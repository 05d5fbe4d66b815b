// Relative lengths become absolute against the diagonal of the model; angles become the chord factors that turn a
// radius of curvature into a size.
#include "sizing/size_rules.h"

#include "sizing/dcm.h"
#include "sizing/process.h"

#include <algorithm>
#include <numbers>

static void resolve(double &absolute, double relative, double model_size)
{
    if (absolute <= 0)
        absolute = model_size * relative;
}

// Brings the size of the elements within its bounds, and tells when it counts. Nothing goes beyond the largest size.
static void correct_physical_size(veldra_process &run)
{
    veldra_params &p = run.params;
    const double given = p.physical_size;
    // As the caller knows them: a forced largest size leaves room for longer sides.
    const double most = std::max(p.max_size, p.forced_max_size), least = std::min(p.min_size, most);
    if (p.min_size > most)
        veldra_message_format(run,
                              "Warning : minimum size is more than maximum size, which counts (min_size %g, "
                              "max_size %g)\n",
                              p.min_size, most);
    p.min_size = std::min(p.min_size, p.max_size);
    p.physical_size = size_clamp(p, given);
    if (p.physical_size == given || p.physical_mode != size_mode_global)
        return;
    if (least > given)
        veldra_message_format(run,
                              "Warning : physical size is less than minimum size : correcting the size accordingly "
                              "(global_physical_size %g, min_size %g)\n",
                              given, least);
    else if (given > most)
        veldra_message_format(run,
                              "Warning : physical size is more than maximum size : correcting the size accordingly "
                              "(global_physical_size %g, max_size %g)\n",
                              given, most);
}

int size_resolve_params(veldra_process &run)
{
    if (!run.model)
        return status_error;
    veldra_params &p = run.params;
    const double size = run.model->size;
    resolve(p.min_size, p.min_size_relative, size);
    resolve(p.max_size, p.max_size_relative, size);
    resolve(p.physical_size, p.physical_size_relative, size);
    resolve(p.chordal_error, p.chordal_error_relative, size);
    resolve(p.periodic_tolerance, p.periodic_tolerance_relative, size);
    if (p.forced_max_size_relative > 0)
        resolve(p.forced_max_size, p.forced_max_size_relative, size);

    correct_physical_size(run);
    if (!(size > 0)) {
        veldra_message_emit(run, 0, "The model has no extent\n");
        return status_error;
    }

    constexpr double degree = std::numbers::pi / 180;
    p.curve_chord_factor = 2 * std::sin(p.curve_angle * degree);
    p.surface_chord_factor = 2 * std::sin(p.surface_angle * degree);
    p.surface_one_minus_cos = 1 - std::cos(p.surface_angle * degree);
    // What is nearly flat gets a size of about ten times the model: the bounds then decide.
    double factor = std::min(p.surface_chord_factor, p.curve_chord_factor);
    if (factor == 0)
        factor = std::max(p.surface_chord_factor, p.curve_chord_factor);
    p.fallback_curvature = 0.1 * factor / size;
    return status_ok;
}

double size_chordal(const veldra_params &params, double radius, double tolerance)
{
    double size = params.max_size;
    if (tolerance > radius)
        size = 2 * tolerance;
    else if (tolerance > 0)
        size = 2 * std::sqrt(tolerance * (2 * radius - tolerance));
    return params.force_chordal_error ? 0.75 * size : size;
}

double size_log_ratio(float h0, float h1)
{
    // In double precision throughout: nearly equal sizes would leave nothing of the ratio in single precision.
    const double start = static_cast<double>(h0), difference = static_cast<double>(h1) - start;
    return difference == 0 ? 1 / start : std::log1p(difference / start) / difference;
}

double size_clamp(const veldra_params &params, double size)
{
    return size < params.min_size ? params.min_size : std::min(size, params.max_size);
}

double size_clamp_given(const veldra_params &params, double size)
{
    if (size < params.min_size && !params.has_raised_sizes.load(std::memory_order_relaxed))
        params.has_raised_sizes = true;
    return size_clamp(params, size);
}

void size_clamp_metric(const veldra_params &params, aniso_metric &metric)
{
    metric_clamp_sizes(params.min_size, params.max_size, params.anisotropy, metric);
}

void size_combine_metrics(const veldra_params &params, aniso_metric a, aniso_metric b, aniso_metric &out)
{
    metric_combine(params.anisotropy, a, b, out);
}

aniso_metric size_grow_metric(const aniso_metric &metric, double by)
{
    aniso_metric out = metric;
    for (float &h : out.sizes)
        h = static_cast<float>(static_cast<double>(h) + by);
    return out;
}

aniso_metric size_isotropic_metric(double size, float weight)
{
    const float h = static_cast<float>(size);
    return {.direction1 = {1, 0, 0}, .direction2 = {0, 1, 0}, .sizes = {h, h, h}, .weight = weight};
}

int size_user_metric(const veldra_params &params, const map_tensor &tensor, float weight, bool &given,
                     aniso_metric &out)
{
    const auto &[xx, xy, yy, xz, yz, zz] = tensor;
    given = xx != 0 || xy != 0 || yy != 0 || xz != 0 || yz != 0 || zz != 0;
    if (!given)
        return status_ok;
    if (const int status = metric_from_tensor(tensor, out); status != status_ok) {
        params.has_wrong_metric = true;
        return status;
    }
    for (const float size : out.sizes)
        (void)size_clamp_given(params, static_cast<double>(size));
    size_clamp_metric(params, out);
    out.weight = weight;
    return status_ok;
}
