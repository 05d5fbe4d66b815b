// The passes of post-processing, in the order in which postprocess.cpp runs them. Each answers 0 when it ran to its
// end, whether or not it changed the mesh.
#pragma once

#include "run/smesh.h"

// Split sides that too many elements share: all of them, or those that the CAD doesn't ask for.
[[nodiscard]] int mpp_correct_pinches(smesh &mesh);
[[nodiscard]] int mpp_correct_pinches_manifold(smesh &mesh);

// In a mesh with groups of faces sewn in: a side across one of these may run between the ends of a curve of others.
[[nodiscard]] int mpp_correct_pinched_curves(smesh &mesh);

// Unfolds and splits elements that are too coarse for the bends of their surface.
[[nodiscard]] int mpp_split_folded_triangles(smesh &mesh);

// Swap sides while that improves the mesh, beginning with the elements that have the current pass stamp.
[[nodiscard]] int mpp_swap_pass(smesh &mesh, bool across_faces);

// Collapses the shortest side of badly shaped elements.
[[nodiscard]] int mpp_collapse_bad_elements(smesh &mesh, bool across_faces);

// Splits where elements stray too far from the CAD, where sides are too long.
[[nodiscard]] int mpp_refine_chordal_error(smesh &mesh);
[[nodiscard]] int mpp_split_long_edges(smesh &mesh);

// Split what constraints hold on all sides.
[[nodiscard]] int mpp_split_overconstrained_edges(smesh &mesh);
[[nodiscard]] int mpp_split_overconstrained_elements(smesh &mesh);

// Splits elements with the same corners.
[[nodiscard]] int mpp_split_duplicate_elements(smesh &mesh);

// Repairs crossing elements. There must be an element grid.
[[nodiscard]] int mpp_correct_intersections(smesh &mesh);

// Removes a vertex that an imposed discretisation lacks.
[[nodiscard]] int mpp_remove_ghost_vertex(smesh &mesh, int vertex, bool &removed);

// Collapses tiny edges and flat elements; `left` counts the flat elements that stay.
[[nodiscard]] int mpp_remove_tiny_edges(smesh &mesh, bool first, int &left);

// Merges vertices around triangles that are folded over all the same, as long as that unfolds some.
[[nodiscard]] int mpp_coarsen_around_folds(smesh &mesh);

// Evens out the borders where hyperpatches were sewn together.
[[nodiscard]] int mpp_regularise_boundary_edges(smesh &mesh, double length_tolerance, double straightness);

// Moves vertices of groups of faces over the CAD, where that turns elements round that lie on their backs.
[[nodiscard]] int mpp_unfold_sewn_elements(smesh &mesh);

// Second-order nodes: on every side and in every quadrangle; periodic ids for them, and the places that these demand;
// the map from each node to its elements.
[[nodiscard]] int mpp_quadratic_create_nodes(smesh &mesh);
[[nodiscard]] int mpp_quadratic_number_periodic_nodes(smesh &mesh);
[[nodiscard]] int mpp_quadratic_place_periodic_nodes(smesh &mesh);
[[nodiscard]] int mpp_quadratic_build_node_map(smesh &mesh);

// Moves nodes of folded second-order elements along the CAD.
[[nodiscard]] int mpp_correct_folding(smesh &mesh);

// Two sides on one smooth curve leave a quadrangle no angle between them. Their nodes open it when they slide along the
// curve, a little away from the corner.
[[nodiscard]] int mpp_open_flat_corner(smesh &mesh, int quadrangle);

// Cuts a folded second-order quadrangle into two triangles when neither of them folds.
[[nodiscard]] int mpp_split_quadratic_quadrangle(smesh &mesh, int quadrangle);

// Moves nodes of folded second-order elements off the CAD, towards the middle of their sides. Sets
// smesh_state_rectified when it moved any.
[[nodiscard]] int mpp_rectify_jacobians(smesh &mesh);

// Lists and tells what crosses. There must be an element grid: the same one saves most of the search.
[[nodiscard]] int mpp_report_intersections(smesh &mesh);
