/* One face from its boundary: a disc whose rim is meshed already, with 60 edges that the mesh keeps. */
#include "orvel_tiskel.h"

#include <math.h>
#include <stdio.h>

int main(void)
{
    const int count = 60;
    orvel_context *context = orvel_context_new();
    orvel_mesh *rim = orvel_mesh_new_in_memory(context), *mesh = NULL;
    orvel_mesh_set_vertex_count(rim, count);
    orvel_mesh_set_edge_count(rim, count);
    for (int i = 1; i <= count; i++) {
        const double angle = i * 2 * 3.141592653589793 / count, uv[3] = {cos(angle), sin(angle), 0};
        const int32_t ends[2] = {i, i % count + 1};
        orvel_mesh_set_vertex_coordinates(rim, i, uv);
        orvel_mesh_set_edge_vertices(rim, i, ends);
    }

    orvel_tiskel_session *session = orvel_tiskel_session_new(context);
    orvel_tiskel_set_boundary_mesh(session, rim);
    int32_t triangles = 0;
    if (orvel_tiskel_compute_mesh(session) >= 0 && orvel_tiskel_get_mesh(session, &mesh) == 0) {
        orvel_mesh_get_triangle_count(mesh, &triangles);
        orvel_mesh_write_mesh(mesh, "patch.mesh");
    }
    printf("%d triangles\n", triangles);
    orvel_context_delete(context); /* and with it the session and the meshes */
    return triangles > 0 ? 0 : 1;
}
