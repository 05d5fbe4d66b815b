#include "postprocess/surface/facing.h"

#include "foundation/geometry.h"
#include "postprocess/surface/poles.h"
#include "run/smesh_parallel.h"

constexpr double beside_pole = 0.01;    // of the way to the middle of the triangle
constexpr double standing = 1e-5;       // speed of a parameter beside the other one's
constexpr double least_agreement = 1.1; // length of the sum of three directions, 1 when two of them are opposite

// Adds the direction in which element normals point there; nothing where the surface has none: at the foot of a gear's
// tooth, say, a parameter stands still, and rounding turns it back.
static void add_outside(orvel_cad_face *face, const vec2 &uv, vec3 &sum)
{
    vec3 xyz, su, sv;
    if (orvel_cad_face_surface(face, uv.data(), xyz.data(), su.data(), sv.data(), nullptr, nullptr, nullptr) !=
        status_ok)
        return;
    const double speeds[2] = {length(su), length(sv)};
    if (std::min(speeds[0], speeds[1]) > standing * std::max(speeds[0], speeds[1]))
        sum += unit(cross(sv, su));
}

int smesh_make_normal_fans(const smesh &mesh, buffer<smesh_normal_fan> &fans)
{
    fans.clear();
    TRY(fans.resize(mesh.vertices.count + 1));
    for (const smesh_edge &edge : mesh.edges)
        for (const int vertex : edge.vertices)
            fans[vertex].on_curve |= is_live(edge);
    return status_ok;
}

double smesh_facing(const smesh &mesh, const int (&supports)[3], buffer<vec3> *known, double sense)
{
    orvel_cad_face *face = mesh.vertex_supports[supports[0]].face();
    vec2 uv[3];
    vec3 xyz[3], normal, at_corners, in_middle;
    smesh_get_triangle_uv(mesh, supports, uv);
    const vec2 middle = (uv[0] + uv[1] + uv[2]) / 3;
    for (int k = 0; k < 3; k++) {
        const smesh_vertex_support &corner = mesh.vertex_supports[supports[k]];
        const bool is_pole = length2(uv[k] - corner.uv) > 0; // where the surface has no normal but beside it
        xyz[k] = mesh.vertex(corner.vertex).xyz;
        vec3 own, &outside = known && !is_pole ? (*known)[supports[k]] : own;
        if (!(length2(outside) > 0))
            add_outside(face, is_pole ? uv[k] + beside_pole * (middle - uv[k]) : uv[k], outside);
        at_corners += outside;
    }
    add_outside(face, middle, in_middle);
    triangle_unit_normal(xyz[0], xyz[1], xyz[2], normal);
    if (sense == 0)
        sense = orient2d(uv[0], uv[1], uv[2]) > 0 ? 1 : -1;
    const double in_the_middle = sense * dot(normal, in_middle), agreement = length(at_corners);
    return agreement < least_agreement ? in_the_middle // the rims of a groove don't tell how it lies between them
                                       : std::min(sense * dot(normal, at_corners) / agreement, in_the_middle);
}

double smesh_fold_of(const smesh &mesh, const int *s, int corner_count, buffer<vec3> *known)
{
    if (corner_count < 3)
        return 0;
    int32_t orientation = 0;
    (void)orvel_cad_face_get_orientation(mesh.vertex_supports[s[0]].face(), &orientation);
    const double sense = orientation < 0 ? -1 : 1;
    double facing = smesh_facing(mesh, {s[0], s[1], s[2]}, known, sense);
    if (corner_count == 4)
        facing = 0.5 * (facing + smesh_facing(mesh, {s[0], s[2], s[3]}, known, sense));
    return facing < 0 ? 1 - facing : 0;
}

double smesh_fold_of(const smesh &mesh, int i, buffer<vec3> *known)
{
    const smesh_element &element = mesh.element(i);
    if (!is_live(element) || !face_of(mesh, element))
        return 0;
    int supports[4] = {0, 0, 0, 0};
    for (int k = 0; k < element.corner_count; k++)
        supports[k] = smesh_corner_support(mesh, element, k);
    return smesh_fold_of(mesh, supports, element.corner_count, known);
}

// First what elements share, the directions at their corners: after that no thread writes what another one reads.
int smesh_keep_folded(const smesh &mesh, buffer<int> &elements)
{
    constexpr bool asks_cad = true;
    const int supports = mesh.vertex_supports.count;
    buffer<char> is_corner, is_folded;
    buffer<vec3> outside;
    TRY(is_corner.resize(supports));
    TRY(is_folded.resize(elements.count));
    TRY(outside.resize(supports));
    const auto mark_corners = [&](int i) {
        const smesh_element &element = mesh.element(elements[i]);
        for (int k = 0; face_of(mesh, element) && k < element.corner_count; k++)
            std::atomic_ref(is_corner[smesh_corner_support(mesh, element, k)]).store(1, std::memory_order_relaxed);
    };
    smesh_in_parallel(mesh, elements.count, mark_corners, asks_cad);
    const auto find_outside = [&](int s) {
        if (is_corner[s])
            add_outside(mesh.vertex_supports[s].face(), mesh.vertex_supports[s].uv, outside[s]);
    };
    smesh_in_parallel(mesh, supports, find_outside, asks_cad);
    const auto judge = [&](int i) { is_folded[i] = smesh_fold_of(mesh, elements[i], &outside) > 0; };
    smesh_in_parallel(mesh, elements.count, judge, asks_cad);
    int kept = 0;
    for (int i = 0; i < elements.count; i++)
        if (is_folded[i])
            elements[kept++] = elements[i];
    elements.count = kept;
    return status_ok;
}
