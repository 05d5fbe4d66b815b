// Elements around faces that close on themselves: no edge in space has more than two of them.
#include "patch_face.h"

// A tube with a seam of one edge and few edges around. The images of a seam vertex have one reference.
TEST(double_edges, no_edge_beside_the_seam_joins_its_ends)
{
    for (const char *elements : {"triangle", "quad_dominant", "full_quad"})
        for (const double height : {0.4, 1.2, 3.0})
            for (const int around : {3, 4}) {
                SCOPED_TRACE(std::string(elements) + ", " + std::to_string(height) + ", " + std::to_string(around));
                test_face tube = {revolved_surface<cylinder_profile>,
                                  [](const vec2 &) { return 6; },
                                  {},
                                  {rectangle({0, 0}, {2 * M_PI, height}, around, 1, around, 1)}};
                patch_run run;
                ASSERT_EQ(set_face(run.mesher, tube), 0);
                const int corners[4] = {1, around + 1, around + 2, 2 * around + 2};
                buffer<patch_mesher_vertex> &vertices = run.mesher->boundary->vertices;
                vertices[corners[1]].reference = vertices[corners[0]].reference;
                vertices[corners[3]].reference = vertices[corners[2]].reference;
                run.set("element_generation", elements);
                run.set("has_periodicity", "1");
                ASSERT_EQ(patch_mesher_compute(run.mesher), 0);

                const patch_mesher_result &result = *run.mesher->result;
                std::map<std::pair<int, int>, int> uses;
                const auto in_space = [&](int v) { // result vertices begin with the corners of the box
                    return v == corners[1] + 4 ? corners[0] + 4 : v == corners[3] + 4 ? corners[2] + 4 : v;
                };
                for (int i = 1; i <= result.element_count; i++) {
                    int count = 0, kind = 0, v[4] = {};
                    ASSERT_EQ(patch_mesher_get_element(run.mesher, i, count, v, kind), 0);
                    for (int k = 0; k < count && kind != static_cast<int>(patch_region_outside); k++)
                        uses[std::minmax(in_space(v[k]), in_space(v[(k + 1) % count]))]++;
                }
                for (const auto &[edge, count] : uses)
                    EXPECT_LE(count, 2) << edge.first << "-" << edge.second;
            }
}
