#include "postprocess/surface/normals.h"

#include "foundation/geometry.h"
#include "run/smesh_shape.h"

bool smesh_triangle_normal(const vec3 &a, const vec3 &b, const vec3 &c, vec3 &normal)
{
    triangle_unit_normal(a, b, c, normal);
    return length2(normal) > 0;
}

bool smesh_quadrangle_normal(const vec3 &a, const vec3 &b, const vec3 &c, const vec3 &d, vec3 &normal)
{
    constexpr double least_cosine = 0.5; // between the normals of any two corners
    vec3 n[4];
    triangle_unit_normal(a, b, c, n[0]);
    triangle_unit_normal(a, c, d, n[1]);
    triangle_unit_normal(a, b, d, n[2]);
    triangle_unit_normal(c, d, b, n[3]);
    for (int i = 0; i < 4; i++)
        for (int j = 0; j < i; j++)
            if (!(dot(n[i], n[j]) > least_cosine))
                return false;
    const vec3 sum = n[0] + n[1] + n[2] + n[3];
    normal = sum / length(sum);
    return true;
}

bool smesh_element_normal(const smesh &mesh, const smesh_element &element, vec3 &normal)
{
    const auto at = [&](int k) -> const vec3 & { return mesh.vertex(element.corners[k]).xyz; };
    return element.corner_count == 3 ? smesh_triangle_normal(at(0), at(1), at(2), normal)
                                     : smesh_quadrangle_normal(at(0), at(1), at(2), at(3), normal);
}

void smesh_triangle_complete_normal(smesh &mesh, smesh_element &element)
{
    if (is_live(element) && element.corner_count == 3 && !(element.flags & smesh_element_normal_valid))
        smesh_triangle_update_normal(mesh, element);
}
