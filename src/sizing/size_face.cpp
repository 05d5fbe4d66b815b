// Two rules meet at a point of a face. The geometric one follows the curvature: an element may span the chord that
// turns by the approximation angle, and the one that departs from the surface by the chordal error. The physical one
// follows the user's size maps, with boundary layers above all else.
#include "sizing/size_face.h"

#include "foundation/geometry.h"
#include "sizing/boundary_layer.h"
#include "sizing/cad_eval.h"
#include "sizing/process.h"
#include "sizing/size_rules.h"
#include "sizing/size_update.h"

#include <algorithm>
#include <span>

static veldra_params &params_of(const dcm_face &face)
{
    return face.model->run->params;
}

// Where the surface fails its curvatures are not `known`, and want nothing.
static int place_curvatures(size_place &place, surface_curvatures &out, bool &known)
{
    const int status = place.at ? size_curvature_at_point(place.face, *place.at, out)
                                : cad_eval_face_curvatures(place.face, place.uv, out);
    known = status == status_ok;
    return carry_on(status);
}

static int place_point(size_place &place, const vec3 *&xyz)
{
    if (!place.xyz) {
        TRY(place.at ? cad_eval_get_point(*place.at, place.point)
                     : cad_eval_face_point(place.face.cad, place.uv, place.point));
        place.xyz = &place.point;
    }
    xyz = place.xyz;
    return status_ok;
}

static double clamp_size(const geometric_size_spec &spec, double size)
{
    return size < spec.min_size ? spec.min_size : std::min(size, spec.max_size);
}

// The place on another face of the periodic class, which the map may miss by a little.
static vec2 place_on(const dcm_face_image &image, const vec2 &uv)
{
    const vec2 at = image.map(uv), &low = image.face->uv_min, &high = image.face->uv_max;
    return {std::clamp(at.x, low.x, high.x), std::clamp(at.y, low.y, high.y)};
}

// None where the caller gives no sizes of single places or faces: an update may do so later.
static std::span<const dcm_face_image> images_with_other_sizes(const dcm_face &face)
{
    const veldra_params &params = params_of(face);
    if (params.physical_mode != size_mode_local && params.geometric_mode != size_mode_local)
        return {};
    return {face.images.begin(), face.images.end()};
}

// ---- Geometric sizes ----

// What a flat place has for a radius: all rules but the bounds then leave it alone.
static double radius_of(double curvature)
{
    return curvature > 0 ? 1 / curvature : INFINITY;
}

static int size_face_min_radius(size_place &place, double &radius)
{
    surface_curvatures at;
    bool known = false;
    TRY(place_curvatures(place, at, known));
    const double largest = known ? std::max(std::abs(at.curvature[0]), std::abs(at.curvature[1])) : 0;
    radius = radius_of(std::max(params_of(place.face).fallback_curvature, largest));
    return status_ok;
}

int size_geometric_iso_at_point(size_place &place, float &size)
{
    const veldra_params &params = params_of(place.face);
    if (params.geometric_mode == size_mode_none)
        return status_ok;
    const dcm_face_spec &spec = place.face.model->face_specs[place.face.index];
    const bool local = params.geometric_mode == size_mode_local;
    if (local && !spec.has_geometric) {
        size = static_cast<float>(params.max_size);
        return status_ok;
    }
    double radius = 0;
    TRY(size_face_min_radius(place, radius));
    const double factor = local ? spec.geometric.chord_factor : params.surface_chord_factor;
    double h = factor > 0 ? radius * factor : INFINITY;
    if (params.chordal_error != 0)
        h = std::min(h, size_chordal(params, radius, local ? spec.geometric.chordal_error : params.chordal_error));
    if (local)
        h = clamp_size(spec.geometric, h);
    size = static_cast<float>(size_clamp(params, h));
    return status_ok;
}

