#include "foundation/mesh_append.h"

#include "foundation/status.h"

int mesh_append(orvel_mesh *to, orvel_mesh *from, const int32_t *tag)
{
    int32_t vertices = 0, triangles = 0, more_vertices = 0, more_triangles = 0;
    TRY(orvel_mesh_get_vertex_count(to, &vertices));
    TRY(orvel_mesh_get_triangle_count(to, &triangles));
    TRY(orvel_mesh_get_vertex_count(from, &more_vertices));
    TRY(orvel_mesh_get_triangle_count(from, &more_triangles));
    TRY(orvel_mesh_set_vertex_count(to, vertices + more_vertices));
    TRY(orvel_mesh_set_triangle_count(to, triangles + more_triangles));
    for (int32_t i = 1; i <= more_vertices; i++) {
        double xyz[3];
        TRY(orvel_mesh_get_vertex_coordinates(from, i, xyz));
        TRY(orvel_mesh_set_vertex_coordinates(to, vertices + i, xyz));
    }
    for (int32_t i = 1; i <= more_triangles; i++) {
        int32_t corners[3], own_tag = 0;
        TRY(orvel_mesh_get_triangle_vertices(from, i, corners));
        for (int32_t &corner : corners) {
            if (corner < 1 || corner > more_vertices)
                return status_error;
            corner += vertices;
        }
        TRY(orvel_mesh_set_triangle_vertices(to, triangles + i, corners));
        TRY(orvel_mesh_get_triangle_tag(from, i, &own_tag));
        TRY(orvel_mesh_set_triangle_tag(to, triangles + i, tag ? *tag : own_tag));
    }
    return status_ok;
}
