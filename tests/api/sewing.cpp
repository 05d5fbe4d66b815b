// Faces that come apart, as files without topology give them, are meshed as the solid that they enclose.
#include "session_on_model.h"

#include <algorithm>

namespace
{

constexpr double gap = 1e-4;

// Six unit squares, each moved off a little, of which none names an edge or a corner of another one. A wire ends in the
// middle of an edge.
cad_model_ptr loose_cube(orvel_context *context, const model_options &)
{
    // The order of u and v in each frame makes their cross product point out of the cube. For the
    // first, y cross x is -z, which is outward for the bottom.
    auto model = std::make_unique<cad_model>();
    model->name = "loose cube";
    model->cad = orvel_cad_new(context);
    model->area = 6;
    model->euler = 2;
    model->closed = true;
    model->diagonal = std::sqrt(3);
    const vec3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
    const vec3 frames[6][3] = {{{0, 0, 0}, y, x}, {z, x, y},         {{0, 0, 0}, x, z},
                               {y, z, x},         {{0, 0, 0}, z, y}, {x, y, z}};
    int edges = 0;
    for (const auto &[o, u, v] : frames) {
        const int id = static_cast<int>(model->surfaces.size()) + 1;
        // Face `id` moves outward by gap / id, from 1e-4 for the first down to about 1.7e-5 for
        // the sixth, so no two gaps are alike.
        model->surfaces.push_back({.o = o + gap / id * cross(u, v), .x = u, .y = v});
        // The face gets the address of its surface, so the surfaces must stay where they are while
        // more are added.
        orvel_cad_face *face = orvel_cad_face_new(model->cad, id, evaluate_model_surface, &model->surfaces.back());
        orvel_cad_face_set_uid(face, id);
        const vec2 corners[5] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};
        for (int i = 0; i < 4; i++) {
            vec3 xyz[2];
            for (int k = 0; k < 2; k++)
                xyz[k] = model->surfaces.back().o + corners[i + k].x * u + corners[i + k].y * v;
            // The counter runs on over all faces, giving 24 edges with ids of their own although
            // the cube has 12. That they belong together can be told from their places alone.
            orvel_cad_edge_new_newton1(face, ++edges, 2, corners[i].data(), xyz[0].data());
        }
    }
    // The wire begins just outside the cube, about 1.4e-4 from the edge along x, and leads away
    // from it.
    const vec3 wire[2] = {{0.4, -gap, -gap}, {0.4, -1, -1}};
    orvel_cad_wire_new_newton1(model->cad, ++edges, 2, wire[0].data());
    return model;
}

// Two caps on one rim, each with a seam at the same meridian; 0.007 thick.
cad_model_ptr thin_lens(orvel_context *context, const model_options &)
{
    constexpr int steps = 128;
    auto model = std::make_unique<cad_model>();
    model->cad = orvel_cad_new(context);
    for (int id = 1; id <= 2; id++) {
        // The angle is chosen so that r * cos(rim) = 1, and the centre is lowered by r * sin(rim).
        // Both spheres, of radius 2.05 and 2.1, therefore pass through the unit circle at z = 0.
        // Their tops are at about 0.260 and 0.253, which gives the thickness.
        const double r = 2 + 0.05 * id, rim = std::acos(1 / r), turn = 2 * M_PI;
        model->surfaces.push_back({.kind = model_surface::sphere, .o = {0, 0, -r * std::sin(rim)}, .r = r});
        orvel_cad_face *face = orvel_cad_face_new(model->cad, id, evaluate_model_surface, &model->surfaces.back());
        // The first two are the seam seen from u = 0 and from a full turn, and the third is the
        // rim. The pole, where the seam ends, has no edge.
        const vec2 ends[3][2] = {{{0, rim}, {0, M_PI / 2}}, {{turn, rim}, {turn, M_PI / 2}}, {{0, rim}, {turn, rim}}};
        for (const auto &[from, to] : ends) {
            vec2 uv[steps + 1];
            vec3 xyz[steps + 1];
            for (int i = 0; i <= steps; i++) {
                uv[i] = from + static_cast<double>(i) / steps * (to - from);
                evaluate_model_surface(uv[i].data(), xyz[i].data(), nullptr, nullptr, nullptr, nullptr, nullptr,
                                       &model->surfaces.back());
            }
            // An edge of constant v is the rim and gets id 3 in both faces, which joins the caps
            // there. Both sides of a seam get the id of their face, so the seams of the two caps
            // have different ids.
            orvel_cad_edge_new_newton1(face, from.y == to.y ? 3 : id, steps + 1, uv[0].data(), xyz[0].data());
        }
    }
    return model;
}

} // namespace

