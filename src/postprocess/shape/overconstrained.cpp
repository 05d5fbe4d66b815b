// Splits sides and triangles that constraints hold at all ends: no later pass could move or swap them.

#include "postprocess/element_grid.h"
#include "postprocess/operators/edge_split.h"
#include "postprocess/operators/edge_swap.h"
#include "postprocess/operators/element_split.h"
#include "postprocess/passes.h"
#include "run/smesh_shape.h"

// Two passes over the mesh add vertices where tagged curves leave none free. One splits a side
// when both its ends are held, then tries edge swaps around the new vertex. The other counts the
// constrained sides of each triangle: with two it splits the remaining side, with three it splits
// the triangle at its centroid. Both first call prepare_checks, whose answer must reach the later
// side splits and swaps, since the grid exists only when it is true. After a successful split the
// new vertex is taken to be the last one in the mesh and is handed to smesh_protect_split.
constexpr int most_passes = 3;

// The grid against which splits and swaps are checked, where that is asked for.
static int prepare_checks(smesh &mesh, bool &check)
{
    // An empty mesh or one with the quadrangle flag gets no grid, even when the option is set.
    check = mesh.has_option(smesh_option_correct_intersections) && !(mesh.state_flags & smesh_state_quadrangles) &&
            !mesh.elements.empty();
    return check ? smesh_make_element_grid(mesh) : status_ok;
}

static int split_side(smesh &mesh, int element, int a, int b, bool check, bool &split)
{
    int flipped = 0;
    return smesh_split_edge(mesh, element, a, b, {.check_intersections = check}, split, flipped);
}

// ---- Sides between two curves ----

static int is_on_tagged_curve(const smesh &mesh, int vertex, bool &found)
{
    const smesh_vertex &v = mesh.vertex(vertex);
    found = false;
    // A vertex with a single support never counts as held, whatever that support is. The loop ends
    // at the first nonzero tag.
    for (int k = 0; v.supports.count > 1 && k < v.supports.count && !found; k++) {
        int32_t tag = 0;
        if (mesh.support(v, k).kind == smesh_support_edge)
            TRY(orvel_cad_edge_get_tag(mesh.support(v, k).edge(), &tag));
        found = tag != 0;
    }
    return status_ok;
}

// Whether both ends of a side are held; a segment of a tagged curve is only when it is all of that curve.
static int is_overconstrained(const smesh &mesh, int a, int b, bool &is)
{
    TRY(is_on_tagged_curve(mesh, a, is));
    if (is)
        TRY(is_on_tagged_curve(mesh, b, is));
    // Reached with `is` true only if both ends are held. Without a mesh edge between them, or with
    // an untagged one, the side stays held; with a tagged one the single flag decides.
    const int curve = is ? smesh_find_curve_edge(mesh, a, b) : 0;
    if (curve && mesh.edge(curve).tag != 0)
        is = mesh.edge(curve).flags & smesh_edge_single;
    return status_ok;
}

// Lets the elements around a new vertex take better diagonals.
static int swap_around(smesh &mesh, int vertex, bool check, buffer<int> &around)
{
    const smesh_swap_options options{.coplanar_cos = 0.8,
                                     .good_quality = 0.9,
                                     .quality_factor = 1.01,
                                     .deviation_factor = 1.01,
                                     .check_intersections = check};
    // The row is copied first because a swap changes the map that is being walked.
    around.clear();
    for (const int i : multimap_items(mesh.vertex_elements, vertex))
        TRY(around.append(i));
    for (const int i : around)
        for (int side = 0; side < 3; side++) {
            bool swapped = false;
            // Looked up again for each side, since an earlier swap may have altered this element
            // or removed it.
            if (is_live(mesh.element(i)) && kind(mesh.element(i)) != smesh_kind_required)
                TRY(smesh_swap_edge(mesh, i, side, 0, options, swapped));
        }
    return status_ok;
}

