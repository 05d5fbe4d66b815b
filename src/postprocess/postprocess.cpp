// The passes in their order: first what is wrong with the topology, then shape within the faces, what options demand of
// sizes, elements that cross each other, unwanted vertices, shape across the faces, and at last second-order nodes.

#include "postprocess/postprocess.h"

#include "postprocess/element_grid.h"
#include "postprocess/passes.h"
#include "postprocess/work_list.h"
#include "run/smesh_setup.h"
#include "run/smesh_shape.h"

constexpr int no_memory_message = 3000;
constexpr double border_length_tolerance = 0.05;
constexpr double border_straightness = 0.6;

// ---- Steps ----

static void reset_findings(smesh &mesh)
{
    mesh.intersecting_elements.clear();
    mesh.intersecting_edges.clear();
    smesh_reset_stamps(mesh);
}

static int optimise(smesh &mesh, bool across_faces)
{
    if (mesh.has_option(smesh_option_anisotropic) || mesh.optimisation_level < 1)
        return status_ok;
    const int changes = mesh.changes;
    TRY(mpp_swap_pass(mesh, across_faces));
    TRY(mpp_collapse_bad_elements(mesh, across_faces));
    if (mesh.changes == changes && !(mesh.state_flags & smesh_state_debug)) // which tells of every round
        return status_ok;
    return mpp_swap_pass(mesh, across_faces);
}

// Within the faces nothing can cross that did not before: no element grid is needed yet.
static int optimise_faces(smesh &mesh)
{
    const unsigned correct_intersections = mesh.option_flags & smesh_option_correct_intersections;
    mesh.option_flags &= ~smesh_option_correct_intersections;
    const int status = optimise(mesh, false);
    mesh.option_flags |= correct_intersections;
    return status;
}

// Repairs or reports crossing elements. A mesh without that is better than none.
static int treat_intersections(smesh &mesh, bool &out_of_memory, int (*treat)(smesh &))
{
    if (!mesh.has_option(smesh_option_correct_intersections) || mesh.elements.empty() || out_of_memory)
        return status_ok;
    TRY(smesh_make_element_grid(mesh));
    const int status = treat(mesh);
    out_of_memory = status == status_no_memory;
    if (!out_of_memory)
        return status;
    smesh_message(mesh, no_memory_message, {},
                  "Not enough memory for intersection prevention algorithm. Abort the process.\n");
    return status_ok;
}

static int prevent_intersections(smesh &mesh, bool &out_of_memory)
{
    if (mesh.state_flags & smesh_state_quadrangles)
        return status_ok;
    TRY(treat_intersections(mesh, out_of_memory, mpp_correct_intersections));
    mesh.state_flags |= smesh_state_intersections_done;
    return status_ok;
}

static int refine(smesh &mesh)
{
    if (mesh.forced_chordal_error != 0)
        TRY(mpp_refine_chordal_error(mesh));
    if (mesh.forced_max_size != 0)
        TRY(mpp_split_long_edges(mesh));
    if (mesh.has_option(smesh_option_split_overconstrained_edges))
        TRY(mpp_split_overconstrained_edges(mesh));
    return mesh.has_option(smesh_option_split_overconstrained_elements) ? mpp_split_overconstrained_elements(mesh)
                                                                        : status_ok;
}

// Calls a repair of second-order quadrangles for each.
static int repair_quadrangles(smesh &mesh, int (*repair)(smesh &, int))
{
    for (int i = 1; i <= mesh.elements.count; i++)
        if (is_live(mesh.element(i)) && mesh.element(i).corner_count == 4)
            TRY(repair(mesh, i));
    return status_ok;
}

static int create_nodes(smesh &mesh)
{
    if (mesh.element_order != 2)
        return status_ok;
    TRY(mpp_quadratic_create_nodes(mesh));
    if (mesh.vertex_images.keys.count() > 0) {
        TRY(mpp_quadratic_number_periodic_nodes(mesh));
        TRY(mpp_quadratic_place_periodic_nodes(mesh));
    }
    if (!mesh.has_option(smesh_option_rectify_jacobian))
        return status_ok;
    TRY(repair_quadrangles(mesh, mpp_open_flat_corner));
    TRY(mpp_correct_folding(mesh));
    if (mesh.has_option(smesh_option_rectify_split_quadrangle))
        TRY(repair_quadrangles(mesh, mpp_split_quadratic_quadrangle));
    return mesh.has_option(smesh_option_rectify_respect_geometry) ? status_ok : mpp_rectify_jacobians(mesh);
}