float size_to_show_shape(const dcm_face &face)
{
    constexpr double ball = 0.618;      // size that shows one of radius 1; of a thin ring's section twice that will do
    constexpr double least_bend = 0.02; // along the straighter parameter, over the curvature
    constexpr double half_turn = 3;     // along the other one: a rounding takes a quarter
    constexpr int samples = 5;          // in each direction
    if (!face.wants_quads())
        return INFINITY;
    double curvatures[samples * samples];
    vec2 bend, turn; // along each parameter: by length, and from end to end
    int count = 0;
    for (int j = 0; j < samples; j++) {
        const double v = face.uv_min.y + (j + 0.5) / samples * face.uv_extent.y;
        double low, high; // beside the face the surface has any shape
        dcm_cross_face(face, v, low, high);
        for (int i = 0; i < samples && low <= high; i++) {
            const vec2 uv{low + (i + 0.5) / samples * (high - low), v};
            surface_curvatures at;
            if (cad_eval_face_curvatures(face, uv, at) != status_ok ||
                !std::isfinite(at.curvature[0] + at.curvature[1]))
                continue;
            curvatures[count++] = 0.5 * (std::abs(at.curvature[0]) + std::abs(at.curvature[1]));
            // Only across the lines: along straight ones, too, the parameter may grow unevenly.
            const vec2 turning = {length(cross(at.at.su, at.at.suu)) / length2(at.at.su),
                                  length(cross(at.at.sv, at.at.svv)) / length2(at.at.sv)};
            bend += {turning.x / length(at.at.su), turning.y / length(at.at.sv)};
            turn += {turning.x * face.uv_extent.x, turning.y * face.uv_extent.y};
        }
    }
    if (count == 0)
        return INFINITY;
    double &curvature = curvatures[count / 2]; // the middle one: a groove or a sharp rounding is not the whole face
    std::nth_element(curvatures, &curvature, curvatures + count);
    const bool is_round = (bend.x > bend.y ? turn.x : turn.y) > half_turn * count;
    return is_round && std::min(bend.x, bend.y) > least_bend * curvature * count && curvature > 0
               ? static_cast<float>(ball / curvature)
               : INFINITY;
}

float size_lower_to_show_shape(const dcm_face &face, float size)
{
    constexpr float most_lowered = 0.25F;
    if (face.wants_full_quads())
        return size;
    return std::min(size, std::max(face.coarsest, most_lowered * size));
}

// Whether the metric's directions are more than those of the parameter lines. Quadrangles that follow the directions do
// so only where the surface bends more one way than the other: in planes and on spheres the boundary alone gives them.
static bool has_own_directions(const veldra_process &run, const surface_curvatures &at, double kmax)
{
    constexpr double least_difference = 0.1, least_curvature = 0.001;
    return run.optimise_meshflow ? std::abs(at.curvature[0] - at.curvature[1]) > least_difference * kmax
                                 : kmax >= least_curvature;
}

// How far a long element of the given width may reach in a direction of the parameter plane. The lines of the plane may
// bend within the surface, as the circles of latitude of a torus do, and the sides of elements are straight: one that
// cuts off more than a part of its width would leave its third corner behind it, and the element folded over.
static double longest_for_width(const surface_derivatives &at, const vec2 &direction, double width)
{
    constexpr double part = 0.25;
    const vec3 along = direction.x * at.su + direction.y * at.sv, aside = cross(cross(at.su, at.sv), along);
    const vec3 turn = direction.x * direction.x * at.suu + 2 * direction.x * direction.y * at.suv +
                      direction.y * direction.y * at.svv;
    const double bend = std::abs(dot(turn, aside)), lengths = length2(along) * length(aside);
    return bend > 0 ? std::sqrt(8 * part * width * lengths / bend) : INFINITY;
}

