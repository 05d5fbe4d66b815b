// What the elements around the removed vertex become: corners and places on their face.
//
// A vertex has one uv for each face, and several on a seam or at a pole. Which one of the kept vertex replaces that of
// the removed one is told by the elements between both: they name the two side by side.

#include "foundation/geometry.h"
#include "postprocess/operators/collapse.h"

int smesh_collapsed_corners(const smesh_element &element, int removed, int kept, int (&corners)[4])
{
    const int gone = corner_of(element, removed);
    const bool has_both = corner_of(element, kept) >= 0;
    if (has_both && element.corners[element.next(gone)] != kept && element.corners[element.previous(gone)] != kept)
        return -1;
    int count = 0;
    for (int k = 0; k < element.corner_count; k++)
        if (k != gone || !has_both)
            corners[count++] = k;
    return count < 3 ? 0 : count;
}

// ---- Places on the faces ----

// Supports of the removed vertex, each with that of the kept vertex beside it.
static int pair_supports(const smesh &mesh, int removed, int kept, buffer<int_pair> &pairs)
{
    for (const int i : multimap_items(mesh.vertex_elements, removed)) {
        const smesh_element &element = mesh.element(i);
        const int at = corner_of(element, kept);
        if (!is_live(element) || at < 0)
            continue;
        const int_pair pair{smesh_corner_support(mesh, element, corner_of(element, removed)),
                            smesh_corner_support(mesh, element, at)};
        if (pair.a != smesh_no_support && pair.b != smesh_no_support &&
            std::find(pairs.begin(), pairs.end(), pair) == pairs.end())
            TRY(pairs.append(pair));
    }
    return status_ok;
}

// The support of a vertex on a face that lies nearest to uv; without one on the face the last on any.
static int find_nearest_support(const smesh &mesh, const smesh_vertex &vertex, const void *face, const vec2 &uv)
{
    int found = smesh_no_support;
    double least = INFINITY;
    for (int k = 0; k < vertex.supports.count; k++) {
        const smesh_vertex_support &support = mesh.support(vertex, k);
        if (support.kind != smesh_support_face)
            continue;
        const double distance = support.object == face ? length2(support.uv - uv) : INFINITY;
        if (distance < least || least == INFINITY) {
            least = distance;
            found = mesh.entries(vertex.supports)[k];
        }
    }
    return found;
}

static int support_beside(const smesh &mesh, const buffer<int_pair> &pairs, int support, int kept)
{
    for (const int_pair &pair : pairs)
        if (pair.a == support)
            return pair.b;
    const smesh_vertex_support none, &old = support == smesh_no_support ? none : mesh.vertex_supports[support];
    return find_nearest_support(mesh, mesh.vertex(kept), old.object, old.uv);
}

static bool lies_on_its_face_alone(const smesh &mesh, const smesh_element &element)
{
    return has_setup_supports(element) && element.supports.count > 0 && mesh.support(element, 0).face;
}

static bool lies_on(const smesh &mesh, const smesh_collapsed_element &made, const smesh_face_info *face)
{
    return std::all_of(made.supports, made.supports + made.corner_count, [&](int support) {
        return support != smesh_no_support && mesh.vertex_supports[support].object == face->cad;
    });
}

// Whether no part of an element turns over or loses its area in the parameter plane.
static bool keeps_sense(const smesh &mesh, const smesh_element &element, const smesh_collapsed_element &made)
{
    const auto uv = [&](int support) -> const vec2 & { return mesh.vertex_supports[support].uv; };
    const auto old_uv = [&](int k) -> const vec2 & { return uv(smesh_corner_support(mesh, element, k)); };
    double before = 0;
    for (int k = 2; k < element.corner_count; k++)
        before += orient2d(old_uv(0), old_uv(k - 1), old_uv(k));
    for (int k = 2; k < made.corner_count; k++)
        if (before != 0 && before * orient2d(uv(made.supports[0]), uv(made.supports[k - 1]), uv(made.supports[k])) <= 0)
            return false;
    return true;
}

// ---- The elements ----

static bool may_change(const smesh_element &element)
{
    return kind(element) != smesh_kind_boundary_layer && kind(element) != smesh_kind_required;
}

int smesh_plan_elements(const smesh &mesh, const smesh_collapse_options &options, smesh_collapse_plan &plan,
                        bool &possible)
{
    buffer<int_pair> supports;
    possible = false;
    TRY(pair_supports(mesh, plan.removed, plan.kept, supports));
    plan.elements.clear();
    for (const int i : multimap_items(mesh.vertex_elements, plan.removed)) {
        const smesh_element &element = mesh.element(i);
        if (!is_live(element))
            continue;
        smesh_collapsed_element made;
        int from[4];
        made.element = i;
        made.corner_count = smesh_collapsed_corners(element, plan.removed, plan.kept, from);
        if (made.corner_count < 0 || !may_change(element))
            return status_ok;
        for (int k = 0; k < made.corner_count; k++) {
            const bool moves = element.corners[from[k]] == plan.removed;
            const int support = smesh_corner_support(mesh, element, from[k]);
            made.corners[k] = moves ? plan.kept : element.corners[from[k]];
            made.supports[k] = moves ? support_beside(mesh, supports, support, plan.kept) : support;
        }
        if (made.corner_count > 0 && !plan.end.is_pinned && lies_on_its_face_alone(mesh, element)) {
            if (!lies_on(mesh, made, mesh.support(element, 0).face)) {
                if (!options.allow_special_ends)
                    return status_ok;
                plan.end.is_pinned = true;
            } else if (!options.may_turn_in_plane && !keeps_sense(mesh, element, made))
                return status_ok;
        }
        TRY(plan.elements.append(made));
    }
    possible = true;
    return status_ok;
}