// Where one has gone, another may follow.
static int remove_ghosts(smesh &mesh)
{
    for (bool any = true; any;) {
        any = false;
        for (int v = 1; v <= mesh.vertices.count; v++) {
            bool removed = false;
            if (is_live(mesh.vertex(v)) && mesh.vertex(v).flags & smesh_vertex_ghost)
                TRY(mpp_remove_ghost_vertex(mesh, v, removed));
            any |= removed;
        }
    }
    return status_ok;
}

// `left` counts the flat elements that stay.
static int remove_tiny_edges(smesh &mesh, int &left)
{
    TRY(mpp_remove_tiny_edges(mesh, true, left));
    return left > 0 ? mpp_remove_tiny_edges(mesh, false, left) : status_ok;
}

static bool has_tiny_side(const smesh &mesh, const smesh_element &element)
{
    const int side = smesh_shortest_side(mesh, element);
    const vec3 &a = mesh.vertex(element.corners[side]).xyz, &b = mesh.vertex(element.corners[element.next(side)]).xyz;
    return length2(b - a) < mesh.tiny_edge_length * mesh.tiny_edge_length;
}

// Some must stay: without them elements would come to lie on each other.
static void report_tiny_edges(const smesh &mesh)
{
    const int left =
        static_cast<int>(std::count_if(mesh.elements.begin(), mesh.elements.end(), [&](const smesh_element &element) {
            return is_live(element) && has_tiny_side(mesh, element);
        }));
    if (left > 0)
        smesh_message(mesh, 0, {&left, 1},
                      "%ld elements keep a side shorter than tiny_edge_length: it cannot be removed\n", left);
}

// What is left to patches that are glued later.
static int clean_up(smesh &mesh)
{
    const bool glued_later = mesh.has_option(smesh_option_patch_independent);
    int flat = 0, changes = 0;
    if (!glued_later) {
        TRY(remove_ghosts(mesh));
        changes = mesh.changes;
        TRY(remove_tiny_edges(mesh, flat));
    }
    TRY(smesh_stamp_elements_near_edges(mesh));
    if (glued_later)
        return status_ok;
    if (mesh.has_option(smesh_option_optimisation))
        TRY(optimise(mesh, true));
    if (mesh.changes != changes || mesh.state_flags & smesh_state_counters) // which tell of every look
        TRY(remove_tiny_edges(mesh, flat));
    if (mesh.has_option(smesh_option_remove_tiny_edges))
        report_tiny_edges(mesh);
    if (flat > 0 && mesh.has_option(smesh_option_remove_slivers))
        smesh_message(mesh, 0, {&flat, 1},
                      "%ld elements stay flatter than bad_surface_element_aspect_ratio: they cannot be removed\n",
                      flat);
    return status_ok;
}

static int finish_nodes(smesh &mesh)
{
    if (mesh.element_order != 2)
        return status_ok;
    mesh.invalid_jacobians.clear();
    TRY(mpp_collect_folded(mesh, mesh.invalid_jacobians));
    if (!mesh.invalid_jacobians.empty())
        mesh.state_flags |= smesh_state_invalid_jacobians;
    return mpp_quadratic_build_node_map(mesh);
}

// A quadrangle that loses a vertex becomes a triangle.
static int regularise_borders(smesh &mesh)
{
    if (!(mesh.state_flags & smesh_state_regularise_boundary) || mesh.state_flags & smesh_state_quadrangles)
        return status_ok;
    TRY(mpp_regularise_boundary_edges(mesh, border_length_tolerance, border_straightness));
    TRY(mpp_swap_pass(mesh, false));
    return mpp_unfold_sewn_elements(mesh);
}

// Patches that are glued later keep their borders.
static int coarsen_around_folds(smesh &mesh)
{
    return mesh.has_option(smesh_option_patch_independent) ? status_ok : mpp_coarsen_around_folds(mesh);
}