static int size_face_curvature_metric(size_place &place, aniso_metric &out)
{
    const veldra_params &params = params_of(place.face);
    const dcm_face_spec &spec = place.face.model->face_specs[place.face.index];
    surface_curvatures at;
    bool known = false;
    TRY(place_curvatures(place, at, known));
    if (!known) {
        out = size_isotropic_metric(params.max_size, 0);
        return status_ok;
    }

    const int sharp = std::abs(at.curvature[1]) > std::abs(at.curvature[0]) ? 1 : 0;
    const double kmax = std::max(params.fallback_curvature, std::abs(at.curvature[sharp]));
    const double kmin = std::max(0.01 * params.fallback_curvature, std::abs(at.curvature[1 - sharp]));
    const double factor = spec.has_geometric ? spec.geometric.chord_factor : params.surface_chord_factor;
    const double one_minus_cos = spec.has_geometric ? spec.geometric.one_minus_cos : params.surface_one_minus_cos;
    const double tolerance = spec.has_geometric ? spec.geometric.chordal_error : params.chordal_error;

    // Across the flatter direction an element may depart from the surface as far as along the sharper one.
    double h[2] = {INFINITY, INFINITY};
    if (kmax > 0 && factor > 0) {
        h[0] = factor / kmax;
        const double sagitta = kmin / kmax * one_minus_cos;
        if (kmin > 0 && (2 - sagitta) * sagitta > 0)
            h[1] = 2 * std::sqrt((2 - sagitta) * sagitta) / kmin;
    }
    if (tolerance != 0) {
        if (kmax > 0)
            h[0] = std::min(h[0], size_chordal(params, 1 / kmax, tolerance));
        if (kmin > 0)
            h[1] = std::min(h[1], size_chordal(params, 1 / kmin, tolerance));
    }
    h[1] = std::min(h[1], std::max(h[0], longest_for_width(at.at, at.direction[1 - sharp], h[0])));

    vec3 e[2];
    for (int i = 0; i < 2; i++) {
        const vec2 &d = at.direction[i == 0 ? sharp : 1 - sharp];
        e[i] = d.x * at.at.su + d.y * at.at.sv;
        if (const double l = length(e[i]); l > 0)
            e[i] = e[i] / l;
        h[i] = place.face.model->run->optimise_meshflow ? params.max_size : std::min(h[i], params.max_size);
    }
    metric_set_directions(out, e[0], e[1]);
    out.sizes[0] = static_cast<float>(h[0]);
    out.sizes[1] = static_cast<float>(h[1]);
    out.sizes[2] = static_cast<float>(params.max_size);
    out.weight = has_own_directions(*place.face.model->run, at, kmax) ? 1 : 0;
    return status_ok;
}

static int size_geometric_metric_at_point(size_place &place, aniso_metric &out)
{
    const veldra_params &params = params_of(place.face);
    const dcm_face_spec &spec = place.face.model->face_specs[place.face.index];
    const bool local = params.geometric_mode == size_mode_local;
    if (local && !spec.has_geometric) {
        out = size_isotropic_metric(params.max_size, 0);
        return status_ok;
    }
    TRY(size_face_curvature_metric(place, out));
    if (local)
        for (float &h : out.sizes)
            h = static_cast<float>(clamp_size(spec.geometric, static_cast<double>(h)));
    size_clamp_metric(params, out);
    return status_ok;
}

// ---- Physical sizes ----

static int size_physical_iso_at_point(size_place &place, float &size)
{
    const veldra_params &params = params_of(place.face);
    if (params.physical_mode == size_mode_none)
        return status_ok;
    if (params.physical_mode == size_mode_global) {
        size = static_cast<float>(params.physical_size >= 0 ? params.physical_size : params.max_size);
        return status_ok;
    }
    double h = params.max_size;
    TRY(params.lower(h, params.sizes.face_size, place.face.id, place.uv.data()));
    TRY(params.lower(h, params.sizes.tag_size, place.face.id, place.uv.data()));
    if (params.sizes.xyz_size) {
        const vec3 *xyz = nullptr;
        TRY(place_point(place, xyz));
        TRY(params.lower(h, params.sizes.xyz_size, xyz->data()));
    }
    size = static_cast<float>(size_clamp_given(params, h));
    return status_ok;
}

