// Two faces that coincide, or are periodic images, may have parameters of their own: those of one tell nothing of the
// other. The way leads through space. Three places, searched for once, give an affine guess, from which the surface is
// projected upon at every question.
#include "kordo/core/face_image.h"

#include "kordo/periodicity/transformations.h"
#include "kordo/uvtopo/uv_range.h"

constexpr int search_steps = 8;  // of the grid on which the first places are searched, in each direction
constexpr double far_off = 0.05; // of the size of the face: what lies farther from the surface has no place on it

// The point in space over `to` that corresponds to uv.
static int target_point(const face_image &image, orvel_cad_face *from, const vec2 &uv, vec3 &target)
{
    vec3 xyz;
    TRY(surface_point(from, uv, xyz));
    target = xyz;
    return image.moved ? kordo_point_map_apply(image.map, xyz, target) : status_ok;
}

static vec2 box_point(const kordo_face &face, double u, double v)
{
    const vec2 extents = face.uv_box.extents();
    return face.uv_box.low + vec2{u * extents.x, v * extents.y};
}

static bool have_same_parameters(const face_image &image, const kordo_face &from, const kordo_face &to)
{
    for (const vec2 &at : {vec2{0.5, 0.5}, vec2{0.25, 0.5}, vec2{0.5, 0.25}, vec2{0.7, 0.8}}) {
        const vec2 uv = box_point(from, at.x, at.y);
        const vec2 there{uv.x / from.rescale.x * to.rescale.x, uv.y / from.rescale.y * to.rescale.y};
        vec3 target, xyz;
        if (target_point(image, from.cad_face, uv, target) != status_ok ||
            surface_point(to.cad_face, there, xyz) != status_ok || !(length2(target - xyz) <= image.tolerance2))
            return false;
    }
    return true;
}

// Searches the place of a point on the whole face.
static bool find_place(const face_image &image, const kordo_face &face, const vec3 &target, vec2 &uv)
{
    double nearest = INFINITY;
    vec3 xyz;
    for (int i = 0; i <= search_steps; i++)
        for (int j = 0; j <= search_steps; j++) {
            const vec2 at = box_point(face, i / double{search_steps}, j / double{search_steps});
            if (surface_point(face.cad_face, at, xyz) == status_ok && length2(xyz - target) < nearest) {
                nearest = length2(xyz - target);
                uv = at;
            }
        }
    return nearest < INFINITY &&
           surface_newton_project(face.cad_face, target, uv, xyz, image.tolerance2) == status_ok &&
           length(xyz - target) <= far_off * face.size;
}

static bool find_guess(face_image &image, const kordo_face &from, const kordo_face &to)
{
    const vec2 at[3] = {box_point(from, 0.4, 0.4), box_point(from, 0.6, 0.4), box_point(from, 0.4, 0.6)};
    vec2 there[3];
    for (int i = 0; i < 3; i++) {
        vec3 target;
        if (target_point(image, from.cad_face, at[i], target) != status_ok || !find_place(image, to, target, there[i]))
            return false;
    }
    image.per_u = (there[1] - there[0]) / (at[1].x - at[0].x);
    image.per_v = (there[2] - there[0]) / (at[2].y - at[0].y);
    image.origin = there[0] - at[0].x * image.per_u - at[0].y * image.per_v;
    return std::isfinite(length2(image.origin) + length2(image.per_u) + length2(image.per_v));
}

static int read_range(const kordo_face &face, face_image &image)
{
    double range[2][2];
    const vec2 periods = kordo_face_periods(face);
    TRY(orvel_cad_face_get_surface_parametric_range(face.cad_face, range[0], range[1]));
    for (int k = 0; k < 2; k++) {
        const double low = range[k][0] / face.rescale[k], high = range[k][1] / face.rescale[k];
        const bool is_declared = std::isfinite(low) && std::isfinite(high);
        image.range.low[k] = low;
        image.range.high[k] = high;
        image.middle[k] = 0.5 * (is_declared ? low + high : face.given_uv_box.low[k] + face.given_uv_box.high[k]);
        image.period[k] = std::isfinite(image.middle[k]) ? periods[k] / face.rescale[k] : 0;
    }
    return status_ok;
}

int face_image_make(const kordo_face &from, const kordo_face &to, const kordo_point_map *map, face_image &image)
{
    const double near = from.model->process->options.sewing_tolerance.absolute;
    TRY(orvel_cad_face_get_id(to.cad_face, &image.id));
    TRY(read_range(to, image));
    image.rescale = from.rescale;
    image.tolerance2 = near * near;
    image.moved = map != nullptr;
    if (map)
        image.map = *map;
    // Where no place is found, the parameters are taken as they are.
    if (&from == &to || have_same_parameters(image, from, to) || !find_guess(image, from, to))
        return status_ok;
    image.rescale = to.rescale;
    image.from = orvel_cad_face_clone(from.cad_face);
    image.to = orvel_cad_face_clone(to.cad_face);
    if (image.from && image.to)
        return status_ok;
    face_image_free(image);
    return status_no_memory;
}

void face_image_free(face_image &image)
{
    orvel_cad_face_delete(std::exchange(image.from, nullptr));
    orvel_cad_face_delete(std::exchange(image.to, nullptr));
}

// The same place where the caller's functions know it.
static vec2 within_range(const face_image &image, vec2 uv)
{
    for (int k = 0; k < 2; k++) {
        if (image.period[k] > 0)
            uv[k] -= image.period[k] * std::rint((uv[k] - image.middle[k]) / image.period[k]);
        uv[k] = std::clamp(uv[k], image.range.low[k], image.range.high[k]);
    }
    return uv;
}

vec2 face_image_uv(const face_image &image, const vec2 &uv)
{
    vec2 there = uv;
    if (image.from) {
        vec3 target, xyz;
        there = image.origin + uv.x * image.per_u + uv.y * image.per_v;
        vec2 found = there;
        if (target_point(image, image.from, uv, target) == status_ok &&
            surface_newton_project(image.to, target, found, xyz, 0.01 * image.tolerance2) == status_ok)
            there = found;
    }
    return within_range(image, {there.x / image.rescale.x, there.y / image.rescale.y});
}
