// The mesh files that a run writes in debug mode.

#include "run/run.h"

#include "support/mesh_check.h"
#include "support/model_run.h"
#include "support/smesh_model.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace
{

// Lets the code under test write its debug meshes and reads the files back to compare them with
// the model in memory. The fixture gives a test its own context and a directory named after the
// process, which the run gets as its debug_directory; read() then loads a file by name into a mesh
// that the caller has to delete. One test goes through a whole pass loop, the other calls the
// hyperpatch writer on a grid with damaged elements.
struct dumps : testing::Test {
    orvel_context *context = orvel_context_new();
    std::filesystem::path directory = std::filesystem::temp_directory_path() / ("dumps." + std::to_string(getpid()));

    dumps() { std::filesystem::create_directory(directory); }
    ~dumps() override
    {
        std::filesystem::remove_all(directory);
        orvel_context_delete(context);
    }

    orvel_mesh *read(const std::string &name) const
    {
        orvel_mesh *mesh = orvel_mesh_new_in_memory(context);
        EXPECT_EQ(orvel_mesh_read_mesh(mesh, (directory / name).c_str()), 0) << name;
        return mesh;
    }
};

} // namespace

TEST_F(dumps, every_face_is_written_before_and_after_its_mesh)
{
    const cad_model_ptr cad = model_square(context);
    model_run at(context, *cad, {.size = 0.1});
    at.run.debug = 1;
    ASSERT_EQ(at.run.debug_directory.assign(directory.c_str()), 0);
    ASSERT_EQ(at.set_up(), 0);
    ASSERT_EQ(pass_loop_run(at.run), 0);
    orvel_mesh *boundary = read("bdr.1.uv.00001.mesh");
    int32_t vertices = 0, edges = 0;
    EXPECT_EQ(orvel_mesh_get_vertex_count(boundary, &vertices), 0);
    EXPECT_EQ(orvel_mesh_get_edge_count(boundary, &edges), 0);
    EXPECT_EQ(vertices, at.run.model->faces[0].mesh->boundary_point_count);
    // The boundary of the square is one closed loop, so it has as many edges as vertices.
    EXPECT_EQ(edges, vertices);
    orvel_mesh_delete(boundary);
    for (const char *name : {"fmsh.1.uv.00001.mesh", "fmsh.1.xyz.00001.mesh"}) {
        orvel_mesh *mesh = read(name);
        std::string faults;
        EXPECT_NEAR(measure_mesh(mesh, nullptr, faults).area, 100, 1e-9);
        orvel_mesh_delete(mesh);
    }
}

TEST_F(dumps, quadrangles_that_repeat_a_point_are_triangles_or_nothing)
{
    const cad_model_ptr cad = model_square(context);
    veldra_process run;
    run.context = context;
    ASSERT_EQ(run.debug_directory.assign(directory.c_str()), 0);
    dcm model;
    fill_grid_dcm(model, cad->cad, 2, true);
    model.run = &run;
    dcm_element *q = model.faces[0].mesh->elements.data; // 4 of them
    const auto repeat = [](dcm_element &e, int from, int to) { e.vertices[to] = e.vertices[from]; };
    // The first quadrangle becomes a, a, c, d and leaves the triangle a, c, d; the second becomes
    // a, b, a, d and leaves a, b, d. The third has three equal corners and leaves nothing, the
    // fourth stays whole.
    repeat(q[0], 0, 1);
    repeat(q[1], 0, 2);
    repeat(q[2], 0, 1), repeat(q[2], 0, 2);
    ASSERT_EQ(pass_write_hyperpatch_mesh(model, "hyperpatches"), 0);
    orvel_mesh *mesh = read("hyperpatches.mesh");
    int32_t triangles = 0, quadrangles = 0, corners[3];
    EXPECT_EQ(orvel_mesh_get_triangle_count(mesh, &triangles), 0);
    EXPECT_EQ(orvel_mesh_get_quadrangle_count(mesh, &quadrangles), 0);
    EXPECT_EQ(triangles, 2);
    EXPECT_EQ(quadrangles, 1);
    const int left_out[2] = {1, 2};
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(orvel_mesh_get_triangle_vertices(mesh, i + 1, corners), 0);
        for (int k = 0, n = 0; k < 4; k++) {
            if (k == left_out[i])
                continue;
            // Element vertices count from 1 within the face, model points from 0, and mesh
            // vertices from 1 again.
            EXPECT_EQ(corners[n++], model.faces[0].points[q[i].vertices[k] - 1] + 1);
        }
    }
    orvel_mesh_delete(mesh);
}
