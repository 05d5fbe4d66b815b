// Splits sides that three or more elements share although the CAD does not call for it. Of the elements around such a
// side, those that have it in common on their face are split together; the others keep it.

#include "postprocess/operators/edge_split.h"
#include "postprocess/passes.h"
#include "run/smesh_setup.h"
#include "run/smesh_shape.h"

constexpr int most_passes = 3;
constexpr int most_splits = 50; // for each pinched side at the start

// The live elements with a side.
static int elements_of_side(const smesh &mesh, const int_pair &side, buffer<int> &elements)
{
    elements.clear();
    for (const int i : multimap_items(mesh.vertex_elements, side.a)) {
        const smesh_element &element = mesh.element(i);
        const int k = corner_of(element, side.a);
        if (is_live(element) &&
            (element.corners[element.next(k)] == side.b || element.corners[element.previous(k)] == side.b))
            TRY(elements.append(i));
    }
    return status_ok;
}

// Splits a side in the middle. What forbids it leaves the side as it is, but for exhausted memory.
static int split_side(smesh &mesh, int element, const int_pair &side, bool face_only, bool &split)
{
    int flipped = 0;
    const int status = smesh_split_edge(mesh, element, side.a, side.b, {.face_only = face_only}, split, flipped);
    return carry_on(status);
}

// ---- Sides without a mesh edge ----

// The supports of the side's ends in an element; false when it has the side no more.
static bool find_supports(const smesh &mesh, int i, const int_pair &side, int_pair &supports)
{
    const smesh_element &element = mesh.element(i);
    const int a = corner_of(element, side.a), b = corner_of(element, side.b);
    if (a < 0 || b < 0)
        return false;
    supports = {smesh_corner_support(mesh, element, a), smesh_corner_support(mesh, element, b)};
    return true;
}

// Whether an element has the side in common with one behind it in the list, on their face.
static bool another_shares(const smesh &mesh, const buffer<int> &elements, int k, const int_pair &side)
{
    int_pair own, other;
    if (!find_supports(mesh, elements[k], side, own))
        return false;
    for (int j = k + 1; j < elements.count; j++)
        if (find_supports(mesh, elements[j], side, other) && other == own)
            return true;
    return false;
}

// `tried` is set when some elements have the side in common.
static int split_pinch(smesh &mesh, const int_pair &side, buffer<int> &elements, bool &tried)
{
    TRY(elements_of_side(mesh, side, elements));
    if (elements.count < 3)
        return status_ok;
    bool any_split = false;
    for (int k = 0; k < elements.count; k++) {
        if (mesh.element(elements[k]).periodic_id || !another_shares(mesh, elements, k, side))
            continue;
        bool split = false;
        TRY(split_side(mesh, elements[k], side, false, split));
        any_split |= split;
        tried = true;
    }
    mesh.corrected_pinches += any_split;
    return status_ok;
}

int mpp_correct_pinches(smesh &mesh)
{
    buffer<int_pair> sides;
    buffer<int> elements;
    bool tried = true;
    for (int pass = 1; pass <= most_passes && tried; pass++) {
        tried = false;
        TRY(smesh_find_crowded_sides(mesh, sides));
        for (const int_pair &side : sides)
            if (!smesh_has_edge(mesh, side.a, side.b, smesh_kind_free))
                TRY(split_pinch(mesh, side, elements, tried));
    }
    return status_ok;
}

// ---- All sides that the CAD doesn't ask for ----

// Whether an element lies on a face that the curve under an edge bounds.
static bool is_beside(const smesh &mesh, const smesh_edge &edge, const smesh_element &element)
{
    const smesh_face_info *face = mesh.support(element, 0).face;
    for (int k = 0; face && k < edge.supports.count; k++) {
        orvel_cad_face *bounded = nullptr;
        if (mesh.support(edge, k).kind == smesh_edge_on_curve &&
            orvel_cad_edge_get_face(mesh.support(edge, k).cad_edge(), &bounded) == status_ok && bounded == face->cad)
            return true;
    }
    return false;
}

// Splits a side for the first element that allows it; the elements of another face keep the old one.
static int split_once(smesh &mesh, const int_pair &side, buffer<int> &elements, bool &split)
{
    split = false;
    TRY(elements_of_side(mesh, side, elements));
    const int curve = smesh_find_curve_edge(mesh, side.a, side.b);
    if (elements.count < 3 || (curve && mesh.support(mesh.edge(curve), 0).expected_elements == elements.count))
        return status_ok;
    for (int k = 0; k < elements.count && !split; k++) {
        const smesh_element &element = mesh.element(elements[k]);
        if (element.periodic_id || (curve && is_beside(mesh, mesh.edge(curve), element)))
            continue;
        TRY(split_side(mesh, elements[k], side, true, split));
    }
    if (!split)
        return status_ok;
    mesh.corrected_pinches++;
    return smesh_protect_split(mesh, mesh.vertices.count, {side.a, side.b});
}

int mpp_correct_pinches_manifold(smesh &mesh)
{
    buffer<int_pair> sides;
    buffer<int> elements;
    int64_t left = static_cast<int64_t>(most_splits) * mesh.pinched_edges;
    for (bool any_split = true; any_split;) {
        any_split = false;
        TRY(smesh_find_crowded_sides(mesh, sides));
        for (const int_pair &side : sides)
            for (bool split = true; split;) {
                if (left <= 0)
                    return status_ok;
                TRY(split_once(mesh, side, elements, split));
                any_split |= split;
                left -= split;
            }
    }
    return status_ok;
}

int mpp_correct_pinched_curves(smesh &mesh)
{
    buffer<int_pair> sides;
    buffer<int> elements;
    bool split = false;
    TRY(smesh_find_crowded_sides(mesh, sides));
    for (const int_pair &side : sides)
        if (smesh_find_curve_edge(mesh, side.a, side.b))
            TRY(split_once(mesh, side, elements, split));
    return status_ok;
}
