// Parts that touch between the same rims have one face in common there, however each of them drew it.
#include "session_on_model.h"

namespace
{

constexpr double pi = 3.141592653589793;

// Two pieces of one surface, drawn apart.
struct contact {
    const char *name;
    double area; // of the mesh
    model_surface surface;
    vec2 low, high, shift; // the second begins elsewhere
    double gap = 0;
};
const contact contacts[] = {
    {"pin in its bore", 2 * pi, {.kind = model_surface::cylinder}, {0, 0}, {2 * pi, 1}, {1, 0}},
    {"pin with a gap", 2 * pi, {.kind = model_surface::cylinder}, {0, 0}, {2 * pi, 1}, {1, 0}, 0.002},
    {"wide gap", 4 * pi, {.kind = model_surface::cylinder}, {0, 0}, {2 * pi, 1}, {1, 0}, 0.005},
    {"cone", 0.75 * std::sqrt(2) * pi, {.kind = model_surface::cone}, {0, 0}, {2 * pi, 0.5}, {4, 0}},
    {"half a ball", 2 * pi, {.kind = model_surface::sphere}, {0, 0}, {2 * pi, pi / 2}, {2, 0}},
    {"hollow ball", 8 * pi, {.kind = model_surface::sphere}, {0, -pi / 2}, {2 * pi, pi / 2}, {0, 0}, 0.005},
    {"turned hollow ball", 8 * pi, {.kind = model_surface::sphere}, {0, -pi / 2}, {2 * pi, pi / 2}, {2, 0}, 0.005},
    {"ring in its groove",
     2 * pi *(3 * pi + 2),
     {.kind = model_surface::torus},
     {0, -pi / 2},
     {2 * pi, pi / 2},
     {3, 0}},
    {"halves of a ring", 12 * pi *pi, {.kind = model_surface::torus}, {0, -pi / 2}, {2 * pi, pi / 2}, {3, pi}},
};
const contact *current = nullptr;

cad_model_ptr make_contact(orvel_context *context, const model_options &options)
{
    const contact &c = *current;
    model_surface second = c.surface, far_off;
    second.r += c.gap;
    far_off.o = {20, 0, 0}; // the tolerance is a share of the model
    return model_patches(
        context, {{c.surface, c.low, c.high}, {second, c.low + c.shift, c.high + c.shift}, {far_off, {0, 0}, {1, 1}}},
        options);
}

// Two unit cubes with a gap between them. A side of the second one's face there comes in three pieces.
double gap = 0;
cad_model_ptr make_cubes(orvel_context *context, const model_options &)
{
    constexpr double cuts[] = {0, 0.572, 0.5755, 1};
    auto model = std::make_unique<cad_model>();
    model->cad = orvel_cad_new(context);
    const vec3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1}, o{0, 0, 0};
    const vec3 frames[6][3] = {{o, z, y}, {o, y, x}, {z, x, y}, {o, x, z}, {y, z, x}, {x, y, z}};
    int edges = 0;
    for (int i = 0; i < 12; i++) {
        const auto &[corner, u, v] = frames[i % 6];
        model->surfaces.push_back({.o = i < 6 ? corner : corner + vec3{1 + gap, 0, 0}, .x = u, .y = v});
        orvel_cad_face *face = orvel_cad_face_new(model->cad, i + 1, evaluate_model_surface, &model->surfaces.back());
        const vec2 corners[5] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};
        for (int side = 0; side < 4; side++) {
            const int pieces = i == 6 && side == 0 ? 3 : 1;
            for (int k = 0; k < pieces; k++) {
                vec2 uv[2];
                vec3 xyz[2];
                for (int end = 0; end < 2; end++) {
                    const double t = pieces == 1 ? end : cuts[k + end];
                    uv[end] = corners[side] + t * (corners[side + 1] - corners[side]);
                    xyz[end] = model->surfaces.back().o + uv[end].x * u + uv[end].y * v;
                }
                orvel_cad_edge *edge = orvel_cad_edge_new_newton1(face, ++edges, 2, uv[0].data(), xyz[0].data());
                orvel_cad_edge_set_tag(edge, 1 + i / 6);
            }
        }
    }
    return model;
}

// Two balls that fill the same place, with a seam of their own or without any edge.
template <int drawn> cad_model_ptr make_balls(orvel_context *context, const model_options &options)
{
    const vec2 low{0, -pi / 2}, high{2 * pi, pi / 2};
    const model_surface ball{.kind = model_surface::sphere};
    cad_model_ptr model = model_patches(context, {{ball, low, high}, {ball, low, high}}, options);
    for (int32_t id = 1; id <= 2; id++) {
        orvel_cad_face *face = nullptr;
        orvel_cad_edge *edge = nullptr;
        const double u[2] = {low.x, high.x}, v[2] = {low.y, high.y};
        orvel_cad_get_face(model->cad, id, &face);
        orvel_cad_face_set_surface_parametric_range(face, u, v);
        orvel_cad_face_set_surface_periodicity(face, 1, 0, 2 * pi, 0);
        while (id > drawn && orvel_cad_face_get_edge(face, 1, &edge) == 0)
            orvel_cad_edge_delete(edge);
    }
    return model;
}

} // namespace

TEST(contacts, whole_balls_have_one_face_between_them)
{
    for (const session_on_model::maker make : {make_balls<0>, make_balls<1>, make_balls<2>}) {
        session_on_model on(make, {.callbacks = true});
        on.set("process_3d_topology", "yes");
        on.set("global_physical_size", "0.2");
        EXPECT_EQ(on.compute(), 0) << on.said;
        std::string faults;
        EXPECT_NEAR(measure_mesh(on.mesh(), nullptr, faults).area, 4 * pi, 0.2) << on.said;
    }
}

TEST(contacts, bodies_within_the_tolerance_are_joined_however_their_edges_are_cut)
{
    for (const double width : {0.0005, 1e-5}) { // more and less than the shortest piece lets pass
        gap = width;
        session_on_model on(make_cubes);
        on.set("process_3d_topology", "yes");
        on.set("global_physical_size", "0.2");
        EXPECT_EQ(on.compute(), 0) << on.said;
        std::string faults;
        const mesh_facts facts = measure_mesh(on.mesh(), nullptr, faults);
        EXPECT_NEAR(facts.area, 11, 0.01) << gap;
        EXPECT_EQ(facts.free_edges, 0) << gap;
        EXPECT_GT(facts.min_angle, 25) << gap;
    }
}

// Nothing joins these pipes, one on top of the other: their rims stay a hair apart. More points wouldn't part their
// chords, nor more repairs the triangles beside them.
TEST(contacts, rims_that_lie_on_each_other_are_not_refined)
{
    const contact pipes{"", 0, {.kind = model_surface::cylinder}, {0, 0}, {3, 1}, {1, 1}, 1e-5};
    current = &pipes;
    session_on_model on(make_contact, {.callbacks = true});
    on.set("global_physical_size", "0.6");
    EXPECT_GE(on.compute(), 0) << on.said;
    std::string faults;
    EXPECT_LT(measure_mesh(on.mesh(), nullptr, faults).triangles, 140);
}

TEST(contacts, turned_parts_have_one_face_between_them)
{
    for (const contact &c : contacts) {
        current = &c;
        session_on_model on(make_contact, {.callbacks = true});
        on.set("process_3d_topology", "yes");
        on.set("global_physical_size", "0.2");
        EXPECT_GE(on.compute(), 0) << on.said;
        std::string faults;
        EXPECT_NEAR(measure_mesh(on.mesh(), nullptr, faults).area / (c.area + 1), 1, 0.02) << c.name << ": " << on.said;
    }
}