static void report_counters(const smesh &mesh)
{
    smesh_report_counter(mesh, "operation.edge_swaped.count", mesh.swapped_edges);
    smesh_report_counter(mesh, "operation.edge_collapsed.count", mesh.collapsed_edges);
    smesh_report_counter(mesh, "operation.ghost_removed.count", mesh.removed_ghosts);
    smesh_report_counter(mesh, "operation.vertices_inserted", mesh.inserted_vertices);
    smesh_report_counter(mesh, "corrections.folding.count", mesh.corrected_foldings);
    smesh_report_counter(mesh, "corrections.pinch.count", mesh.corrected_pinches);
    smesh_report_counter(mesh, "operation.quadratic.quadrangle.split.count", mesh.split_quadrangles);
}

// ---- The run ----

static int run(smesh &mesh, int (*pass)(smesh &))
{
    TRY(smesh_check_interrupt(mesh));
    return pass(mesh);
}

static int run_passes(smesh &mesh, bool &out_of_memory)
{
    TRY(run(mesh, smesh_prepare));
    if (mesh.pinched_edges > 0)
        TRY(mesh.state_flags & smesh_state_preserve_manifoldness ? mpp_correct_pinches_manifold(mesh)
                                                                 : mpp_correct_pinches(mesh));
    if (mesh.state_flags & smesh_state_regularise_boundary)
        TRY(mpp_correct_pinched_curves(mesh));
    reset_findings(mesh);
    TRY(mpp_split_folded_triangles(mesh));
    TRY(run(mesh, optimise_faces));
    const int changes = mesh.changes;
    TRY(run(mesh, refine));
    if (mesh.changes != changes)
        TRY(run(mesh, optimise_faces));
    TRY(run(mesh, mpp_split_duplicate_elements));
    TRY(prevent_intersections(mesh, out_of_memory));
    TRY(run(mesh, clean_up));
    TRY(run(mesh, coarsen_around_folds));
    TRY(run(mesh, regularise_borders));
    TRY(run(mesh, create_nodes)); // they would stay behind if sides moved on
    TRY(treat_intersections(mesh, out_of_memory, mpp_report_intersections));
    mesh.element_grid.reset();
    TRY(run(mesh, finish_nodes));
    report_counters(mesh);
    return status_ok;
}

int mpp_run(smesh &mesh)
{
    bool out_of_memory = false;
    const int status = run_passes(mesh, out_of_memory);
    mesh.element_grid.reset();
    mesh.held_sides = {};
    if (status != status_ok) // a caller's function may answer 1 for its failure, which is no warning of ours
        return status == status_warning ? status_error : status;
    return out_of_memory || mesh.state_flags & (smesh_state_invalid_jacobians | smesh_state_rectified) ? status_warning
                                                                                                       : status_ok;
}

// ---- Imposed discretisations ----

// The edge by whose ids the caller knows a location. In a mesh with groups of faces sewn in, the edge itself may be one
// of a group's own CAD, with numbers that say nothing to him.
static orvel_cad_edge *known_edge(const smesh &mesh, const smesh_edge_support &support)
{
    if (!(mesh.state_flags & smesh_state_regularise_boundary))
        return support.cad_edge();
    const int end = support.ends[0];
    return end == smesh_no_support ? nullptr : static_cast<orvel_cad_edge *>(mesh.vertex_supports[end].original);
}

static int collect_original_ids(const smesh &mesh, const smesh_edge &edge, buffer<int> &ids)
{
    for (int k = 0; k < edge.setup_support_count; k++) {
        const smesh_edge_support &support = mesh.support(edge, k);
        int32_t count = 0, id = 0;
        if (support.kind != smesh_edge_on_curve)
            continue;
        orvel_cad_edge *known = known_edge(mesh, support);
        (void)orvel_cad_edge_get_original_id_count(known, &count);
        for (int i = 1; i <= count; i++)
            if (orvel_cad_edge_get_original_id(known, i, &id) == status_ok && id != 0)
                TRY(ids.append(id));
    }
    return status_ok;
}

int mpp_collect_unrespected_required_edges(const smesh &mesh, buffer<int> &ids)
{
    for (int v = 1; v <= mesh.vertices.count; v++)
        if (is_live(mesh.vertex(v)) && mesh.vertex(v).flags & smesh_vertex_ghost)
            for (const int e : multimap_items(mesh.vertex_edges, v))
                if (is_live(mesh.edge(e)) && kind(mesh.edge(e)) == smesh_kind_required)
                    TRY(collect_original_ids(mesh, mesh.edge(e), ids));
    return status_ok;
}