TEST(sewing, closes_a_cube_of_loose_faces_and_holds_a_wire)
{
    session_on_model on(loose_cube);
    on.set("process_3d_topology", "yes");
    on.set("global_physical_size", "0.3");
    ASSERT_EQ(on.compute(), 0) << on.said;
    EXPECT_EQ(on.said, "");

    std::string faults;
    const mesh_facts facts = measure_mesh(on.mesh(), on.model.get(), faults);
    // The counts are added because none of them may be above zero.
    EXPECT_EQ(facts.free_edges + facts.multiple_edges + facts.badly_oriented, 0);
    EXPECT_EQ(facts.euler(), 2);
    EXPECT_NEAR(facts.area, 6, 1e-3);
    // The end of the wire is a corner of triangles, and the only vertex there.
    int held = 0, triangles = 0, triangle_count = 0;
    for (int id = 1; id <= on.vertex_count(); id++) {
        vec3 p;
        ASSERT_EQ(orvel_mesh_get_vertex_coordinates(on.mesh(), id, p.data()), 0);
        // The first vertex near the end of the wire is remembered and a second turns the value to
        // -1 for good, so the check below rejects both none and several. The radius of 0.01 is far
        // above the gap and far below the element size.
        if (length(p - vec3{0.4, 0, 0}) < 0.01)
            held = held ? -1 : id;
    }
    ASSERT_GT(held, 0);
    orvel_mesh_get_triangle_count(on.mesh(), &triangle_count);
    for (int id = 1; id <= triangle_count; id++) {
        int32_t corners[3];
        ASSERT_EQ(orvel_mesh_get_triangle_vertices(on.mesh(), id, corners), 0);
        triangles += std::count(corners, corners + 3, held) > 0;
    }
    EXPECT_GE(triangles, 3);
}

TEST(sewing, leaves_seams_across_a_thin_wall_apart)
{
    session_on_model on(thin_lens);
    on.set("process_3d_topology", "yes");
    // The tolerance is larger than the thickness of 0.007, so distance alone would allow the two
    // seams to be joined.
    on.set("sewing_tolerance", "0.01");
    on.set("global_physical_size", "0.1");
    EXPECT_EQ(on.compute(), 0);
    EXPECT_EQ(on.said, "");
    std::string faults;
    const mesh_facts facts = measure_mesh(on.mesh(), nullptr, faults);
    // Each cap has an area of 2 * pi * r * height, about 3.35, so together they have 6.70. That is
    // 0.42 above the two flat discs used here, within the limit of 0.5.
    EXPECT_NEAR(facts.area, 2 * M_PI, 0.5);
    EXPECT_EQ(facts.free_edges + facts.multiple_edges, 0);
}

// Gaps wider than the tolerance are closed when a closed model is asked for, and those that are too wide are told.
TEST(sewing, goes_on_until_the_model_is_closed)
{
    for (const bool open : {false, true}) {
        session_on_model on(open ? model_square : loose_cube);
        on.set("process_3d_topology", "yes");
        on.set("sewing_tolerance", "0.00001r");
        on.set("manifold_geometry", "yes");
        on.set("closed_geometry", "yes");
        on.set("global_physical_size", "0.3");
        ASSERT_EQ(on.compute(), 0) << on.said;
        // Comparing with `open` demands the message for the single square and forbids it for the
        // cube. The square has nothing to be joined to, so its four sides stay free, and the call
        // still succeeds.
        EXPECT_EQ(on.said.find("4 CAD edges belong to one CAD face alone") != std::string::npos, open) << on.said;
        std::string faults;
        EXPECT_EQ(measure_mesh(on.mesh(), on.model.get(), faults).free_edges > 0, open);
    }
}

// Edges that must not change are not joined, which leaves the faces apart.
TEST(sewing, tells_of_required_edges)
{
    for (const bool required : {false, true}) {
        session_on_model on(model_box);
        // With `required` false the loop ends at once and the box stays as it was. Otherwise the
        // first edge of each of the six faces is marked.
        for (int32_t f = 1; required && f <= 6; f++) {
            orvel_cad_face *face = nullptr;
            orvel_cad_edge *edge = nullptr;
            orvel_cad_get_face(on.model->cad, f, &face);
            orvel_cad_face_get_edge(face, 1, &edge);
            orvel_cad_edge_set_property(edge, 2);
        }
        on.set("global_physical_size", "0.2r");
        on.set("discard_input_topology", "yes");
        EXPECT_EQ(on.compute(), 0);
        EXPECT_NE(on.said.find("discard_input_topology takes the option process_3d_topology"), std::string::npos);
        // Messages pile up in `said` over the runs of one session, so it is emptied before the
        // next one to judge that run alone.
        on.said.clear();
        on.set("process_3d_topology", "yes");
        EXPECT_EQ(on.compute(), 0);
        EXPECT_EQ(on.said.find("joins no required edges") != std::string::npos, required) << on.said;
        on.said.clear();
        // The options set before stay in force for this third run. Once the marks are ignored, the
        // marked box has to give the same silence and sound mesh as the unmarked one.
        on.set("required_entities", "ignore");
        EXPECT_EQ(on.compute(), 0);
        EXPECT_EQ(on.said, "");
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-9), "");
    }
}
