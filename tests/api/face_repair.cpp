// Faces whose boundary is not as it should be, through the exported functions: what is mended, what is discarded, and
// what the caller is told.
#include "function_edges.h"

#include <deque>

constexpr double pi = 3.141592653589793, turn = 2 * pi;

// A model made face by face, of edges without any topology.
struct loose_model : session_on_model {
    std::deque<function_edge> edges;

    loose_model() : session_on_model(empty_model) {}

    orvel_cad_face *add(const model_surface &surface, const std::vector<function_edge> &boundary)
    {
        model->surfaces.push_back(surface);
        const int id = static_cast<int>(model->surfaces.size());
        orvel_cad_face *face = orvel_cad_face_new(model->cad, id, evaluate_model_surface, &model->surfaces.back());
        orvel_cad_face_set_uid(face, static_cast<uint32_t>(id));
        orvel_cad_face_set_tag(face, id);
        if (surface.kind != model_surface::plane)
            orvel_cad_face_set_surface_periodicity(face, 1, 0, turn, 0);
        for (const function_edge &edge : boundary) {
            edges.push_back(edge);
            edges.back().add_to(face, static_cast<int>(edges.size()), 0, 0);
        }
        return face;
    }
    mesh_facts measure()
    {
        std::string faults;
        const mesh_facts facts = measure_mesh(mesh(), model.get(), faults);
        EXPECT_EQ(faults, "");
        return facts;
    }
    int said_times(const std::string &text) const
    {
        int times = 0;
        for (size_t at = said.find(text); at != std::string::npos; at = said.find(text, at + 1))
            times++;
        return times;
    }
};

TEST(face_repair, closes_a_cylinder_wherever_its_circles_start)
{
    for (const double start : {0.0, 1.0, 3.5}) {
        loose_model on;
        on.add({model_surface::cylinder}, {{{0, 0}, {turn, 0}}, {{start + turn, 1}, {start, 1}}});
        on.set("global_physical_size", "0.1");
        ASSERT_EQ(on.compute(), 0) << on.said;
        const mesh_facts facts = on.measure();
        EXPECT_NEAR(facts.area, turn, 0.01 * turn) << start;
        EXPECT_EQ(facts.euler(), 0) << start;
        EXPECT_EQ(facts.multiple_edges + facts.badly_oriented + facts.inverted, 0) << start;
    }
}

TEST(face_repair, knows_the_callers_parameters_on_a_rescaled_surface)
{
    loose_model on;
    on.add({.kind = model_surface::cylinder, .r = 1000}, {{{0, 0}, {turn, 0}}, {{turn, 1000}, {0, 1000}}});
    on.set("global_physical_size", "100");
    ASSERT_EQ(on.compute(), 0) << on.said;
    const int count = on.vertex_count();
    ASSERT_GT(count, 500);
    for (int32_t i = 1; i <= count; i++) {
        uint32_t uid = 0, on_edge = 0;
        vec2 uv;
        vec3 p, q;
        orvel_mesh_get_vertex_coordinates(on.mesh(), i, p.data());
        ASSERT_EQ(orvel_veldra_get_vertex_location_on_face(on.session, i, 1, &uid, uv.data(), &on_edge), 0);
        evaluate_model_surface(uv.data(), q.data(), nullptr, nullptr, nullptr, nullptr, nullptr,
                               &on.model->surfaces[0]);
        EXPECT_LT(length(p - q), 0.03) << i; // 1e-5 of the diagonal
    }
}

TEST(face_repair, meshes_a_half_pipe_that_is_much_longer_than_a_period_of_its_angle)
{
    loose_model on;
    const double r = 1000, l = 200000;
    orvel_cad_face *pipe = on.add({.kind = model_surface::cylinder, .r = r}, {{{0, 0}, {pi, 0}}, {{pi, l}, {0, l}}});
    for (const double u : {0.0, pi}) {
        const double uv[] = {u, 0, u, l}, x = r * std::cos(u), xyz[] = {x, 0, 0, x, 0, l};
        orvel_cad_edge_new_newton1(pipe, 10, 2, uv, xyz);
    }
    on.set("global_physical_size", "1000");
    ASSERT_EQ(on.compute(), 0) << on.said;
    const mesh_facts facts = on.measure();
    EXPECT_NEAR(facts.area / (pi * r * l), 1, 0.05);
    EXPECT_EQ(facts.euler(), 1);
}

TEST(face_repair, discards_a_face_that_lacks_a_side_and_meshes_the_others)
{
    const vec2 corners[] = {{0, 0}, {2, 0}, {2, 1}, {0, 1}};
    for (int missing = 0; missing < 4; missing++) {
        loose_model on;
        std::vector<function_edge> open;
        for (int i = 0; i < 4; i++) {
            if (i != missing)
                open.push_back({corners[i], corners[(i + 1) % 4]});
        }
        on.add({}, open);
        on.add({.o = {5, 0, 0}}, {{{0, 0}, {1, 0}}, {{1, 0}, {1, 1}}, {{1, 1}, {0, 1}}, {{0, 1}, {0, 0}}});
        on.set("global_physical_size", "0.1");
        EXPECT_GE(on.compute(), 0) << on.said;
        EXPECT_NEAR(on.measure().area, 1, 1e-9);
        EXPECT_EQ(on.said_times("The CAD face with id 1 was discarded because of its unrecoverable defintion"), 1);
    }
}

TEST(face_repair, tells_of_edges_that_cross)
{
    loose_model on;
    on.add({}, {{{0, 0}, {1, 0}},
                {{1, 0}, {1, 1}},
                {{1, 1}, {0, 1}},
                {{0, 1}, {0, 0}},
                {{0.2, 0.5}, {0.8, 0.5}},
                {{0.8, 0.5}, {0.5, -0.2}},
                {{0.5, -0.2}, {0.2, 0.5}}}); // a hole beyond a side
    on.set("global_physical_size", "0.1");
    (void)on.compute();
    EXPECT_EQ(on.said_times("The CAD edges with ids 1 and 6 on"), 1);
    EXPECT_EQ(on.said_times("The CAD edges with ids 1 and 7 on"), 1);
    EXPECT_EQ(on.said_times("are adjacent and very close around"), 2);
    EXPECT_EQ(on.said_times("contains some adjacent and very close CAD edges"), 1);
}
