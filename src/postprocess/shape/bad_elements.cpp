// Collapses the shortest side of every badly shaped element, and of passable ones beside curves that the CAD lets
// disappear: there the vertices stand closer than any size asked for. Where small sizes meet large ones needles are the
// shape asked for, and stay.

#include "postprocess/element_grid.h"
#include "postprocess/operators/edge_collapse.h"
#include "postprocess/passes.h"
#include "postprocess/shape/quad_strips.h"
#include "run/smesh_shape.h"
#include "sizing/cad_properties.h"

constexpr double bad_quality = 0.3;
constexpr double least_bad_quality = 1e-6; // in anisotropic meshes
constexpr double needle = 2;               // times its shortest side: the least length of the other two
constexpr double least_gain = 1.01;
constexpr double least_gain_near_free_curve = 0.7;

static bool may_be_tried(const smesh &mesh, const smesh_element &element)
{
    return is_live(element) && kind(element) != smesh_kind_boundary_layer && face_of(mesh, element);
}

// Whether a corner lies on a curve that may disappear.
static int is_near_free_curve(const smesh &mesh, const smesh_element &element, bool &found)
{
    int32_t is_free = 0;
    for (int c = 0; c < element.corner_count && !is_free; c++) {
        const smesh_vertex &vertex = mesh.vertex(element.corners[c]);
        for (int k = 0; k < vertex.supports.count && !is_free; k++)
            if (mesh.support(vertex, k).kind == smesh_support_edge)
                TRY(orvel_cad_edge_query_property(mesh.support(vertex, k).edge(), cad_edge_free, &is_free));
    }
    found = is_free != 0;
    return status_ok;
}

// Whether a side is as long as the sizes wanted at its ends allow.
static bool is_long_enough(const smesh &mesh, const smesh_element &element, int side)
{
    const double size = std::min(mesh.sizes[element.corners[side] - 1].size(),
                                 mesh.sizes[element.corners[element.next(side)] - 1].size());
    return 2 * std::sqrt(smesh_side_length2(mesh, element, side)) >= size;
}

static bool is_needle(const smesh &mesh, const smesh_element &element, int side)
{
    const double least2 = needle * needle * smesh_side_length2(mesh, element, side);
    for (int k = 0; k < element.corner_count; k++)
        if (k != side && smesh_side_length2(mesh, element, k) < least2)
            return false;
    return element.corner_count == 3;
}

static int collapse_element(smesh &mesh, int i, double least_quality, bool across_faces, bool &tried, bool &collapsed)
{
    const smesh_element &element = mesh.element(i);
    tried = collapsed = false;
    if (!may_be_tried(mesh, element) || element.quality >= 2 * least_quality)
        return status_ok;
    bool near_free_curve = false;
    TRY(is_near_free_curve(mesh, element, near_free_curve));
    const int side = smesh_shortest_side(mesh, element);
    const bool long_enough = !mesh.has_option(smesh_option_anisotropic) && is_long_enough(mesh, element, side);
    const bool stays = element.quality < least_quality ? long_enough && is_needle(mesh, element, side)
                                                       : long_enough || !near_free_curve;
    const int a = element.corners[side], b = element.corners[element.next(side)];
    if (stays || mpp_is_held_by_quadrangle(mesh, a, b))
        return status_ok;
    smesh_collapse_options options;
    options.either_end = options.constrained = options.keeps_sizes = true;
    options.quality_factor = near_free_curve ? least_gain_near_free_curve : least_gain;
    options.allow_special_ends = options.check_intersections = across_faces;
    tried = true;
    if (across_faces && !mesh.element_grid && !mesh.vertex(a).periodic_id) { // most are refused without a grid
        bool possible = false;
        TRY(smesh_collapse_edge(mesh, a, b, smesh_collapse_mode::test, options, possible));
        if (!possible)
            return status_ok;
    }
    if (across_faces)
        TRY(smesh_make_grid_when_wanted(mesh));
    return smesh_collapse_edge_periodic(mesh, a, b, options, collapsed);
}

int mpp_collapse_bad_elements(smesh &mesh, bool across_faces)
{
    if (mesh.has_option(smesh_option_full_quadrangles))
        return status_ok;
    const double least_quality = mesh.has_option(smesh_option_anisotropic)
                                     ? std::max(least_bad_quality, bad_quality * mesh.inverse_anisotropic_ratio)
                                     : bad_quality;
    for (int collapses = 1; collapses > 0;) {
        int refusals = 0;
        collapses = 0;
        for (int i = 1; i <= mesh.elements.count; i++) {
            bool tried = false, collapsed = false;
            TRY(collapse_element(mesh, i, least_quality, across_faces, tried, collapsed));
            collapses += collapsed;
            refusals += tried && !collapsed;
        }
        if (mesh.state_flags & smesh_state_debug)
            (void)print_text(stdout, "!!!ncsopt : %ld | %ld / %ld   \n ", 0, collapses, refusals);
    }
    return status_ok;
}
