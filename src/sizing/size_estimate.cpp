// How many elements the wanted sizes take, before any is made: a size that is wrong by some powers of ten would fill
// the memory first.
#include "foundation/vec.h"
#include "sizing/process.h"
#include "sizing/size_face.h"
#include "sizing/size_rules.h"

#include <algorithm>
#include <numeric>

// The area of an equilateral triangle of side 1.
static constexpr double triangle_area = 0.4330127018922193;

// From some places in the uv box of the face, of which the face may be a part. The worst are left out: sizes may be
// tiny around a point.
static double estimate_elements(dcm_face &face)
{
    constexpr int places = 5, left_out = 5; // places in each direction
    const veldra_params &params = face.model->run->params;
    double elements[places * places] = {};
    for (int i = 0; i < places; i++)
        for (int j = 0; j < places; j++) {
            const vec2 part{(i + 0.5) / places, (j + 0.5) / places};
            const vec2 uv{face.uv_min.x + part.x * face.uv_extent.x, face.uv_min.y + part.y * face.uv_extent.y};
            size_place place{face, uv};
            vec3 xyz, su, sv;
            float size = static_cast<float>(params.physical_size);
            if (orvel_cad_face_surface(face.cad, uv.data(), xyz.data(), su.data(), sv.data(), nullptr, nullptr,
                                       nullptr) != status_ok ||
                (!params.anisotropic() && size_place_iso(place, size) != status_ok))
                continue;
            const double area = length(cross(su, sv)) * face.uv_extent.x * face.uv_extent.y / (places * places);
            if (std::isfinite(area))
                elements[places * i + j] =
                    area / (triangle_area * static_cast<double>(size) * static_cast<double>(size));
        }
    std::sort(std::begin(elements), std::end(elements));
    return std::accumulate(std::begin(elements), std::end(elements) - left_out, 0.0);
}

int size_check_element_count(dcm &model)
{
    constexpr double harmless = 1e4;       // sizes in the extent of the model
    constexpr double most_elements = 1e10; // several times what the numbers of a mesh reach, since this is an estimate
    veldra_process &run = *model.run;
    const veldra_params &params = run.params;
    if (model.size <= harmless * params.min_size || (params.anisotropic() && params.physical_mode != size_mode_global))
        return status_ok;
    double elements = 0;
    for (dcm_face &face : model.faces)
        elements += estimate_elements(face);
    if (elements <= most_elements)
        return status_ok;
    veldra_message_format(run,
                          std::isfinite(elements)
                              ? "The sizes wanted take about %.0e elements, more than a mesh can have\n"
                              : "The sizes wanted are 0, and so is min_size\n",
                          elements);
    return status_error;
}
