// Swaps sides in rounds. A round visits the elements that the one before changed, and those beside them as soon as they
// change, so that the later rounds cost what they gain.

#include "postprocess/edge_swap.h"
#include "postprocess/element_grid.h"
#include "postprocess/passes.h"

constexpr int most_rounds = 111;
constexpr double flat_cosine = 0.9;
constexpr double good_quality = 0.91;
constexpr double good_anisotropic_quality = 0.5;
constexpr double least_gain = 1.01; // of the quality, and of the squared distance to the surface

// Swaps the first side of an element that allows it; `neighbour` is the other triangle, 0 when none does.
static int swap_some_side(smesh &mesh, int element, const smesh_swap_options &options, int &neighbour)
{
    for (int side = 0; mesh.element(element).corner_count == 3 && side < 3; side++) {
        neighbour = smesh_element_neighbour(mesh, element, side);
        if (!neighbour || (mesh.element(element).pass_stamp == mesh.pass_stamp &&
                           mesh.element(neighbour).pass_stamp == mesh.pass_stamp))
            continue;
        bool swapped = false;
        TRY(smesh_swap_edge(mesh, element, side, neighbour, options, swapped));
        if (swapped)
            return status_ok;
    }
    neighbour = 0;
    return status_ok;
}

static int swap_round(smesh &mesh, const smesh_swap_options &options, buffer<int> &stack, int &swaps)
{
    const int last_stamp = mesh.pass_stamp++;
    for (int i = 1; i <= mesh.elements.count; i++)
        if (is_live(mesh.element(i)) && mesh.element(i).pass_stamp >= last_stamp)
            TRY(stack.append(i));
    swaps = 0;
    while (!stack.empty()) {
        const int element = stack.data[--stack.count];
        int neighbour = 0;
        TRY(swap_some_side(mesh, element, options, neighbour));
        if (!neighbour)
            continue;
        swaps++;
        TRY(stack.append(element));
        TRY(stack.append(neighbour));
    }
    return status_ok;
}

int mpp_swap_pass(smesh &mesh, bool across_faces)
{
    smesh_swap_options options;
    options.coplanar_cos = flat_cosine;
    options.good_quality = mesh.option_flags & smesh_option_anisotropic ? good_anisotropic_quality : good_quality;
    options.quality_factor = options.deviation_factor = least_gain;
    options.cross_face = options.check_intersections = across_faces;
    if (across_faces)
        TRY(smesh_make_grid_when_wanted(mesh));
    buffer<int> stack;
    for (int round = 1, swaps = 1; swaps > 0 && round <= most_rounds; round++) {
        TRY(swap_round(mesh, options, stack, swaps));
        if (mesh.state_flags & smesh_state_debug)
            (void)print_text(stdout, "ns(%ld) : %ld \n", round, swaps);
    }
    return status_ok;
}
