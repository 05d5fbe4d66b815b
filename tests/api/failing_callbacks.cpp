// Callbacks that fail now and then, in one call of a thousand and in one of ten, by their status or by numbers that are
// none. Such a call costs its vertex, or at most its face, which a message names; what is left is sound, and the session
// meshes the model like any other once the callbacks do.
#include "session_on_model.h"

#include <random>
#include <set>

namespace
{

// Meshes two models in four sets of options while the callbacks of surfaces and edges fail at
// random, and checks what is left. luck is the state they share: start sets the share of failing
// calls and seeds the dice, and the callbacks ask fails. let_callbacks_fail has to come before the
// first compute. A session then computes without failures for a reference, with them, and without
// them again, and the last mesh must have the same numbers as the first.
struct {
    std::mt19937 dice;
    double share = 0;
    bool without_numbers = false;

    // A share of 0 ends the test before the dice are thrown. The dice give numbers from 0 up to
    // but not including 1, so 0.1 fails about one call in ten.
    bool fails() { return share > 0 && std::uniform_real_distribution<>()(dice) < share; }
    void start(double of_calls, bool numbers)
    {
        // The same seed at each start repeats the same throws, so a failure of the test can be had
        // again.
        dice.seed(1);
        share = of_calls;
        without_numbers = numbers;
    }
} luck;

bool is_missing_by_chance(const vec2 &)
{
    return luck.fails();
}

// An edge's curve in space, from its surface.
int curve_in_space(double t, double *xyz, void *data)
{
    orvel_cad_edge *edge = static_cast<orvel_cad_edge *>(data);
    orvel_cad_face *face = nullptr;
    vec2 uv;
    if (luck.fails()) {
        // The numbers are spoilt in both cases. With status 0 they are the only sign of the
        // failure, otherwise 7 tells it too.
        std::fill_n(xyz, 3, NAN);
        return luck.without_numbers ? 0 : 7;
    }
    orvel_cad_edge_get_face(edge, &face);
    orvel_cad_edge_curve(edge, t, uv.data(), nullptr, nullptr);
    return orvel_cad_face_surface(face, uv.data(), xyz, nullptr, nullptr, nullptr, nullptr, nullptr);
}

void let_callbacks_fail(cad_model &model)
{
    int32_t faces = 0;
    orvel_cad_get_face_count(model.cad, &faces);
    for (model_surface &surface : model.surfaces)
        surface.is_missing = is_missing_by_chance;
    for (int32_t f = 1; f <= faces; f++) {
        orvel_cad_face *face = nullptr;
        int32_t edges = 0;
        orvel_cad_get_face(model.cad, f, &face);
        orvel_cad_face_get_edge_count(face, &edges);
        for (int32_t e = 1; e <= edges; e++) {
            orvel_cad_edge *edge = nullptr;
            orvel_cad_face_get_edge(face, e, &edge);
            // The edge is its own data, from which curve_in_space gets the face and the curve in
            // the parameter plane.
            orvel_cad_edge_set_curve3d(edge, curve_in_space, edge);
        }
    }
}

std::set<int> tags_of(orvel_mesh *mesh)
{
    std::set<int> tags;
    int32_t count = 0, tag = 0;
    orvel_mesh_get_triangle_count(mesh, &count);
    for (int32_t i = 1; i <= count && orvel_mesh_get_triangle_tag(mesh, i, &tag) == 0; i++)
        tags.insert(tag);
    orvel_mesh_get_quadrangle_count(mesh, &count);
    for (int32_t i = 1; i <= count && orvel_mesh_get_quadrangle_tag(mesh, i, &tag) == 0; i++)
        tags.insert(tag);
    return tags;
}

// Every face is there or was named, and the mesh of those that are is sound.
void check_what_is_left(session_on_model &on)
{
    const std::set<int> tags = tags_of(on.mesh());
    const int faces = static_cast<int>(on.model->surfaces.size());
    for (int id = 1; id <= faces; id++)
        EXPECT_TRUE(tags.count(id) || on.said.find("face with id " + std::to_string(id)) != std::string::npos) << id;
    std::string faults;
    const mesh_facts facts = measure_mesh(on.mesh(), nullptr, faults);
    EXPECT_EQ(faults, "");
    EXPECT_EQ(facts.multiple_edges + facts.badly_oriented, 0);
    // A lost face leaves a hole, so the Euler number and the area can be compared only when all
    // faces are there.
    if (static_cast<int>(tags.size()) < faces)
        return;
    EXPECT_EQ(facts.euler(), on.model->euler);
    EXPECT_NEAR(facts.area, on.model->area, 0.1 * on.model->area);
}

} // namespace

TEST(failing_callbacks, cost_their_vertex_or_their_face)
{
    const std::vector<std::pair<const char *, const char *>> runs[] = {
        {{"element_generation", "triangle"}},
        {{"element_generation", "full_quad"}},
        {{"element_order", "quadratic"}, {"element_generation", "quad_dominant"}},
        {{"metric", "anisotropic"}, {"geometric_size_mode", "global"}}};
    for (const session_on_model::maker make : {model_drilled_box, model_capped_cylinder})
        for (const auto &options : runs) {
            session_on_model on(make, {.callbacks = true});
            let_callbacks_fail(*on.model);
            // The dice are shared without a lock, and their throws repeat only if the calls come
            // in the same order.
            on.set("max_number_of_threads", "1");
            on.set("global_physical_size", "0.08r");
            for (const auto &[option, value] : options)
                on.set(option, value);
            luck.start(0, false);
            ASSERT_EQ(on.compute(), 0) << on.said;
            const std::vector<double> sound = mesh_numbers(on.mesh());
            for (const double share : {0.001, 0.1})
                for (const bool without_numbers : {false, true}) {
                    SCOPED_TRACE(on.model->name + ", " + options[0].second + ", " + std::to_string(share));
                    // Without this, a face named in an earlier run would excuse one that is
                    // missing now.
                    on.said.clear();
                    luck.start(share, without_numbers);
                    const int status = on.compute();
                    EXPECT_TRUE(status == 0 || status == 1) << status << on.said;
                    if (on.mesh())
                        check_what_is_left(on);
                    // The same session goes on with sound callbacks, so anything that the failed
                    // run left behind would show as a difference from the reference.
                    luck.start(0, false);
                    ASSERT_EQ(on.compute(), 0) << on.said;
                    EXPECT_EQ(mesh_numbers(on.mesh()) == sound, true);
                }
        }
}
