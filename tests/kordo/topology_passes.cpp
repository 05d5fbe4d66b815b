// Faces that no body needs: without a surface, mere slivers, or hanging on an edge of others.
#include "kordo/xyztopo/topology_passes.h"
#include "kordo/xyztopo/sewing.h"
#include "sizing/cad_properties.h"
#include "support/kordo_output.h"

#include <numbers>

namespace
{

// The unit cube, its edges shared.
void add_cube(kordo_fixture &f)
{
    const vec3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
    const struct {
        vec3 o, u, v;
    } frames[] = {{{}, x, y}, {{}, y, z}, {{}, z, x}, {z, x, y}, {x, y, z}, {y, z, x}};
    for (const auto &[o, u, v] : frames)
        add_kordo_face(f, {.o = o, .x = u, .y = v, .z = cross(u, v)}, kordo_rectangle({0, 0}, {1, 1}));
}

} // namespace

TEST(topology_passes, removes_faces_without_a_surface)
{
    const std::vector<kordo_polyline> strip = {kordo_segment({0, 0}, {1, 0}), kordo_segment({1, 0}, {0, 0})};
    const struct {
        const char *name;
        std::vector<kordo_polyline> sides;
        bool one_edge, goes;
        int counted;
    } cases[] = {
        {"nothing", {}, false, true, 1},
        {"a line", {kordo_segment({0, 0}, {1, 0})}, false, true, 0},
        {"a loop", {{{0, 0}, {1, 0}, {1, 1}, {0, 0}}}, false, false, 0},
        {"there and back", strip, true, true, 1},
        {"two sides", strip, false, false, 0},
        {"a square", kordo_rectangle({0, 0}, {1, 1}), false, false, 0},
    };
    for (const auto &c : cases) {
        kordo_fixture f;
        kordo_face *face = add_kordo_face(f, {}, c.sides);
        number_kordo_model(f);
        if (c.one_edge)
            kordo_model_merge_xyz_edges(f.model, face->curves[0]->xyz_edge_id, face->curves[1]->xyz_edge_id);
        ASSERT_EQ(kordo_remove_null_faces(f.model), 0);
        EXPECT_EQ(kordo_face_is_present(face), !c.goes) << c.name;
        EXPECT_EQ(f.model.removed_face_collapsed_count, c.counted) << c.name;
        EXPECT_EQ(check_kordo_model(f.model), "") << c.name;
    }
}

// 4 pi A / P^2 of a strip is about pi times its width over its length.
TEST(topology_passes, tells_slivers_by_their_shape)
{
    const struct {
        double width;
        int declared, recognition, found;
    } cases[] = {{1e-4, 0, 1, 1}, {1e-3, 0, 1, 0}, {1e-4, 0, 0, 0}, {1, 1, 0, 1}, {1, 0, 1, 0}};
    for (const auto &c : cases) {
        kordo_fixture f;
        kordo_face *face = add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, c.width}));
        if (c.declared)
            orvel_cad_face_set_property(face->cad_face, cad_face_sliver);
        number_kordo_model(f);
        sew_kordo_model(f.model);
        f.process->options.process_sliver_patches_recognition = c.recognition;
        int found = -1;
        ASSERT_EQ(kordo_recognise_sliver_patches(f.model, found), 0);
        EXPECT_EQ(found, c.found) << c.width;
        EXPECT_EQ((face->flags & kordo_face_sliver) != 0, c.found == 1) << c.width;
        EXPECT_FALSE(face->surface_analysis.triangulation); // it was made for the question
    }
}

