// The preprocessing from end to end, on loose faces: what it leaves behind in its model and in its options.
#include "kordo/core/driver.h"
#include "sizing/cad_properties.h"
#include "support/allocation.h"
#include "support/kordo_models.h"

#include <array>

namespace
{

struct loose_faces : testing::Test {
    kordo_fixture f;

    void add(const vec3 &o, const vec3 &u, const vec3 &v, const vec2 &size)
    {
        add_kordo_face(f, {.o = o, .x = u, .y = v, .z = cross(u, v)}, kordo_rectangle({0, 0}, size));
    }
    // The unit cube, with a strip of its top as a face of its own.
    void add_cube(double strip)
    {
        const vec3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
        add({}, y, x, {1, 1});
        add({}, z, y, {1, 1});
        add({}, x, z, {1, 1});
        add(x, y, z, {1, 1});
        add(y, z, x, {1, 1});
        add(z, x, y, {1, 1 - strip});
        if (strip > 0)
            add({0, 1 - strip, 1}, x, y, {1, strip});
    }
    // Gives all edges between the same two places one id, as a complete CAD has them.
    void connect()
    {
        std::vector<std::array<vec3, 2>> known;
        const auto same = [](const vec3 &a, const vec3 &b) { return length(a - b) < 1e-12; };
        for (const kordo_face *face : f.model.faces) {
            orvel_cad_face *in_cad = nullptr;
            ASSERT_EQ(orvel_cad_get_face(f.cad, face->face_id, &in_cad), 0);
            for (int i = 0; i < face->curves.count(); i++) {
                const vec3 a = kordo_curve_end(*face->curves[i], 0).xyz, b = kordo_curve_end(*face->curves[i], 1).xyz;
                const auto at = std::find_if(known.begin(), known.end(), [&](const auto &k) {
                    return (same(a, k[0]) && same(b, k[1])) || (same(a, k[1]) && same(b, k[0]));
                });
                const int id = static_cast<int>(at - known.begin()) + 1;
                if (at == known.end())
                    known.push_back({a, b});
                orvel_cad_edge *edge = nullptr;
                ASSERT_EQ(orvel_cad_face_get_edge(in_cad, i + 1, &edge), 0);
                ASSERT_EQ(orvel_cad_edge_set_id(edge, id), 0);
            }
        }
    }
    int run()
    {
        f.process->cad = f.cad;
        return kordo_process_cad(*f.process);
    }
    void set(const char *option, const char *value) { ASSERT_EQ(kordo_set_param(f.process, option, value), 0); }
    int count_faces() const
    {
        int faces = 0;
        for (const kordo_face *face : f.process->model->faces)
            faces += kordo_face_is_present(face);
        return faces;
    }
    int count_free_curves() const
    {
        int free = 0;
        for (const kordo_face *face : f.process->model->faces)
            for (const kordo_curve *curve : face->curves)
                free += kordo_curve_has_length(curve) && kordo_curve_xyz_edge(*curve).use_count != 2;
        return free;
    }
};

} // namespace

TEST_F(loose_faces, become_a_closed_body)
{
    add_cube(0);
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(count_free_curves(), 24); // nobody said that they meet
    set("process_3d_topology", "yes");
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(count_faces(), 6);
    EXPECT_EQ(count_free_curves(), 0);
    EXPECT_EQ(check_kordo_model(*f.process->model), "");
}

TEST_F(loose_faces, lose_a_sliver_and_stay_closed)
{
    add_cube(1e-4);
    set("process_3d_topology", "yes");
    set("process_sliver_patches_recognition", "yes");
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(count_faces(), 6);
    EXPECT_EQ(count_free_curves(), 0);
    EXPECT_EQ(check_kordo_model(*f.process->model), "");
}

// A complete CAD, in which two sides of the body end with the sliver's short sides.
TEST_F(loose_faces, lose_a_declared_sliver_without_sewing)
{
    constexpr double strip = 1e-4;
    const vec3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
    std::vector<kordo_polyline> cut = kordo_rectangle({0, 0}, {1, 1}); // u is y, v is z
    cut[2] = kordo_segment({1, 1}, {1 - strip, 1});
    cut.push_back(kordo_segment({1 - strip, 1}, {0, 1}));
    add_kordo_face(f, {.o = {}, .x = y, .y = z, .z = x}, cut);
    add_kordo_face(f, {.o = x, .x = y, .y = z, .z = x}, cut);
    add({}, y, x, {1, 1});
    add({}, x, z, {1, 1});
    add(y, z, x, {1, 1});
    add(z, x, y, {1, 1 - strip});
    add({0, 1 - strip, 1}, x, y, {1, strip});
    connect();
    orvel_cad_face *sliver = nullptr;
    ASSERT_EQ(orvel_cad_get_face(f.cad, 7, &sliver), 0);
    ASSERT_EQ(orvel_cad_face_set_property(sliver, cad_face_sliver), 0);
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(count_faces(), 6);
    EXPECT_EQ(count_free_curves(), 0);
    EXPECT_EQ(check_kordo_model(*f.process->model), "");
}

