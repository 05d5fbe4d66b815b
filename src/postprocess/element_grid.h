// Finds the triangles and wire edges of a result mesh near a box.
//
// The grid in space exists while some pass needs it. An operator calls smesh_grid_update_element for every element that
// it changed, grid or not, and smesh_grid_update_edge for every wire edge: normals and grids are then always up to
// date.
#pragma once

#include "run/smesh.h"

// ---- In space ----

// Makes the element grid with everything in it, and all triangle normals; does nothing when there is one.
[[nodiscard]] int smesh_make_element_grid(smesh &mesh);

// Fills the grid anew when it has gathered as many old registrations as it has valid ones. Not during a walk.
[[nodiscard]] int smesh_refill_element_grid(smesh &mesh);

// The same for passes whose options ask for it: meshes without quadrangles that shall not intersect themselves.
[[nodiscard]] int smesh_make_grid_when_wanted(smesh &mesh);

// Registers all live elements and wire edges in an empty grid, and finds the normals that triangles lack.
[[nodiscard]] int smesh_grid_insert_triangles(smesh &mesh);

// A walk over the live elements and wire edges whose boxes touch a box, each once: an element whose own box is asked
// for comes too. Use it as
//     smesh_grid_walk walk(mesh, min, max);
//     while (walk.next()) ... walk.item ...
// Mesh and grid may change on the way; then an item that moved may come again or not at all.
struct smesh_grid_walk {
    int item = 0; // number of an element, or minus that of a wire edge

    // Passes over elements with a number up to `after`.
    smesh_grid_walk(const smesh &mesh, const vec3 &min, const vec3 &max, int after = 0);
    bool next();

  private:
    bool next_cell();
    bool is_here(const smesh_grid_box &box) const;

    const smesh &mesh_;
    smesh_grid_box box_;
    int first_[3], last_[3], cell_[3]; // indices of cells
    int entry_;                        // the next one of the current cell
    int after_;
};

// A walk over the pairs of live items that meet in a cell: two triangles, or a triangle and a wire edge, whose boxes
// touch in that cell and in none before it. Use it as
//     smesh_cell_pairs pairs(mesh);
//     pairs.enter(cell);
//     while (pairs.next()) ... pairs.triangle ... pairs.other ...
struct smesh_cell_pairs {
    int triangle = 0; // the lower number of two
    int other = 0;    // another triangle, or minus the number of a wire edge

    explicit smesh_cell_pairs(const smesh &mesh) : mesh_(mesh) {}
    void enter(int cell);
    bool next();

  private:
    bool meet(const smesh_grid_box &a, const smesh_grid_box &b) const;

    const smesh &mesh_;
    smesh_grid_box cell_{};  // which at the border of the grid has all beyond it
    int at_ = 0, other_ = 0; // entries
};

// Whether an element may cross something since the last look at all that does; there must have been one.
bool smesh_grid_is_suspect_near(const smesh &mesh, int element);

void smesh_element_bbox(const smesh &mesh, const smesh_element &element, vec3 &min, vec3 &max);
void smesh_edge_bbox(const smesh &mesh, const smesh_edge &edge, vec3 &min, vec3 &max);

// ---- Upkeep ----

// After an element changed: its normal and its place in the grids that exist, in space and of its face.
[[nodiscard]] int smesh_grid_update_element(smesh &mesh, int element);

// After a wire edge changed: its place in the grid, when there is one. Other edges have none.
[[nodiscard]] int smesh_grid_update_edge(smesh &mesh, int edge);

// After a vertex moved: the elements and wire edges around it. `mark` sets smesh_element_was_fold.
[[nodiscard]] int smesh_grid_update_vertex(smesh &mesh, int vertex, bool mark);

// The smallest quality of the live elements around a vertex, 1 when there is none.
double smesh_vertex_ball_min_quality(const smesh &mesh, int vertex);

// Squared distance from the middle of two vertices to the face at the middle of their uv.
[[nodiscard]] int smesh_edge_midpoint_deviation(const smesh &mesh, const smesh_vertex_support &a,
                                                const smesh_vertex_support &b, double &distance2);
