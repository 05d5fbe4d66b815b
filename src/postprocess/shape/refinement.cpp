// Splits triangles that lie too far from the CAD, and sides that are too long. A pass goes once over the elements that
// were there when it began; the next one sees to what the splits left.

#include "postprocess/operators/edge_split.h"
#include "postprocess/passes.h"
#include "postprocess/surface/surface_deviation.h"
#include "run/smesh_shape.h"

constexpr int most_chordal_passes = 2;
constexpr int most_length_passes = 5;

static int split_side(smesh &mesh, int element, int a, int b, bool &any_split)
{
    bool split = false;
    int flipped = 0;
    TRY(smesh_split_edge(mesh, element, a, b, smesh_in_the_middle, split, flipped));
    any_split |= split;
    return status_ok;
}

// ---- Distance from the CAD ----

namespace
{

// How a triangle lies off its face: at its middle or that of a side.
struct chordal_gap {
    double distance2 = 0; // the largest; 0 when it cannot be told
    int side = 0;         // whose middle lies farthest: to split another one changes little
};

} // namespace

static chordal_gap find_gap(const smesh &mesh, const smesh_element &element)
{
    constexpr double clearly_farther2 = 1.01;
    const smesh_element_support &support = mesh.support(element, 0);
    const double allowed2 = mesh.forced_chordal_error * mesh.forced_chordal_error;
    chordal_gap gap;
    vec2 uv[3];
    vec3 xyz[3];
    for (int k = 0; k < 3; k++) {
        if (!support.face || mesh.vertex_supports[support.corners[k]].object != support.face->cad)
            return gap;
        uv[k] = mesh.vertex_supports[support.corners[k]].uv;
        xyz[k] = mesh.vertex(element.corners[k]).xyz;
    }
    const auto distance2 = [&](const vec2 &near, const vec3 &point) {
        smesh_surface_point nearest;
        nearest.uv = near;
        const int status = smesh_surface_deviation(support.face->cad, uv, point, allowed2, nearest);
        return status == status_ok ? nearest.distance2 : 0;
    };
    const int longest = smesh_longest_side(mesh, element);
    for (const int side : {longest, element.next(longest), element.previous(longest)}) {
        const int next = element.next(side);
        const double of_side = distance2(0.5 * (uv[side] + uv[next]), 0.5 * (xyz[side] + xyz[next]));
        if (side == longest || of_side > clearly_farther2 * gap.distance2)
            gap = {of_side, side};
    }
    gap.distance2 = std::max(gap.distance2, distance2((uv[0] + uv[1] + uv[2]) / 3, (xyz[0] + xyz[1] + xyz[2]) / 3));
    return gap;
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
            const chordal_gap gap = find_gap(mesh, element);
            is_fine[i] = gap.distance2 <= allowed2;
            if (is_fine[i])
                continue;
            TRY(split_side(mesh, i, element.corners[gap.side], element.corners[element.next(gap.side)], any_split));
        }
    }
    return status_ok;
}

// ---- Length ----

static int find_long_sides(const smesh &mesh, buffer<smesh_long_side> &sides)
{
    sides.clear();
    for (int i = 1; i <= mesh.elements.count; i++) {
        const smesh_element &element = mesh.element(i);
        for (int side = 0; is_live(element) && side < element.corner_count; side++) {
            const double length2 = smesh_side_length2(mesh, element, side);
            if (length2 > mesh.forced_max_size2)
                TRY(sides.append({i, element.corners[side], element.corners[element.next(side)], length2}));
        }
    }
    return status_ok;
}

int mpp_split_long_edges(smesh &mesh)
{
    if (mesh.state_flags & smesh_state_quadrangles)
        return status_ok;
    buffer<smesh_long_side> sides;
    bool any_split = true;
    for (int pass = 1; pass <= most_length_passes && any_split; pass++) {
        any_split = false;
        TRY(find_long_sides(mesh, sides));
        TRY(smesh_split_long_sides(mesh, sides, any_split));
    }
    return status_ok;
}