// A boundary that lacks a side bounds nothing: the face is told, and the others go on.
TEST(open_face, is_lost_with_a_warning)
{
    for (const int missing : {1, 2}) { // a short side, a long one
        SCOPED_TRACE(missing);
        kordo_fixture fresh;
        fresh.process->cad = fresh.cad;
        std::vector<kordo_polyline> open = kordo_rectangle({0, 0}, {2, 1});
        open.erase(open.begin() + missing);
        add_kordo_face(fresh, {}, open);
        add_kordo_face(fresh, {.o = {5, 0, 0}}, kordo_rectangle({0, 0}, {1, 1}));
        EXPECT_EQ(kordo_process_cad(*fresh.process), status_warning);
        const kordo_model &model = *fresh.process->model;
        EXPECT_FALSE(kordo_face_is_present(model.faces[0]));
        EXPECT_TRUE(kordo_face_is_present(model.faces[1]));
        EXPECT_EQ(std::count(fresh.texts.begin(), fresh.texts.end(),
                             "The CAD face with id 1 was discarded because of its unrecoverable definition\n"),
                  1);
    }
}

// Fillets along a chain of edges meet in a side that the CAD calls a point. Where two faces share it, it is a side;
// what one face has for itself is left to the caller.
TEST(degenerated_side, has_two_ends_between_two_faces)
{
    for (const bool shared : {true, false}) {
        SCOPED_TRACE(shared);
        kordo_fixture f;
        f.process->cad = f.cad;
        add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 0.1}));
        add_kordo_face(f, {.o = {1, 0, 0}}, kordo_rectangle({0, 0}, {1, 0.1}));
        constexpr int points[2][4] = {{1, 2, 2, 3}, {2, 4, 5, 2}}; // at the corners; 2 stands for two places
        for (const int face : {0, 1})
            for (int side = 0; side < 4; side++) {
                orvel_cad_face *in_cad = nullptr;
                orvel_cad_edge *edge = nullptr;
                ASSERT_EQ(orvel_cad_get_face(f.cad, face + 1, &in_cad), 0);
                ASSERT_EQ(orvel_cad_face_get_edge(in_cad, side + 1, &edge), 0);
                orvel_cad_edge_set_extremities(edge, points[face][side], points[face][(side + 1) % 4]);
                if (side == (face == 0 ? 1 : 3)) {
                    orvel_cad_edge_set_id(edge, shared ? 50 : 50 + face);
                    orvel_cad_edge_set_degenerated(edge, 1);
                }
            }
        ASSERT_EQ(kordo_process_cad(*f.process), 0);
        const kordo_curve &common = *f.process->model->faces[0]->curves[1];
        EXPECT_EQ(kordo_curve_has_length(&common), shared);
        EXPECT_EQ(kordo_curve_xyz_edge(common).use_count, shared ? 2 : 1);
        EXPECT_EQ(kordo_curve_vertex(common, 0).id != kordo_curve_vertex(common, 1).id, shared);
        EXPECT_EQ(check_kordo_model(*f.process->model), "");
    }
}

// Whatever the passes do to the tolerances, and wherever a run ends, the next one starts with the same.
TEST_F(loose_faces, leave_the_tolerances_as_they_were)
{
    add_cube(1e-4);
    for (const char *option :
         {"process_3d_topology", "process_sliver_patches_recognition", "manifold_geometry", "closed_geometry"})
        set(option, "yes");
    kordo_options &o = f.process->options;
    o.sewing_tolerance.absolute = o.sliver_patches_tolerance.absolute = o.sewing_tolerance_discrete.absolute = 0;
    ASSERT_EQ(run(), 0);
    const double sewing = o.sewing_tolerance.absolute, slivers = o.sliver_patches_tolerance.absolute;
    EXPECT_NEAR(sewing, 5e-4 * std::sqrt(3), 1e-12);
    every_allocation_fails_in_turn([&] {
        const int status = run();
        EXPECT_EQ(o.sewing_tolerance.absolute, sewing);
        EXPECT_EQ(o.sliver_patches_tolerance.absolute, slivers);
        EXPECT_EQ(f.process->working_mode, kordo_mode_normal);
        EXPECT_EQ(f.process->status, status == 0 ? 0 : -1);
        return status;
    });
}
