// Removes ghost vertices: those on a curve that aren't among its imposed points. Such a vertex is collapsed along one
// of its required edges, into the other end. Edge flips reduce its valence first, whatever that does to the shapes,
// which the next pass improves.

#include "postprocess/operators/edge_collapse.h"
#include "postprocess/operators/edge_swap.h"
#include "postprocess/passes.h"

// Whether the same face lies on both sides of an edge, which may then run elsewhere.
static bool is_seam(const smesh &mesh, const smesh_edge &edge)
{
    orvel_cad_face *faces[2] = {nullptr, nullptr};
    for (int k = 0; k < 2 && edge.supports.count == 2; k++)
        if (mesh.support(edge, k).kind == smesh_edge_on_curve)
            (void)orvel_cad_edge_get_face(mesh.support(edge, k).cad_edge(), &faces[k]);
    return faces[0] && faces[0] == faces[1];
}

// The other ends of the required edges at a vertex, the nearest first. Where other curves end, too, they must be so
// near that the faces keep their shapes.
static int find_targets(const smesh &mesh, int vertex, buffer<int> &targets)
{
    constexpr double near = 0.1; // of the size
    double farthest = INFINITY;
    const auto distance = [&](int target) { return length(mesh.vertex(target).xyz - mesh.vertex(vertex).xyz); };
    for (const int e : multimap_items(mesh.vertex_edges, vertex)) {
        const smesh_edge &edge = mesh.edge(e);
        if (!is_live(edge))
            continue;
        if (kind(edge) == smesh_kind_required)
            TRY(targets.append(edge.vertices[edge.vertices[0] == vertex ? 1 : 0]));
        else if (!is_seam(mesh, edge))
            farthest = near * static_cast<double>(mesh.sizes[vertex - 1].size());
    }
    std::sort(targets.begin(), targets.end(), [&](int a, int b) { return distance(a) < distance(b); });
    while (!targets.empty() && distance(targets.back()) > farthest)
        targets.count--;
    return status_ok;
}

static int turn_sides_away(smesh &mesh, int vertex)
{
    smesh_swap_options options;
    options.quality_factor = 0;
    for (bool swapped = true; swapped;) {
        swapped = false;
        for (const int i : multimap_items(mesh.vertex_elements, vertex)) {
            const smesh_element &element = mesh.element(i);
            if (is_live(element) && element.corner_count == 3)
                TRY(smesh_swap_edge(mesh, i, corner_of(element, vertex), 0, options, swapped));
            if (swapped) // the row has changed
                break;
        }
    }
    return status_ok;
}

// Merges a vertex into the first target that its elements can follow.
static int go_to_target(smesh &mesh, int vertex, const buffer<int> &targets, bool &removed)
{
    smesh_collapse_options options;
    options.allow_special_ends = true;
    for (const bool constrained : {true, false})
        for (int i = 0; i < targets.count && !removed; i++) {
            options.constrained = constrained;
            if (is_live(mesh.vertex(targets[i])))
                TRY(smesh_collapse_edge_periodic(mesh, vertex, targets[i], options, removed));
        }
    return status_ok;
}

int mpp_remove_ghost_vertex(smesh &mesh, int vertex, bool &removed)
{
    buffer<int> targets;
    removed = false;
    TRY(find_targets(mesh, vertex, targets));
    TRY(go_to_target(mesh, vertex, targets, removed));
    if (!removed && !targets.empty()) {
        TRY(turn_sides_away(mesh, vertex));
        TRY(go_to_target(mesh, vertex, targets, removed));
    }
    mesh.removed_ghosts += removed;
    return status_ok;
}
