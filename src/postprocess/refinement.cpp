// Splits triangles that lie too far from the CAD, sides that are too long, and those that hide the shape of a surface
// that bends much beside the sizes. A pass goes once over the elements that were there when it began; the next one sees
// to what the splits left.

#include "foundation/heap_sort.h"
#include "postprocess/edge_split.h"
#include "postprocess/passes.h"
#include "postprocess/poles.h"
#include "postprocess/surface_deviation.h"
#include "run/smesh_setup.h"

constexpr int most_chordal_passes = 2;
constexpr int most_length_passes = 5;
constexpr int most_shape_passes = 3;
constexpr smesh_split_options in_the_middle{.ratio = 0.5, .ratio_tolerance = 0.1};

static double side_length2(const smesh &mesh, const smesh_element &element, int side)
{
    return length2(mesh.vertex(element.corners[element.next(side)]).xyz - mesh.vertex(element.corners[side]).xyz);
}

static int split_side(smesh &mesh, int element, int a, int b, bool &any_split)
{
    bool split = false;
    int flipped = 0;
    TRY(smesh_split_edge(mesh, element, a, b, in_the_middle, split, flipped));
    any_split |= split;
    return status_ok;
}

// ---- Distance from the CAD ----

// The squared distance from the middle of a triangle to its face; 0 when it cannot be told.
static double deviation2(const smesh &mesh, const smesh_element &element)
{
    const smesh_element_support &support = mesh.support(element, 0);
    vec2 uv[3];
    vec3 middle;
    smesh_surface_point nearest;
    for (int k = 0; k < 3; k++) {
        if (!support.face || mesh.vertex_supports[support.corners[k]].object != support.face->cad)
            return 0;
        uv[k] = mesh.vertex_supports[support.corners[k]].uv;
        nearest.uv += uv[k] / 3;
        middle += mesh.vertex(element.corners[k]).xyz / 3;
    }
    const double allowed2 = mesh.forced_chordal_error * mesh.forced_chordal_error;
    const int status = smesh_surface_deviation(support.face->cad, uv, middle, allowed2, nearest);
    return status == status_ok ? nearest.distance2 : 0;
}

int mpp_refine_chordal_error(smesh &mesh)
{
    if (mesh.state_flags & smesh_state_quadrangles)
        return status_ok;
    const double allowed2 = mesh.forced_chordal_error * mesh.forced_chordal_error;
    buffer<char> is_fine; // element i at i
    bool any_split = true;
    for (int pass = 1; pass <= most_chordal_passes && any_split; pass++) {
        any_split = false;
        const int count = mesh.elements.count;
        TRY(is_fine.resize(count + 1));
        for (int i = 1; i <= count; i++) {
            const smesh_element &element = mesh.element(i);
            if (is_fine[i] || !is_live(element) || element.corner_count != 3)
                continue;
            is_fine[i] = deviation2(mesh, element) <= allowed2;
            if (is_fine[i])
                continue;
            int longest = 0;
            for (int side = 1; side < 3; side++)
                if (side_length2(mesh, element, side) > side_length2(mesh, element, longest))
                    longest = side;
            TRY(split_side(mesh, i, element.corners[longest], element.corners[element.next(longest)], any_split));
        }
    }
    return status_ok;
}

// ---- Length ----

namespace
{

struct long_side {
    int element = 0, a = 0, b = 0;
    double weight = 0; // its squared length, by which they are sorted
};

} // namespace

// The longest sides are split first: each is then the longest of its triangles, and these keep their shape.
static int split_sides(smesh &mesh, const buffer<long_side> &sides, bool &any_split)
{
    any_split = false;
    for (const long_side &s : sides) // each is there twice, but the element beside it has lost it by then
        if (corner_of(mesh.element(s.element), s.a) >= 0 && corner_of(mesh.element(s.element), s.b) >= 0)
            TRY(split_side(mesh, s.element, s.a, s.b, any_split));
    return status_ok;
}