static int lower_to_physical(size_place &place, float &size)
{
    float physical = size;
    TRY(size_physical_iso_at_point(place, physical));
    size = std::min(size, physical);
    return status_ok;
}

static int own_size(size_place &place, float &size)
{
    size = static_cast<float>(params_of(place.face).max_size);
    TRY(size_geometric_iso_at_point(place, size));
    return lower_to_physical(place, size);
}

// Lowers the size of a place to what ask(there, wanted) tells of its images.
static int lower_to_images(const size_place &place, float &size, int (*ask)(size_place &, float &))
{
    for (const dcm_face_image &image : images_with_other_sizes(place.face)) {
        size_place there{*image.face, place_on(image, place.uv)};
        float wanted = size;
        TRY(ask(there, wanted));
        size = std::min(size, wanted);
    }
    return status_ok;
}

int size_place_iso(size_place &place, float &size)
{
    TRY(own_size(place, size));
    size = size_lower_to_show_shape(place.face, size);
    return lower_to_images(place, size, own_size);
}

int size_place_lower_to_given(size_place &place, float &size)
{
    TRY(lower_to_physical(place, size));
    return lower_to_images(place, size, lower_to_physical);
}

static int size_face_physical_metric(size_place &place, int &in_layer, aniso_metric &out)
{
    const veldra_params &params = params_of(place.face);
    const vec3 *xyz = nullptr;
    if (params.physical_mode == size_mode_global) {
        const double h = params.physical_size >= 0 ? params.physical_size : params.max_size;
        out = size_isotropic_metric(size_clamp(params, h), 0);
        return status_ok;
    }
    if (params.boundary_layers && !params.boundary_layers->curves.empty()) {
        int found = 0;
        TRY(place_point(place, xyz));
        TRY(size_boundary_layer_nearest(params, *xyz, found, out));
        if (found == 1) {
            in_layer = 1;
            return status_ok;
        }
    }
    bool in_space = false, on_face = false;
    aniso_metric space_metric, face_metric;
    if (params.sizes.xyz_metric.call) {
        TRY(place_point(place, xyz));
        TRY(size_in_space(params, *xyz, in_space, space_metric));
    }
    if (params.sizes.face_metric.call) {
        map_tensor tensor;
        TRY(params.ask(params.sizes.face_metric, place.face.id, place.uv.data(), tensor.data()));
        TRY(size_user_metric(params, tensor, 1, on_face, face_metric));
    }
    if (in_space && on_face)
        size_combine_metrics(params, space_metric, face_metric, out);
    else if (in_space || on_face)
        out = in_space ? space_metric : face_metric;
    else
        out = size_isotropic_metric(params.max_size, 0);
    return status_ok;
}

static int own_metric(size_place &place, int &in_layer, aniso_metric &out)
{
    const veldra_params &params = params_of(place.face);
    in_layer = 0;
    if (params.geometric_mode == size_mode_none)
        return params.physical_mode == size_mode_none ? status_ok : size_face_physical_metric(place, in_layer, out);
    aniso_metric geometric;
    TRY(size_geometric_metric_at_point(place, geometric));
    if (params.physical_mode == size_mode_none) {
        out = geometric;
        return status_ok;
    }
    aniso_metric physical;
    TRY(size_face_physical_metric(place, in_layer, physical));
    const bool mapped =
        params.physical_mode == size_mode_local && (params.sizes.xyz_metric.call || params.sizes.face_metric.call);
    if (in_layer)
        out = physical;
    else if (mapped)
        size_combine_metrics(params, physical, geometric, out);
    else
        size_combine_metrics(params, geometric, physical, out);
    return status_ok;
}

