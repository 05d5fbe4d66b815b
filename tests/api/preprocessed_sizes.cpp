// The caller's sizes speak of his faces, edges and parameters, whatever the preprocessing makes of them.
#include "function_edges.h"

// Mean length of the element sides whose middles lie in a part of space.
template <class function> static double mean_length(orvel_mesh *mesh, function &&holds)
{
    double sum = 0;
    int sides = 0;
    (void)lengths_within(
        mesh,
        [&](const vec3 &a, const vec3 &b) {
            if (holds((a + b) / 2)) {
                sum += length(b - a);
                sides++;
            }
            return 0.0;
        },
        0, 1);
    return sum / std::max(sides, 1);
}

// Radius and height 100, with an angle and a length for parameters: such a plane is rescaled inside. The size is 5
// below and 20 above.
TEST(preprocessed_sizes, act_at_the_same_places)
{
    constexpr double turn = 2 * 3.141592653589793;
    function_edge edges[] = {
        {{0, 0}, {turn, 0}}, {{turn, 0}, {turn, 100}}, {{0, 100}, {turn, 100}}, {{0, 0}, {0, 100}}};
    const int ids[] = {1, 2, 3, 2}, ends[][2] = {{1, 1}, {1, 2}, {2, 2}, {1, 2}};
    for (const bool on_seam : {false, true}) {
        session_on_model on(empty_model);
        model_surface cylinder;
        cylinder.kind = model_surface::cylinder;
        cylinder.r = 100;
        orvel_cad_face *face = orvel_cad_face_new(on.model->cad, 1, evaluate_model_surface, &cylinder);
        for (int i = 0; i < 4; i++)
            edges[i].add_to(face, ids[i], ends[i][0], ends[i][1]);
        on.set("physical_size_mode", "local");
        on.set("max_size", on_seam ? "20" : "50");
        if (on_seam)
            on.set_sizes(sizemap::on_edges, [](int32_t id, double t, double *size, void *) {
                *size = id == 2 && t < 5 ? 5 : 20;
                return 0;
            });
        else
            on.set_sizes(sizemap::on_faces, [](int32_t, const double *uv, double *size, void *) {
                *size = uv[1] < 50 ? 5 : 20;
                return 0;
            });
        ASSERT_EQ(on.compute(), 0) << on.said;
        const auto counts = [&](const vec3 &p) { return !on_seam || (p.x > 99.99 && std::abs(p.y) < 1e-6); };
        EXPECT_NEAR(mean_length(on.mesh(), [&](const vec3 &p) { return p.z < 45 && counts(p); }), 5, 1);
        EXPECT_NEAR(mean_length(on.mesh(), [&](const vec3 &p) { return p.z > 60 && counts(p); }), 20, 4);
    }
}

// The faces and edges of the box carry their ids as tags: face 1 lies below, face 2 above, and edge 5 on face 2.
TEST(preprocessed_sizes, act_by_tag)
{
    const auto size = [](int32_t tag, double *answer, void *data) {
        *answer = tag == *static_cast<int *>(data) ? 0.05 : 0;
        return 0;
    };
    for (const char *preprocessing : {"yes", "no"})
        for (const bool on_face : {true, false}) {
            session_on_model on(model_box);
            int tag = on_face ? 2 : 5;
            on.set("use_kordo", preprocessing);
            on.set("physical_size_mode", "local");
            on.set("max_size", "0.3");
            on.set_sizes(on_face ? sizemap::on_face_tags : sizemap::on_edge_tags, size, &tag);
            ASSERT_EQ(on.compute(), 0) << on.said;
            const auto above = [&](const vec3 &p) { return p.z == 1 && (on_face || p.y == 0); };
            EXPECT_LT(mean_length(on.mesh(), above), on_face ? 0.06 : 0.12) << preprocessing << on_face;
            EXPECT_GT(mean_length(on.mesh(), [](const vec3 &p) { return p.z == 0; }), 0.2);
        }
}