int mpp_split_overconstrained_edges(smesh &mesh)
{
    bool check = false, any_split = true;
    buffer<int> around;
    TRY(prepare_checks(mesh, check));
    for (int pass = 1; pass <= most_passes && any_split; pass++) {
        any_split = false;
        // The count is fixed here, so elements made by this pass wait for the next one. Each
        // element has at most one side split per pass.
        for (int i = 1, count = mesh.elements.count; i <= count; i++) {
            bool split = false;
            for (int side = 0; side < 3 && !split; side++) {
                const smesh_element &element = mesh.element(i);
                if (!is_live(element) || element.corner_count != 3)
                    break;
                const int a = element.corners[side], b = element.corners[element.next(side)];
                bool held = false;
                TRY(is_overconstrained(mesh, a, b, held));
                if (held)
                    TRY(split_side(mesh, i, a, b, check, split));
            }
            if (!split)
                continue;
            any_split = true;
            // Vertices are numbered from 1, so the count is the number of the newest. It is read
            // before the swaps.
            const int vertex = mesh.vertices.count;
            TRY(smesh_protect_split(mesh, vertex));
            TRY(swap_around(mesh, vertex, check, around));
        }
    }
    return status_ok;
}

// ---- Triangles between curves ----

static bool is_constrained(const smesh &mesh, const smesh_element &element, int side)
{
    const int curve = smesh_find_curve_edge(mesh, element.corners[side], element.corners[element.next(side)]);
    return curve && mesh.edge(curve).tag != 0;
}

// Splits the free side of a triangle, unless its constrained ones meet at too small an angle or nearly in line.
static int split_free_side(smesh &mesh, int i, int side, bool check)
{
    const smesh_element &element = mesh.element(i);
    // These numbers are copied because the split changes the element, and the apex is still needed
    // afterwards.
    const int a = element.corners[side], b = element.corners[element.next(side)],
              apex = element.corners[element.previous(side)];
    const vec3 to_a = mesh.vertex(a).xyz - mesh.vertex(apex).xyz, to_b = mesh.vertex(b).xyz - mesh.vertex(apex).xyz;
    const double lengths = length(to_a) * length(to_b);
    // The absolute value rejects both narrow and nearly straight angles. With a limit of 60
    // degrees the cosine is 0.5: an angle of 45 (0.71) or 150 (0.87) is refused, one of 90 (0)
    // passes. Sides of no length are refused too.
    if (!(lengths > 0) || std::abs(dot(to_a, to_b)) > std::cos(mesh.overconstrained_angle) * lengths)
        return status_ok;
    bool split = false;
    const int status = split_side(mesh, i, a, b, check, split);
    // Only exhausted memory ends the pass; after another failure `split` alone decides what
    // follows.
    if (status == status_no_memory)
        return status;
    return split ? smesh_protect_split(mesh, mesh.vertices.count, {apex}) : status_ok;
}

static int split_inside(smesh &mesh, int i)
{
    const smesh_element &element = mesh.element(i);
    const int a = element.corners[0], b = element.corners[1], c = element.corners[2];
    bool split = false;
    TRY(mpp_split_element_at_centroid(mesh, i, split));
    return split ? smesh_protect_split(mesh, mesh.vertices.count, {a, b, c}) : status_ok;
}

int mpp_split_overconstrained_elements(smesh &mesh)
{
    bool check = false;
    TRY(prepare_checks(mesh, check));
    for (int i = 1; i <= mesh.elements.count; i++) { // also those that the pass makes
        const smesh_element &element = mesh.element(i);
        if (!is_live(element) || element.corner_count != 3)
            continue;
        // `free_side` keeps the last unconstrained side, so it is unambiguous only when two are
        // constrained: with sides 0 and 2 constrained it is 1. Triangles with fewer constrained
        // sides are left alone.
        int constrained = 0, free_side = 0;
        for (int side = 0; side < 3; side++)
            if (is_constrained(mesh, element, side))
                constrained++;
            else
                free_side = side;
        if (constrained == 2)
            TRY(split_free_side(mesh, i, free_side, check));
        else if (constrained == 3)
            TRY(split_inside(mesh, i));
    }
    return status_ok;
}
