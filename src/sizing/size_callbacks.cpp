// The size functions of the face mesher. They run for every point that it tries, and faces are meshed at once: they
// write nothing but the record of the point, the marks of the face's background mesh and the seed of its random sizes.
#include "sizing/size_callbacks.h"

#include "foundation/random_coin.h"
#include "sizing/process.h"
#include "sizing/size_background.h"
#include "sizing/size_face.h"
#include "sizing/size_rules.h"
#include "sizing/size_update.h"

#include <algorithm>

constexpr float scatter_chance = 0.7F, growth_chance = 0.6F; // of a size, and of a scattered one

// Whether the previous mesh of a face tells its sizes. One that could not be meshed before has none.
static bool has_left_sizes(const dcm_face &face)
{
    return face.model->run->sizes_come_from_points() && face.background;
}

// The record's place in the previous mesh, 0 outside it. It stays with the record, by which the face mesher knows that
// sizes change evenly between places in one triangle; not where a function in space or other vertices tell them, too.
static int locate(const dcm_face &face, mesh2d_surface_eval &at)
{
    const veldra_process &run = *face.model->run;
    const bool asks_in_space = run.flags & run_update && (run.params.sizes.xyz_size || run.params.sizes.xyz_metric);
    int triangle = 0, visited = 0;
    size_background_locate(*face.background, at.uv, at.hint, triangle, visited);
    if (triangle && !asks_in_space && !face.given)
        at.hint = triangle;
    return triangle;
}

// ---- Isotropic ----

float size_destructure(dcm_face &face, float size)
{
    const veldra_process &run = *face.model->run;
    const double d = run.destructuring_coefficient;
    if (d == 0)
        return size;
    double scattered = static_cast<double>(size);
    if (random_coin(face.coin, scatter_chance))
        scattered *= random_coin(face.coin, growth_chance) ? 1 + d : 1 - d;
    return static_cast<float>(size_clamp(run.params, scattered));
}

static int left_size(dcm_face &face, mesh2d_surface_eval &at, float &size)
{
    const veldra_process &run = *face.model->run;
    const int triangle = locate(face, at);
    if (!triangle)
        return status_ok;
    vec3 xyz;
    TRY(cad_eval_get_point(at, xyz));
    aniso_metric here;
    here.size() = run.flags & run_graded
                      ? size_background_interp_iso_graded(*face.background, run.params, xyz, triangle)
                      : size_background_interp_iso(*face.background, run.params, at.uv, triangle);
    size_place place{face, at.uv, &xyz};
    if (!(run.flags & run_update)) {
        size = here.size();
        return size_place_lower_to_given(place, size);
    }
    TRY(size_place_update(place, here));
    size = size_lower_to_show_shape(face, here.size());
    return status_ok;
}

// The size that the face mesher gets.
static float working_size(const dcm_face &face, float size)
{
    return static_cast<float>(face.working_size_factor()) * size;
}

int size_iso_at_point(mesh2d_surface_eval &at, double *size, void *data)
{
    if (!size || !data)
        return status_error;
    dcm_face &face = *static_cast<dcm_face *>(data);
    const veldra_process &run = *face.model->run;
    float s = static_cast<float>(run.params.max_size);
    int status = status_ok;
    if (has_left_sizes(face)) {
        status = left_size(face, at, s);
    } else {
        size_place place{face, at.uv, nullptr, &at};
        status = size_place_iso(place, s);
    }
    *size = static_cast<double>(size_destructure(face, working_size(face, s)));
    return status;
}

float size_iso_everywhere(const dcm_face &face)
{
    const veldra_process &run = *face.model->run;
    if (run.sizes_come_from_points() || run.destructuring_coefficient != 0 ||
        run.params.geometric_mode != size_mode_none || run.params.physical_mode == size_mode_local)
        return 0;
    size_place anywhere{face, {}};
    float size = 0;
    return size_place_iso(anywhere, size) == status_ok ? working_size(face, size) : 0;
}

// ---- Anisotropic ----

static int size_metric_at_point(const dcm_face &face, mesh2d_surface_eval &at, aniso_metric &out)
{
    size_place place{face, at.uv, nullptr, &at};
    int in_layer = 0;
    TRY(size_place_metric(place, in_layer, out));
    if (in_layer)
        at.flags |= surface_eval_in_layer;
    return status_ok;
}

// What the caller gave the vertices around a place, max_size where that is all in the previous mesh.
static aniso_metric given_metric(const dcm_face &face, const vec2 &uv)
{
    aniso_metric given = size_isotropic_metric(face.model->run->params.max_size, 0);
    int triangle = 0, visited = 0;
    if (face.given)
        size_background_locate(*face.given, uv, 0, triangle, visited);
    if (triangle)
        size_background_interp_metric_update(*face.given, uv, triangle, given);
    return given;
}

static int left_metric(const dcm_face &face, mesh2d_surface_eval &at, int triangle, aniso_metric &out)
{
    const veldra_process &run = *face.model->run;
    const size_background_mesh &background = *face.background;
    vec3 xyz;
    TRY(cad_eval_get_point(at, xyz));
    if (run.optimise_meshflow) {
        size_background_interp_meshflow(background, xyz, triangle, out);
        return status_ok;
    }
    const bool updates = run.flags & run_update;
    aniso_metric own;
    if (!updates || run.params.boundary_layers)
        TRY(size_metric_at_point(face, at, own));
    if (!updates) {
        size_background_interp_metric(background, run.params, xyz, triangle, own, out);
        return status_ok;
    }
    if (at.flags & surface_eval_in_layer) { // which no other size may change
        out = own;
        return status_ok;
    }
    if (run.flags & run_graded)
        size_background_interp_metric(background, run.params, xyz, triangle, given_metric(face, at.uv), out);
    else
        size_background_interp_metric_update(background, at.uv, triangle, out);
    size_place place{face, at.uv, &xyz};
    return size_place_update(place, out);
}

int size_aniso_at_point(mesh2d_surface_eval &at, double *metric, void *data)
{
    if (!metric || !data)
        return status_error;
    dcm_face &face = *static_cast<dcm_face *>(data);
    const veldra_process &run = *face.model->run;
    aniso_metric out = size_isotropic_metric(run.params.max_size, 0);
    bool found = true;
    if (has_left_sizes(face)) {
        const int triangle = locate(face, at);
        found = triangle != 0;
        if (found)
            TRY(left_metric(face, at, triangle, out));
    } else {
        TRY(size_metric_at_point(face, at, out));
    }
    if (found)
        for (float &h : out.sizes)
            h *= static_cast<float>(face.working_size_factor());
    std::copy_n(out.data(), 10, metric);
    return status_ok;
}
