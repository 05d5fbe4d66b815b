// Splits elements that have the same corners as another one. Only elements whose corner with the
// largest number is the same are compared: these are few, even around the tip of a cone.
#include "postprocess/operators/element_split.h"
#include "postprocess/passes.h"

static bool may_split(const smesh_element &element)
{
    return is_live(element) && kind(element) != smesh_kind_boundary_layer && kind(element) != smesh_kind_required &&
           element.periodic_id == 0;
}

static bool have_same_corners(const smesh_element &p, const smesh_element &q)
{
    const int *a = p.corners, *b = q.corners;
    return p.corner_count == q.corner_count &&
           (p.corner_count == 4 ? quad_corners{a[0], a[1], a[2], a[3]} == quad_corners{b[0], b[1], b[2], b[3]}
                                : unordered_triple{a[0], a[1], a[2]} == unordered_triple{b[0], b[1], b[2]});
}

// Pairs of an element and an earlier one with the same corners.
static int find_duplicates(const smesh &mesh, buffer<int_pair> &found)
{
    struct summary {
        int element;
        int corners; // in one number, which tells nearly all of them apart
    };
    buffer<int> largest, first; // those with the largest corner v begin at elements[first[v]]
    buffer<summary> elements;
    TRY(largest.resize_for_overwrite(mesh.elements.count));
    TRY(first.resize(mesh.vertices.count + 2));
    for (int i = 0; i < mesh.elements.count; i++) {
        const int *v = mesh.elements[i].corners; // the fourth is 0 in a triangle
        largest[i] = may_split(mesh.elements[i]) ? std::max({v[0], v[1], v[2], v[3]}) : 0;
        first[largest[i]]++;
    }
    first[0] = 0;
    for (int v = 0; v <= mesh.vertices.count; v++)
        first[v + 1] += first[v];
    TRY(elements.resize_for_overwrite(first.back()));
    for (int i = mesh.elements.count; i-- > 0;)
        if (largest[i]) {
            const int *v = mesh.elements[i].corners;
            elements[--first[largest[i]]] = {i + 1, v[0] ^ v[1] ^ v[2] ^ v[3]};
        }
    for (int v = 1; v <= mesh.vertices.count; v++)
        for (int k = first[v] + 1; k < first[v + 1]; k++)
            for (int j = first[v]; j < k; j++)
                if (elements[j].corners == elements[k].corners &&
                    have_same_corners(mesh.element(elements[j].element), mesh.element(elements[k].element))) {
                    TRY(found.append({elements[k].element, elements[j].element}));
                    break;
                }
    return status_ok;
}

int mpp_split_duplicate_elements(smesh &mesh)
{
    buffer<int_pair> duplicates;
    TRY(find_duplicates(mesh, duplicates));
    if (duplicates.empty())
        return status_ok;
    buffer<char> is_split; // element i at i
    TRY(is_split.resize(mesh.elements.count + 1));
    for (const int_pair &pair : duplicates)
        for (const int i : {pair.a, pair.b}) {
            bool split = false;
            if (!is_split[i])
                TRY(mpp_split_element_at_centroid(mesh, i, split));
            is_split[i] |= split;
        }
    return status_ok;
}
