// A ghost vertex lies on a curve whose imposed points lack it: it must go along the required edges, to one of their
// other ends. What stands in the way is collapsed first, with fewer scruples from stage to stage.

#include "postprocess/edge_collapse.h"
#include "postprocess/passes.h"
#include "run/smesh_setup.h"

constexpr double least_gain = 1.01;

static smesh_collapse_options along_curve(bool constrained)
{
    smesh_collapse_options options;
    options.constrained = constrained;
    options.allow_special_ends = true;
    return options;
}

// Merges a into b when both are still there.
static int collapse(smesh &mesh, int a, int b, const smesh_collapse_options &options, bool &collapsed)
{
    collapsed = false;
    return is_live(mesh.vertex(a)) && is_live(mesh.vertex(b))
               ? smesh_collapse_edge_periodic(mesh, a, b, options, collapsed)
               : status_ok;
}

// The other ends of the required edges at a vertex.
static int find_targets(const smesh &mesh, int vertex, buffer<int> &targets)
{
    for (const int e : multimap_items(mesh.vertex_edges, vertex)) {
        const smesh_edge &edge = mesh.edge(e);
        if (!is_live(edge) || kind(edge) != smesh_kind_required)
            continue;
        const int target = edge.vertices[edge.vertices[0] == vertex ? 1 : 0];
        if (std::find(targets.begin(), targets.end(), target) == targets.end())
            TRY(targets.append(target));
    }
    return status_ok;
}

// Collapses the shortest side of each element that is in the way.
static int collapse_blocking(smesh &mesh, const buffer<int> &blocking)
{
    smesh_collapse_options options = along_curve(true);
    options.either_end = true;
    options.quality_factor = least_gain;
    for (const int i : blocking) {
        const smesh_element &element = mesh.element(i);
        if (!is_live(element))
            continue;
        const int side = smesh_shortest_side(mesh, element);
        bool collapsed = false;
        TRY(collapse(mesh, element.corners[side], element.corners[element.next(side)], options, collapsed));
    }
    return status_ok;
}

// Merges what is in the way into the ghost, corner by corner, until that can go.
static int absorb_blocking(smesh &mesh, int vertex, int target, const buffer<int> &targets, const buffer<int> &blocking)
{
    buffer<int> corners;
    for (const int i : blocking) {
        const smesh_element &element = mesh.element(i);
        for (int k = 0; is_live(element) && k < element.corner_count; k++)
            if (element.corners[k] != vertex &&
                std::find(targets.begin(), targets.end(), element.corners[k]) == targets.end())
                TRY(corners.append(element.corners[k]));
    }
    for (const int corner : corners) {
        bool collapsed = false;
        TRY(collapse(mesh, corner, vertex, along_curve(false), collapsed));
        TRY(collapse(mesh, vertex, target, along_curve(false), collapsed));
        if (collapsed)
            break;
    }
    return status_ok;
}

// One attempt to merge a ghost into a target. The later stages clear the way.
static int try_target(smesh &mesh, int vertex, int target, const buffer<int> &targets, int stage)
{
    buffer<int> blocking;
    smesh_collapse_options options = along_curve(stage == 1);
    if (stage > 2)
        options.blocking = &blocking;
    bool collapsed = false;
    TRY(collapse(mesh, vertex, target, options, collapsed));
    if (collapsed || stage <= 2)
        return status_ok;
    if (stage == 4)
        return absorb_blocking(mesh, vertex, target, targets, blocking);
    TRY(collapse_blocking(mesh, blocking));
    return collapse(mesh, vertex, target, along_curve(false), collapsed);
}

int mpp_remove_ghost_vertex(smesh &mesh, int vertex, bool relaxed, bool &removed)
{
    buffer<int> targets;
    removed = false;
    TRY(find_targets(mesh, vertex, targets));
    for (int stage = 1; stage <= (relaxed ? 4 : 3) && !removed; stage++)
        for (int i = 0; i < targets.count && !removed; i++) {
            TRY(try_target(mesh, vertex, targets[i], targets, stage));
            removed = !is_live(mesh.vertex(vertex));
        }
    mesh.removed_ghosts += removed;
    return status_ok;
}
