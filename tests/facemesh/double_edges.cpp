// Elements around faces that close on themselves: no edge in space has more than two of them.
#include "patch_face.h"

// Meshes a tube with so many edges around its lower and its upper end and along its seam, whose images have one
// reference. Expects no edge of three elements.
static void mesh_tube(orvel_cad_surface_fn surface, double size, double height, int lower, int upper, int along,
                      const char *elements)
{
    SCOPED_TRACE(std::string(elements) + ", " + std::to_string(height) + ", " + std::to_string(lower));
    test_face tube = {surface,
                      [&](const vec2 &) { return size; },
                      {},
                      {rectangle({0, 0}, {2 * M_PI, height}, lower, along, upper, along)}};
    patch_run run;
    ASSERT_EQ(set_face(run.mesher, tube), 0);
    buffer<patch_mesher_vertex> &vertices = run.mesher->boundary->vertices;
    std::map<int, int> in_space; // result vertices begin with the corners of the box
    for (int k = 0; k <= along; k++) {
        const int right = lower + 1 + k, left = k == 0 ? 1 : lower + upper + 2 * along + 1 - k;
        vertices[right].reference = vertices[left].reference;
        in_space[right + 4] = left + 4;
    }
    run.set("element_generation", elements);
    run.set("has_periodicity", "1");
    ASSERT_EQ(patch_mesher_compute(run.mesher), 0);

    std::map<std::pair<int, int>, int> uses;
    for (int i = 1; i <= run.mesher->result->element_count; i++) {
        int count = 0, kind = 0, v[4] = {};
        ASSERT_EQ(patch_mesher_get_element(run.mesher, i, count, v, kind), 0);
        for (int k = 0; k < count; k++)
            v[k] = in_space.count(v[k]) ? in_space[v[k]] : v[k];
        for (int k = 0; k < count && kind != static_cast<int>(patch_region_outside); k++)
            uses[std::minmax(v[k], v[(k + 1) % count])]++;
    }
    for (const auto &[edge, count] : uses)
        EXPECT_LE(count, 2) << edge.first << "-" << edge.second;
}

static test_profile cone_profile(double v)
{
    return {0.2 + 0.5 * v, v, 0.5, 1, 0, 0};
}

TEST(double_edges, no_edge_beside_the_seam_joins_its_ends)
{
    for (const char *elements : {"triangle", "quad_dominant", "full_quad"})
        for (const double height : {0.4, 1.2, 3.0})
            for (const int around : {3, 4})
                mesh_tube(revolved_surface<cylinder_profile>, 6, height, around, around, 1, elements);
    // Triangles that stand upright near the tip are swapped.
    mesh_tube(revolved_surface<cone_profile>, 1.5, 2, 3, 4, 2, "quad_dominant");
}
