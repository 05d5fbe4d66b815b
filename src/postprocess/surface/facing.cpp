#include "postprocess/surface/facing.h"

#include "foundation/geometry.h"
#include "postprocess/surface/poles.h"
#include "run/smesh_parallel.h"

int smesh_make_normal_fans(const smesh &mesh, buffer<smesh_normal_fan> &fans)
{
    fans.clear();
    TRY(fans.resize(mesh.vertices.count + 1));
    for (const smesh_edge &edge : mesh.edges)
        for (const int vertex : edge.vertices)
            fans[vertex].on_curve |= is_live(edge);
    return status_ok;
}

double smesh_facing(const smesh &mesh, const int (&supports)[3], double sense)
{
    vec2 uv[3];
    vec3 corners[3], normal, xyz, su, sv;
    smesh_get_triangle_uv(mesh, supports, uv);
    const vec2 middle = (uv[0] + uv[1] + uv[2]) / 3;
    if (orvel_cad_face_surface(mesh.vertex_supports[supports[0]].face(), middle.data(), xyz.data(), su.data(),
                               sv.data(), nullptr, nullptr, nullptr) != status_ok)
        return 0;
    for (int k = 0; k < 3; k++)
        corners[k] = mesh.vertex(mesh.vertex_supports[supports[k]].vertex).xyz;
    triangle_unit_normal(corners[0], corners[1], corners[2], normal);
    if (sense == 0)
        sense = orient2d(uv[0], uv[1], uv[2]) > 0 ? 1 : -1;
    return sense * dot(normal, unit(cross(sv, su)));
}

double smesh_fold_of(const smesh &mesh, const int *s, int corner_count)
{
    if (corner_count < 3)
        return 0;
    int32_t orientation = 0;
    (void)orvel_cad_face_get_orientation(mesh.vertex_supports[s[0]].face(), &orientation);
    const double sense = orientation < 0 ? -1 : 1;
    double facing = smesh_facing(mesh, {s[0], s[1], s[2]}, sense);
    if (corner_count == 4)
        facing = 0.5 * (facing + smesh_facing(mesh, {s[0], s[2], s[3]}, sense));
    return facing < 0 ? 1 - facing : 0;
}

double smesh_fold_of(const smesh &mesh, int i)
{
    const smesh_element &element = mesh.element(i);
    if (!is_live(element) || !face_of(mesh, element))
        return 0;
    int supports[4] = {0, 0, 0, 0};
    for (int k = 0; k < element.corner_count; k++)
        supports[k] = smesh_corner_support(mesh, element, k);
    return smesh_fold_of(mesh, supports, element.corner_count);
}

int smesh_keep_folded(const smesh &mesh, buffer<int> &elements)
{
    constexpr bool asks_cad = true;
    buffer<char> is_folded;
    TRY(is_folded.resize(elements.count));
    const auto judge = [&](int i) { is_folded[i] = smesh_fold_of(mesh, elements[i]) > 0; };
    smesh_in_parallel(mesh, elements.count, judge, asks_cad);
    int kept = 0;
    for (int i = 0; i < elements.count; i++)
        if (is_folded[i])
            elements[kept++] = elements[i];
    elements.count = kept;
    return status_ok;
}
