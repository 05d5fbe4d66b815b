// Shape, sides and sizes of elements, and which edge joins two vertices.
#include "run/smesh_shape.h"

#include "foundation/geometry.h"

constexpr double triangle_quality_factor = 6.928203230275509;    // 4 sqrt(3)
constexpr double quadrangle_quality_factor = 1.3938468501173518; // of a square's corner triangles to 1

// ---- Shape and size ----

double smesh_triangle_quality(const vec3 &p0, const vec3 &p1, const vec3 &p2)
{
    const double a = length(p1 - p0), b = length(p2 - p1), c = length(p0 - p2);
    const double measure = std::max({a, b, c}) * (a + b + c);
    return measure > 0 ? triangle_quality_factor * 0.5 * length(cross(p1 - p0, p2 - p0)) / measure : 0;
}

double smesh_corners_quality(const vec3 *corners, int count)
{
    if (count == 3)
        return smesh_triangle_quality(corners[0], corners[1], corners[2]);
    double quality = INFINITY;
    for (int k = 0; k < 4; k++)
        quality = std::min(quality, smesh_triangle_quality(corners[k], corners[(k + 1) % 4], corners[(k + 2) % 4]));
    return quadrangle_quality_factor * quality;
}

double smesh_element_quality(const smesh &mesh, const smesh_element &element)
{
    vec3 corners[4];
    for (int k = 0; k < element.corner_count; k++)
        corners[k] = mesh.vertex(element.corners[k]).xyz;
    return smesh_corners_quality(corners, element.corner_count);
}

double smesh_element_update_quality(smesh &mesh, int i)
{
    smesh_element &element = mesh.element(i);
    if (is_live(element) && (element.corner_count == 3 || element.corner_count == 4))
        element.quality = static_cast<float>(smesh_element_quality(mesh, element));
    return element.quality;
}

void smesh_triangle_find_normal(smesh &mesh, const smesh_element &triangle)
{
    const auto at = [&](int k) -> const vec3 & { return mesh.vertex(triangle.corners[k]).xyz; };
    triangle_unit_normal(at(0), at(1), at(2), mesh.normal(triangle));
}

void smesh_triangle_mark_normal(const smesh &mesh, smesh_element &triangle)
{
    triangle.flags = length2(mesh.normal(triangle)) > 0 ? triangle.flags | smesh_element_normal_valid
                                                        : triangle.flags & ~smesh_element_normal_valid;
}

void smesh_triangle_update_normal(smesh &mesh, smesh_element &triangle)
{
    smesh_triangle_find_normal(mesh, triangle);
    smesh_triangle_mark_normal(mesh, triangle);
}

double smesh_side_length2(const smesh &mesh, const smesh_element &element, int side)
{
    return length2(mesh.vertex(element.corners[element.next(side)]).xyz - mesh.vertex(element.corners[side]).xyz);
}

double smesh_size_along(const smesh &mesh, int vertex, const vec3 &direction)
{
    const aniso_metric &size = mesh.sizes[vertex - 1];
    return mesh.has_option(smesh_option_anisotropic) ? metric_size_along(size, direction) : size.size();
}

static double length_by_sizes(const smesh &mesh, const int (&ends)[2])
{
    const vec3 way = mesh.vertex(ends[1]).xyz - mesh.vertex(ends[0]).xyz;
    const double distance = length(way);
    const auto size_at = [&](int end) { return smesh_size_along(mesh, end, way / distance); };
    const double size = distance > 0 ? 0.5 * (size_at(ends[0]) + size_at(ends[1])) : 0;
    return size > 0 ? distance / size : 0;
}

bool smesh_breaks_sizes(const smesh &mesh, const int (&made)[2], const int (&old)[2])
{
    constexpr double longest = 2;
    const double length = length_by_sizes(mesh, made);
    return length > longest && length > length_by_sizes(mesh, old);
}

int smesh_shortest_side(const smesh &mesh, const smesh_element &element)
{
    int shortest = 0;
    for (int side = 1; side < element.corner_count; side++)
        if (smesh_side_length2(mesh, element, side) < smesh_side_length2(mesh, element, shortest))
            shortest = side;
    return shortest;
}

int smesh_longest_side(const smesh &mesh, const smesh_element &element)
{
    int longest = 0;
    for (int side = 1; side < element.corner_count; side++)
        if (smesh_side_length2(mesh, element, side) > smesh_side_length2(mesh, element, longest))
            longest = side;
    return longest;
}

// ---- Edges ----

bool smesh_has_edge(const smesh &mesh, int a, int b, int minimum_kind)
{
    for (const int i : multimap_items(mesh.vertex_edges, a)) {
        const smesh_edge &edge = mesh.edge(i);
        if (is_live(edge) && kind(edge) >= minimum_kind && joins(edge, a, b))
            return true;
    }
    return false;
}

int smesh_find_curve_edge(const smesh &mesh, int a, int b)
{
    for (const int i : multimap_items(mesh.vertex_edges, a)) {
        const smesh_edge &edge = mesh.edge(i);
        if (is_live(edge) && edge.supports.count > 0 && mesh.support(edge, 0).kind == smesh_edge_on_curve &&
            joins(edge, a, b))
            return i;
    }
    return 0;
}

bool smesh_vertices_share_element(const smesh &mesh, int a, int b)
{
    for (const int i : multimap_items(mesh.vertex_elements, a)) {
        const smesh_element &element = mesh.element(i);
        if (is_live(element) && corner_of(element, b) >= 0)
            return true;
    }
    return false;
}