// A strip between two faces goes when they run on from it, or turn away; not when they would lie on each other.
TEST(topology_passes, keeps_the_narrow_sides_of_thin_walls)
{
    constexpr double width = 1e-4;
    const vec3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
    const struct {
        const char *name;
        vec3 second, second_way; // of the other face: its place and where it goes from the strip
        bool sliver;
    } cases[] = {{"a plane", {0, 0, -width}, -1.0 * z, true},
                 {"a step", {0, 0, -width}, -1.0 * y, true},
                 {"a wall", {0, 0, -width}, y, false},
                 {"a wedge", {0, 0, -width}, {0, 0.8, -0.6}, true}};
    for (const auto &c : cases) {
        kordo_fixture f;
        add_kordo_face(f, {.x = x, .y = y}, kordo_rectangle({0, 0}, {1, 1}));
        add_kordo_face(f, {.o = c.second, .x = x, .y = c.second_way}, kordo_rectangle({0, 0}, {1, 1}));
        kordo_face *strip = add_kordo_face(f, {.x = x, .y = -1.0 * z}, kordo_rectangle({0, 0}, {1, width}));
        number_kordo_model(f);
        sew_kordo_model(f.model);
        f.process->options.process_sliver_patches_recognition = 1;
        int found = -1;
        ASSERT_EQ(kordo_recognise_sliver_patches(f.model, found), 0);
        EXPECT_EQ((strip->flags & kordo_face_sliver) != 0, c.sliver) << c.name;
    }
}

// Also off one that is small beside the rest of its model, whose tolerances are larger.
TEST(topology_passes, takes_fins_off_a_body)
{
    const struct {
        bool manifold;
        double diagonal;
    } cases[] = {{false, 2}, {true, 2}, {true, 40}};
    for (const auto &[manifold, diagonal] : cases) {
        kordo_fixture f;
        f.process->options.sewing_tolerance.absolute = 0.0005 * diagonal;
        add_cube(f);
        kordo_face *fin = add_kordo_face(f, {}, kordo_rectangle({-1, 0}, {0, 1})); // beside the bottom
        number_kordo_model(f);
        sew_kordo_model(f.model);
        f.model.diagonal = diagonal;
        f.model.box.add({-1, 0, 0});
        f.model.box.add({1, 1, 1});
        const double tolerance = f.process->options.sewing_tolerance.absolute;
        ASSERT_EQ(kordo_process_topology(f.model, manifold, 0), 0);
        EXPECT_EQ(kordo_face_is_present(fin), !manifold);
        for (int i = 0; i < 6; i++)
            EXPECT_TRUE(kordo_face_is_present(f.model.faces[i])) << i;
        EXPECT_EQ(f.process->options.sewing_tolerance.absolute > tolerance, manifold);
        EXPECT_EQ(check_kordo_model(f.model), "");
    }
}

// Two copies of a pipe have an edge on each side of their seams; the one that stays closes its own.
TEST(topology_passes, closes_the_seam_of_a_face_that_was_there_twice)
{
    kordo_fixture f;
    f.process->options.process_3d_topology = 1;
    f.process->options.remove_duplicate_cad_faces = 1;
    for (int copy = 0; copy < 2; copy++)
        add_kordo_face(f, {.kind = model_surface::cylinder}, kordo_rectangle({0, 0}, {2 * std::numbers::pi, 1}, 32));
    number_kordo_model(f);
    for (kordo_face *face : f.model.faces)
        for (int i = 0; i < 4; i++) {
            const kordo_curve &a = *face->curves[i], &b = *face->curves[(i + 1) % 4];
            kordo_face_merge_uv_points(*face, a.uv_point_ids[1], b.uv_point_ids[0]);
            kordo_model_merge_xyz_vertices(f.model, a.xyz_vertex_ids[1], b.xyz_vertex_ids[0]);
        }
    ASSERT_EQ(kordo_sew_xyz_topology(f.model), 0);
    ASSERT_EQ(kordo_process_topology(f.model, 0, 0), 0);
    EXPECT_EQ(f.model.removed_duplicate_count, 1);
    for (const kordo_face *face : f.model.faces)
        for (int i = 0; kordo_face_is_present(face) && i < 4; i++)
            EXPECT_EQ(kordo_curve_xyz_edge(*face->curves[i]).use_count, i % 2 ? 2 : 1);
    EXPECT_EQ(check_kordo_model(f.model), "");
}
