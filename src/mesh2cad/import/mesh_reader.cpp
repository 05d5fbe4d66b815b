/*
 * Fetches the element counts and then the corners and extra nodes of one element at a time; the
 * numbers stay unchecked until the caller asks is_sound, which must happen before they serve as
 * indices.
 */
#include "mesh2cad/import/mesh_reader.h"

#include "mesh2cad/element_types.h"

int mesh2cad_count(orvel_mesh *mesh, mesh2cad_counts &counts)
{
    TRY(orvel_mesh_get_vertex_count(mesh, &counts.vertices));
    TRY(orvel_mesh_get_triangle_count(mesh, &counts.triangles));
    TRY(orvel_mesh_get_quadrangle_count(mesh, &counts.quadrangles));
    return orvel_mesh_get_edge_count(mesh, &counts.edges);
}

bool mesh2cad_element_nodes::is_sound(int corner_count, int vertex_count) const
{
    const auto exists = [vertex_count](int v) { return v >= 1 && v <= vertex_count; };
    // Looks only at the entries in use: the rest stay 0, which is no vertex number and would fail
    // the test.
    return std::all_of(corners, corners + corner_count, exists) && std::all_of(nodes, nodes + node_count, exists);
}

int mesh2cad_read_nodes(orvel_mesh *mesh, int kind, int number, mesh2cad_element_nodes &out)
{
    int32_t type = 0;
    // Clears what an earlier element may have left in a reused record.
    out = {};
    if (kind == mesh2cad_edge) {
        TRY(orvel_mesh_get_edge_vertices(mesh, number, out.corners));
        TRY(orvel_mesh_get_edge_extra_vertices(mesh, number, &type, out.nodes));
        // Any other type counts as linear, and a count of 0 keeps is_sound away from the nodes.
        out.node_count = type == element_edge_quadratic ? 1 : 0;
    } else if (kind == mesh2cad_triangle) {
        TRY(orvel_mesh_get_triangle_vertices(mesh, number, out.corners));
        TRY(orvel_mesh_get_triangle_extra_vertices(mesh, number, &type, out.nodes));
        out.node_count = type == element_triangle_quadratic ? 3 : 0;
    } else {
        TRY(orvel_mesh_get_quadrangle_vertices(mesh, number, out.corners));
        TRY(orvel_mesh_get_quadrangle_extra_vertices(mesh, number, &type, out.nodes));
        out.node_count = type == element_quadrangle_quadratic ? 5 : 0;
    }
    return status_ok;
}
