/* A user's C program: builds the surface mesh of a box, reads it back, writes a mesh file and reads that again. */
#include "orvel_core.h"

#include <stdio.h>
#include <string.h>

/* Stores a box as eight vertices and six tagged quadrangles, compares what the mesh returns with
   the same constant tables, then does so again with a second mesh filled from the written file.
   Failed checks are counted here and do not stop the run; the count decides the exit status. */
static int failures = 0;

/* The do-while makes the macro one statement, so it can stand as the body of a loop without
   braces. */
#define CHECK(condition)                                            \
    do {                                                            \
        if (!(condition)) {                                         \
            fprintf(stderr, "line %d: %s\n", __LINE__, #condition); \
            failures++;                                             \
        }                                                           \
    } while (0)

static const double corner[8][3] = {{0, 0, 0},   {2, 0, 0},   {2, 1, 0},   {0, 1, 0},
                                    {0, 0, 0.1}, {2, 0, 0.1}, {2, 1, 0.1}, {0, 1, 0.1}};
/* Vertex numbers start at 1, so 1 means corner[0]. Each side is ordered so that its normal points
   out of the box. */
static const int32_t side[6][4] = {{1, 4, 3, 2}, {5, 6, 7, 8}, {1, 2, 6, 5}, {2, 3, 7, 6}, {3, 4, 8, 7}, {4, 1, 5, 8}};

static void build(orvel_mesh *mesh)
{
    CHECK(orvel_mesh_set_vertex_count(mesh, 8) == 0);
    for (int32_t i = 0; i < 8; i++)
        CHECK(orvel_mesh_set_vertex_coordinates(mesh, i + 1, corner[i]) == 0);
    CHECK(orvel_mesh_set_quadrangle_count(mesh, 6) == 0);
    for (int32_t i = 0; i < 6; i++) {
        CHECK(orvel_mesh_set_quadrangle_vertices(mesh, i + 1, side[i]) == 0);
        CHECK(orvel_mesh_set_quadrangle_tag(mesh, i + 1, 100 + i) == 0);
    }
}

static void compare(orvel_mesh *mesh)
{
    int32_t count = 0;
    CHECK(orvel_mesh_get_vertex_count(mesh, &count) == 0 && count == 8);
    for (int32_t i = 0; i < count; i++) {
        /* No corner has a -1, so a getter that writes nothing is noticed. */
        double xyz[3] = {-1, -1, -1};
        CHECK(orvel_mesh_get_vertex_coordinates(mesh, i + 1, xyz) == 0);
        /* The bytes must agree, also after the file: 0.1 has to be written with enough digits to
           read back as the same double. */
        CHECK(memcmp(xyz, corner[i], sizeof xyz) == 0);
    }
    CHECK(orvel_mesh_get_quadrangle_count(mesh, &count) == 0 && count == 6);
    for (int32_t i = 0; i < count; i++) {
        int32_t vertices[4] = {0, 0, 0, 0}, tag = 0;
        CHECK(orvel_mesh_get_quadrangle_vertices(mesh, i + 1, vertices) == 0);
        CHECK(memcmp(vertices, side[i], sizeof vertices) == 0);
        CHECK(orvel_mesh_get_quadrangle_tag(mesh, i + 1, &tag) == 0 && tag == 100 + i);
    }
    CHECK(orvel_mesh_get_triangle_count(mesh, &count) == 0 && count == 0);
}

int main(void)
{
    const char *file = "core_box_test.mesh";
    orvel_context *context = orvel_context_new();
    orvel_mesh *mesh = orvel_mesh_new_in_memory(context);
    orvel_mesh *read = orvel_mesh_new_in_memory(context);
    CHECK(strstr(orvel_core_get_version_string(), "orvel_core ") != NULL);
    build(mesh);
    compare(mesh);
    CHECK(orvel_mesh_write_mesh(mesh, file) == 0);
    CHECK(orvel_mesh_read_mesh(read, file) == 0);
    compare(read);
    remove(file);
    orvel_context_delete(context);
    /* The count itself could wrap to 0 in an eight-bit exit status. */
    return failures != 0;
}
