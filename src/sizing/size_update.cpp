#include "sizing/size_update.h"

#include "sizing/boundary_layer.h"
#include "sizing/process.h"
#include "sizing/size_rules.h"

#include <algorithm>

int size_in_space(const veldra_params &params, const vec3 &xyz, bool &given, aniso_metric &size)
{
    given = false;
    if (params.anisotropic()) {
        const auto &function = params.sizes.xyz_metric;
        map_tensor tensor;
        if (!function)
            return status_ok;
        TRY(params.ask(function, xyz.data(), tensor.data()));
        return size_user_metric(params, tensor, 1, given, size);
    }
    const auto &function = params.sizes.xyz_size;
    double wanted = 0;
    if (!function)
        return status_ok;
    TRY(params.ask(function, xyz.data(), &wanted));
    given = wanted > 0;
    if (given)
        size.size() = static_cast<float>(size_clamp_given(params, wanted));
    return status_ok;
}

int size_take_update(const veldra_params &params, const vec3 &xyz, bool lowered, aniso_metric &size)
{
    int in_layer = 0;
    TRY(size_boundary_layer_nearest(params, xyz, in_layer, size));
    if (in_layer)
        return status_ok;
    bool given = false;
    aniso_metric wanted;
    TRY(size_in_space(params, xyz, given, wanted));
    if (!given)
        return status_ok;
    if (!lowered && !params.sizes.vertex_size && !params.sizes.vertex_metric)
        size = wanted;
    else if (params.anisotropic())
        size_combine_metrics(params, wanted, size, size);
    else
        size.size() = std::min(size.size(), wanted.size());
    return status_ok;
}

aniso_metric size_mean_metric(const aniso_metric *const metrics[], const double weights[], int count)
{
    const auto claim = [&](int k) { return weights[k] + (metric_is_isotropic(*metrics[k]) ? 0 : 1); };
    int leader = 0;
    for (int k = 1; k < count; k++)
        if (claim(k) > claim(leader))
            leader = k;
    aniso_metric mean = *metrics[leader];
    const vec3 e1 = metric_direction1(mean), e2 = metric_direction2(mean), axes[3] = {e1, e2, cross(e1, e2)};
    for (int i = 0; i < 3; i++) {
        double size = 0;
        for (int k = 0; k < count; k++)
            size += weights[k] * metric_size_along(*metrics[k], axes[i]);
        mean.sizes[i] = static_cast<float>(size);
    }
    return mean;
}
