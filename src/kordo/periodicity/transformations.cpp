#include "kordo/periodicity/transformations.h"

#include "foundation/geometry.h"

static vec3 turn(const double m[9], const vec3 &v)
{
    return {m[0] * v.x + m[1] * v.y + m[2] * v.z, m[3] * v.x + m[4] * v.y + m[5] * v.z,
            m[6] * v.x + m[7] * v.y + m[8] * v.z};
}

int kordo_point_map_apply(const kordo_point_map &map, const vec3 &p, vec3 &image)
{
    if (!map.function) {
        image = turn(map.affine.m, p - map.affine.c) + map.affine.t;
        return status_ok;
    }
    const int status = map.function(p.data(), image.data(), map.data);
    return status == status_ok ? status_ok : status_error;
}

// What three steps from a point become. For an affine map that is exact, however far from the origin it works.
static int map_steps(const kordo_point_map &map, const vec3 &from, const vec3 steps[3], vec3 images[3])
{
    vec3 start, end;
    if (map.function)
        TRY(kordo_point_map_apply(map, from, start));
    for (int k = 0; k < 3; k++) {
        if (map.function)
            TRY(kordo_point_map_apply(map, from + steps[k], end));
        images[k] = map.function ? end - start : turn(map.affine.m, steps[k]);
    }
    return status_ok;
}

constexpr vec3 unit_steps[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

int kordo_transformation_inverse_from_function(const kordo_model &model, const kordo_point_map &map,
                                               kordo_point_map &inverse)
{
    constexpr double most_stretched = 0.15;
    kordo_point_map found;
    vec3 columns[3], x;
    if (map_steps(map, {}, unit_steps, columns) != status_ok ||
        kordo_point_map_apply(map, {}, found.affine.c) != status_ok)
        return status_error;
    for (vec3 &column : columns) {
        const double size = length(column);
        if (!(std::abs(size - 1) <= most_stretched)) {
            kordo_trace(model, 20, "Non enought isometric transformation\n");
            return status_error;
        }
        column = column / size;
    }
    const double m[9] = {columns[0].x, columns[1].x, columns[2].x, columns[0].y, columns[1].y,
                         columns[2].y, columns[0].z, columns[1].z, columns[2].z};
    for (int k = 0; k < 3; k++) {
        if (solve3x3(m, unit_steps[k], x) == 0)
            return status_error;
        for (int row = 0; row < 3; row++)
            found.affine.m[3 * row + k] = x[row];
    }
    inverse = found;
    return status_ok;
}

int kordo_transformation_compose(const kordo_point_map &first, const kordo_point_map &second, kordo_point_map &both)
{
    kordo_point_map found;
    vec3 between, steps[3], columns[3];
    if (kordo_point_map_apply(first, {}, between) != status_ok ||
        kordo_point_map_apply(second, between, found.affine.t) != status_ok ||
        map_steps(first, {}, unit_steps, steps) != status_ok || map_steps(second, between, steps, columns) != status_ok)
        return status_error;
    for (int k = 0; k < 3; k++) {
        const double size = length(columns[k]);
        if (!(size > 0))
            return status_error;
        for (int row = 0; row < 3; row++)
            found.affine.m[3 * row + k] = columns[k][row] / size;
    }
    both = found;
    return status_ok;
}

int kordo_transformation_compare(const kordo_point_map &a, const kordo_point_map &b, double bound, bool &same)
{
    vec3 images_a[3], images_b[3];
    if (map_steps(a, {}, unit_steps, images_a) != status_ok || map_steps(b, {}, unit_steps, images_b) != status_ok)
        return status_error;
    same = true;
    for (int k = 0; k < 3; k++)
        same &= length2(images_a[k] - images_b[k]) <= bound;
    return status_ok;
}
