#include "mesh2cad/triangle_shape.h"

#include "foundation/geometry.h"

double mesh2cad_face_quality(const mesh2cad_context &context, const mesh2cad_working_face &f)
{
    return triangle_shape_quality(context.corner(f, 0), context.corner(f, 1), context.corner(f, 2));
}

double mesh2cad_face_area(const mesh2cad_context &context, const mesh2cad_working_face &f)
{
    return triangle_area_3d(context.corner(f, 0), context.corner(f, 1), context.corner(f, 2));
}

vec3 mesh2cad_face_normal(const mesh2cad_context &context, const mesh2cad_working_face &f)
{
    vec3 normal;
    triangle_unit_normal(context.corner(f, 0), context.corner(f, 1), context.corner(f, 2), normal);
    return normal;
}

double mesh2cad_side_length2(const mesh2cad_context &context, const mesh2cad_working_face &f, int k)
{
    const int_pair side = f.side(k);
    return length2(context.vertex(side.b).xyz - context.vertex(side.a).xyz);
}

int mesh2cad_longest_side(const mesh2cad_context &context, const mesh2cad_working_face &f)
{
    int longest = 0;
    for (int k = 1; k < 3; k++)
        if (mesh2cad_side_length2(context, f, k) > mesh2cad_side_length2(context, f, longest))
            longest = k;
    return longest;
}

double mesh2cad_height2(const vec3 &a, const vec3 &b, const vec3 &c)
{
    const double longest2 = std::max({length2(b - a), length2(c - b), length2(a - c)});
    return longest2 > 0 ? length2(cross(b - a, c - a)) / longest2 : 0;
}

bool mesh2cad_is_needle(const mesh2cad_context &context, const mesh2cad_working_face &f)
{
    return !(mesh2cad_face_quality(context, f) <= mesh2cad_quality_needle);
}

bool mesh2cad_is_cap(const mesh2cad_context &context, const mesh2cad_working_face &f, int k)
{
    const double widest = std::cos(160 * mesh2cad_degree);
    return angle_cosine_3d(context.corner(f, (k + 1) % 3), context.corner(f, k), context.corner(f, (k + 2) % 3)) <=
           widest;
}
