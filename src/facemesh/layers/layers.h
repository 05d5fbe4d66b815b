// Structured boundary layers: rows of thin elements grown from the boundary edges that have a specification.
#pragma once

#include "facemesh/triangles/delaunay.h"
#include "sizing/dcm.h" // mesh2d_layer_spec

// The whole operation; when no layers grow it leaves mesh.layers empty. structured is 1 for a kept structured grid,
// whose boundary is the mesh's own even with full quadrangles.
[[nodiscard]] int mesh2d_layers_build(mesh2d &mesh, int structured);

// Puts a point ahead of every free end of an edge with layers, in a face that has its boundary only: the rows there
// close with the nearest vertex ahead, which would be one on the far wall.
[[nodiscard]] int mesh2d_layers_add_points_ahead(mesh2d &mesh, mesh2d_insert_workspace &workspace);

// Lists the rows at the vertices of the given edges, without points yet. Entry 0 is unused.
[[nodiscard]] int mesh2d_layers_build_rows(mesh2d &mesh, const mesh2d_boundary_edges &edges);

// Makes the layer points and elements of all rows, of no thickness yet.
[[nodiscard]] int mesh2d_layers_assemble(mesh2d &mesh, const mesh2d_boundary_edges &edges);

// A layer point of a row: 1 the innermost, layer_count the outermost.
inline int mesh2d_layers_row_point(const mesh2d_layer_rows &rows, const mesh2d_layer_row &row, int level)
{
    return rows.points[row.first_point + level - 1];
}