static int find_long_sides(const smesh &mesh, buffer<long_side> &sides)
{
    sides.clear();
    for (int i = 1; i <= mesh.elements.count; i++) {
        const smesh_element &element = mesh.element(i);
        for (int side = 0; is_live(element) && side < element.corner_count; side++) {
            const double length2 = side_length2(mesh, element, side);
            if (length2 > mesh.forced_max_size2)
                TRY(sides.append({i, element.corners[side], element.corners[element.next(side)], length2}));
        }
    }
    surface_mesher_sort_jobs(sides.count, sides.data);
    return status_ok;
}

int mpp_split_long_edges(smesh &mesh)
{
    if (mesh.state_flags & smesh_state_quadrangles)
        return status_ok;
    buffer<long_side> sides;
    bool any_split = true;
    for (int pass = 1; pass <= most_length_passes && any_split; pass++) {
        TRY(find_long_sides(mesh, sides));
        TRY(split_sides(mesh, sides, any_split));
    }
    return status_ok;
}

// ---- Shape ----

namespace
{

// The normals of a face's elements around a vertex.
struct normal_sum {
    const smesh_face_info *face = nullptr;
    int count = 0;
    vec3 sum;
};

} // namespace

// Whether a side lies a quarter of its length below the surface, as it does when it takes more than some 100 degrees of
// a circle.
static bool is_too_deep(const smesh &mesh, const smesh_element &element, int side)
{
    constexpr double deepest = 0.25;
    const smesh_element_support &support = mesh.support(element, 0);
    const int next = element.next(side), ends[2] = {support.corners[side], support.corners[next]};
    const vec3 &a = mesh.vertex(element.corners[side]).xyz, &b = mesh.vertex(element.corners[next]).xyz;
    vec2 uv[2];
    smesh_get_side_uv(mesh, ends, uv);
    const vec2 middle = 0.5 * (uv[0] + uv[1]);
    vec3 xyz;
    return orvel_cad_face_surface(support.face->cad, middle.data(), xyz.data(), nullptr, nullptr, nullptr, nullptr,
                                  nullptr) == status_ok &&
           length(xyz - 0.5 * (a + b)) > deepest * length(b - a);
}

// Where a side takes so much of a curved surface the elements at its ends lean, which tells them without a look at the
// surface. The elements of a face stand in a row.
static int find_deep_sides(const smesh &mesh, buffer<normal_sum> &normals, buffer<long_side> &sides)
{
    constexpr double nearly_flat = 0.97;
    sides.clear();
    TRY(normals.resize(mesh.vertices.count + 1));
    const auto face_of = [&](int i) {
        const smesh_element &element = mesh.element(i);
        return is_live(element) && element.supports.count > 0 ? mesh.support(element, 0).face : nullptr;
    };
    for (int first = 1, end = 1; first <= mesh.elements.count; first = end) {
        const smesh_face_info *face = face_of(first);
        for (; end <= mesh.elements.count && face_of(end) == face; end++)
            for (int k = 0; face && k < 3; k++) {
                normal_sum &at = normals[mesh.element(end).corners[k]];
                if (at.face != face)
                    at = {face, 0, {}};
                at.count++;
                at.sum += mesh.element(end).normal;
            }
        for (int i = first; face && i < end; i++)
            for (int side = 0; side < 3; side++) {
                const smesh_element &element = mesh.element(i);
                const int a = element.corners[side], b = element.corners[element.next(side)];
                const auto leans = [&](int corner) {
                    return length(normals[corner].sum) < nearly_flat * normals[corner].count;
                };
                if (leans(a) && leans(b) && !smesh_find_curve_edge(mesh, a, b) && is_too_deep(mesh, element, side))
                    TRY(sides.append({i, a, b, side_length2(mesh, element, side)}));
            }
    }
    surface_mesher_sort_jobs(sides.count, sides.data);
    return status_ok;
}

int mpp_split_deep_sides(smesh &mesh)
{
    if (mesh.state_flags & smesh_state_quadrangles)
        return status_ok;
    buffer<normal_sum> normals;
    buffer<long_side> sides;
    bool any_split = true;
    for (int pass = 1; pass <= most_shape_passes && any_split; pass++) {
        normals.clear();
        TRY(find_deep_sides(mesh, normals, sides));
        TRY(split_sides(mesh, sides, any_split));
    }
    return status_ok;
}