// Brings the directions of a metric at the image of a place back to the place, by the tangents of both surfaces.
static int turn_back(const dcm_face_image &image, const size_place &there, const size_place &place,
                     aniso_metric &metric)
{
    if (metric_is_isotropic(metric))
        return status_ok;
    surface_derivatives from, to;
    bool regular[2];
    TRY(cad_eval_face_derivatives(there.face, there.uv, from, regular[0]));
    TRY(cad_eval_face_derivatives(place.face, place.uv, to, regular[1]));
    const vec2 &u = image.map.u, &v = image.map.v;
    const double area = cross(u, v);
    if (!regular[0] || !regular[1] || area == 0)
        return status_ok;
    const vec3 normal = cross(from.su, from.sv), image_normal = cross(to.su, to.sv) / area;
    const double rows[9] = {from.su.x, from.sv.x, normal.x,  from.su.y, from.sv.y,
                            normal.y,  from.su.z, from.sv.z, normal.z};
    vec3 turned[2];
    const vec3 directions[2] = {metric_direction1(metric), metric_direction2(metric)};
    for (int k = 0; k < 2; k++) {
        vec3 parts; // of the direction, along the two tangents and the normal
        if (solve3x3(rows, directions[k], parts) == 0)
            return status_ok;
        const vec2 d{parts.x, parts.y};
        turned[k] = cross(d, v) / area * to.su + cross(u, d) / area * to.sv + parts.z * image_normal;
    }
    turned[0] = turned[0] / length(turned[0]);
    turned[1] -= dot(turned[0], turned[1]) * turned[0];
    metric_set_directions(metric, turned[0], turned[1] / length(turned[1]));
    return status_ok;
}

int size_place_metric(size_place &place, int &in_layer, aniso_metric &out)
{
    TRY(own_metric(place, in_layer, out));
    for (const dcm_face_image &image : images_with_other_sizes(place.face)) {
        size_place there{*image.face, place_on(image, place.uv)};
        aniso_metric wanted = out;
        int layer = 0;
        TRY(own_metric(there, layer, wanted));
        if (in_layer && !layer)
            continue;
        TRY(turn_back(image, there, place, wanted));
        if (layer && !in_layer)
            out = wanted;
        else
            size_combine_metrics(params_of(place.face), out, wanted, out);
        in_layer = in_layer || layer;
    }
    return status_ok;
}

// ---- In an update ----

int size_place_update(size_place &place, aniso_metric &size)
{
    const veldra_params &params = params_of(place.face);
    if (!params.sizes.xyz_size && !params.sizes.xyz_metric)
        return status_ok;
    const vec3 *xyz = nullptr;
    TRY(place_point(place, xyz));
    TRY(size_take_update(params, *xyz, place.face.model->run->flags & run_graded, size));
    for (const dcm_face_image &image : place.face.images) {
        size_place there{*image.face, place_on(image, place.uv)};
        bool given = false;
        aniso_metric wanted;
        TRY(place_point(there, xyz));
        TRY(size_in_space(params, *xyz, given, wanted));
        if (!given)
            continue;
        if (!params.anisotropic()) {
            size.size() = std::min(size.size(), wanted.size());
            continue;
        }
        TRY(turn_back(image, there, place, wanted));
        size_combine_metrics(params, size, wanted, size);
    }
    return status_ok;
}

// ---- At a place given by its uv ----

int size_face_geometric_iso(const dcm_face &face, const vec2 &uv, float &size)
{
    size_place place{face, uv};
    return size_geometric_iso_at_point(place, size);
}

int size_face_physical_iso(const dcm_face &face, const vec2 &uv, const vec3 *xyz, float &size)
{
    size_place place{face, uv, xyz};
    return size_physical_iso_at_point(place, size);
}

int size_face_metric(const dcm_face &face, const vec2 &uv, const vec3 *xyz, int &in_layer, aniso_metric &out)
{
    size_place place{face, uv, xyz};
    return size_place_metric(place, in_layer, out);
}
