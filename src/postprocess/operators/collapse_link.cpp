// The link condition: an edge collapse keeps the topology of the surface unless the ends of the edge have a neighbour
// in common beyond the elements of the edge. Two sides would then merge into one with too many elements. Borders need a
// rule of their own, since nothing lies beyond them that could be in common.
//
// Tamal K. Dey, Herbert Edelsbrunner, Sumanta Guha, Dmitry V. Nekhayev: Topology preserving edge contraction.

#include "postprocess/operators/collapse.h"

namespace
{

// What surrounds a vertex, sorted; a vertex stands there once for every element.
struct vertex_ring {
    buffer<int> corners; // of the elements around
    buffer<int> sides;   // the ends of sides

    static int count(const buffer<int> &sorted, int v)
    {
        const auto range = std::equal_range(sorted.begin(), sorted.end(), v);
        return static_cast<int>(range.second - range.first);
    }
    bool shares_element(int v) const { return std::binary_search(corners.begin(), corners.end(), v); }
    int elements_on_side(int v) const { return count(sides, v); }
    int element_count() const { return sides.count / 2; }
};

} // namespace

static int collect_ring(const smesh &mesh, int v, vertex_ring &ring)
{
    for (const int i : multimap_items(mesh.vertex_elements, v)) {
        const smesh_element &element = mesh.element(i);
        const int at = corner_of(element, v);
        if (!is_live(element))
            continue;
        for (int k = 0; k < element.corner_count; k++)
            if (k != at)
                TRY(ring.corners.append(element.corners[k]));
        TRY(ring.sides.append(element.corners[element.next(at)]));
        TRY(ring.sides.append(element.corners[element.previous(at)]));
    }
    std::sort(ring.corners.begin(), ring.corners.end());
    std::sort(ring.sides.begin(), ring.sides.end());
    return status_ok;
}

static bool is_on_border(const vertex_ring &ring)
{
    for (int i = 0; i < ring.sides.count; i++)
        if ((i == 0 || ring.sides[i - 1] != ring.sides[i]) &&
            (i + 1 == ring.sides.count || ring.sides[i + 1] != ring.sides[i]))
            return true;
    return false;
}

// Whether an element would come to lie on another one that stays.
static bool would_coincide(const smesh &mesh, int i, int removed, int kept)
{
    const smesh_element &element = mesh.element(i);
    for (const int j : multimap_items(mesh.vertex_elements, kept)) {
        const smesh_element &other = mesh.element(j);
        if (j == i || !is_live(other) || (other.corner_count == 3 && corner_of(other, removed) >= 0))
            continue;
        int shared = 0;
        for (int k = 0; k < element.corner_count; k++)
            shared += element.corners[k] != removed && element.corners[k] != kept &&
                      corner_of(other, element.corners[k]) >= 0;
        if (shared > 1)
            return true;
    }
    return false;
}

static bool has_live_edge(const smesh &mesh, int a, int b)
{
    for (const int e : multimap_items(mesh.vertex_edges, a))
        if (is_live(mesh.edge(e)) && joins(mesh.edge(e), a, b))
            return true;
    return false;
}

// The corners of the elements that have both ends, sorted.
static int collect_shell_corners(const smesh &mesh, int removed, int kept, buffer<int> &corners)
{
    for (const int i : multimap_items(mesh.vertex_elements, removed)) {
        const smesh_element &element = mesh.element(i);
        if (is_live(element) && corner_of(element, kept) >= 0)
            for (int k = 0; k < element.corner_count; k++)
                TRY(corners.append(element.corners[k]));
    }
    std::sort(corners.begin(), corners.end());
    return status_ok;
}

// The triangles of three vertices. Each makes one side of two; a quadrangle does not, though it may have all three.
static int count_triangles(const smesh &mesh, int a, int b, int c)
{
    int count = 0;
    for (const int i : multimap_items(mesh.vertex_elements, a)) {
        const smesh_element &element = mesh.element(i);
        count +=
            is_live(element) && element.corner_count == 3 && corner_of(element, b) >= 0 && corner_of(element, c) >= 0;
    }
    return count;
}

int smesh_collapse_link_ok(const smesh &mesh, int removed, int kept, bool &ok)
{
    vertex_ring around_removed, around_kept;
    buffer<int> shell;
    ok = false;
    TRY(collect_shell_corners(mesh, removed, kept, shell));
    TRY(collect_ring(mesh, removed, around_removed));
    TRY(collect_ring(mesh, kept, around_kept));
    if (shell.empty() && !has_live_edge(mesh, removed, kept))
        return status_ok;
    // Nothing but triangles between them: no element would be left.
    if (!shell.empty() && around_removed.element_count() + around_kept.element_count() == 2 * shell.count / 3)
        return status_ok;

    for (const int i : multimap_items(mesh.vertex_elements, removed)) {
        const smesh_element &element = mesh.element(i);
        if (!is_live(element))
            continue;
        const bool has_both = corner_of(element, kept) >= 0;
        int in_shell = 0;
        for (int k = 0; k < element.corner_count; k++) {
            const int v = element.corners[k];
            const bool is_shared = vertex_ring::count(shell, v) > 0;
            in_shell += v != removed && v != kept && is_shared;
            if (!has_both && !is_shared && around_kept.shares_element(v))
                return status_ok;
        }
        if (in_shell > 1 && would_coincide(mesh, i, removed, kept))
            return status_ok;
    }

    // A vertex on a border moves along it, and a border of three sides stays.
    if (is_on_border(around_removed) && around_removed.elements_on_side(kept) != 1)
        return status_ok;
    for (const int v : around_removed.sides) {
        const int at_removed = around_removed.elements_on_side(v), at_kept = around_kept.elements_on_side(v);
        if (v == kept || at_kept == 0)
            continue;
        const int merged = at_removed + at_kept - 2 * count_triangles(mesh, removed, kept, v);
        if ((at_removed == 1 && at_kept == 1) || merged > std::max({at_removed, at_kept, 2}))
            return status_ok;
    }
    ok = true;
    return status_ok;
}
