// A mesh that debug mode writes into a file, for a developer to look at.
#pragma once

#include "foundation/text.h"

struct mesh_dump {
    orvel_mesh *mesh = nullptr;

    mesh_dump() = default;
    mesh_dump(const mesh_dump &) = delete;
    mesh_dump &operator=(const mesh_dump &) = delete;
    ~mesh_dump() { orvel_mesh_delete(mesh); }

    // Makes the mesh with its counts, which come before the entities.
    [[nodiscard]] int begin(orvel_context *context, int vertices, int edges, int triangles, int quadrangles)
    {
        mesh = orvel_mesh_new_in_memory(context);
        if (!mesh)
            return status_no_memory;
        TRY(orvel_mesh_set_vertex_count(mesh, vertices));
        TRY(orvel_mesh_set_edge_count(mesh, edges));
        TRY(orvel_mesh_set_triangle_count(mesh, triangles));
        return orvel_mesh_set_quadrangle_count(mesh, quadrangles);
    }

    template <class... values> [[nodiscard]] int write(const char *name_format, const values &...v)
    {
        text_buffer name;
        TRY(name.append_format(name_format, v...));
        return orvel_mesh_write_mesh(mesh, name.c_str());
    }

    // The same for a run that goes on when the folder cannot be written to.
    template <class... values> [[nodiscard]] int try_write(const char *name_format, const values &...v)
    {
        return carry_on(write(name_format, v...));
    }
};
