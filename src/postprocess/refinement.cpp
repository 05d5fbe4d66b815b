// Splits triangles that lie too far from the CAD, and sides that are too long. A pass goes once over the elements that
// were there when it began; the next one sees to what the splits left.

#include "postprocess/edge_split.h"
#include "postprocess/passes.h"
#include "postprocess/surface_deviation.h"
#include "run/smesh_setup.h"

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
            const int longest = smesh_longest_side(mesh, element);
            TRY(split_side(mesh, i, element.corners[longest], element.corners[element.next(longest)], any_split));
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
