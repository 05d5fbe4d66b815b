#include "kordo/core/face_geometry.h"

#include "kordo/core/identities.h"
#include "support/kordo_models.h"

#include <algorithm>
#include <thread>

static int count_texts(const message_texts &texts, const char *part)
{
    return static_cast<int>(std::count_if(
        texts.begin(), texts.end(), [part](const std::string &text) { return text.find(part) != std::string::npos; }));
}

TEST(face_geometry, reports_two_edges_that_cross_once)
{
    struct {
        const char *what;
        std::vector<kordo_polyline> curves;
        int pairs;
    } const cases[] = {
        {"a square", kordo_rectangle({0, 0}, {1, 1}), 0},
        {"two edges that cross twice", {kordo_segment({0, 0}, {1, 0}, 7), {{0, 0.2}, {0.5, -0.2}, {1, 0.2}}}, 1},
        {"two straight edges that cross", {{{0, 0}, {1, 1}}, {{0, 1}, {1, 0}}}, 1},
        {"an edge that crosses itself", {{{0, 0}, {1, 1}, {1, 0}, {0, 1}}}, 1},
    };
    for (const auto &[what, curves, pairs] : cases) {
        SCOPED_TRACE(what);
        kordo_fixture fixture;
        kordo_face &face = *add_kordo_face(fixture, {}, curves);
        number_kordo_model(fixture);
        if (curves.size() == 4) {
            for (int i = 0; i < 4; i++)
                kordo_face_merge_uv_points(face, face.curves[i]->uv_point_ids[1],
                                           face.curves[(i + 1) % 4]->uv_point_ids[0]);
        }
        bool has_contacts = false;
        ASSERT_EQ(kordo_face_has_contacts(face, has_contacts), 0);
        EXPECT_EQ(has_contacts, pairs > 0);
        ASSERT_EQ(kordo_face_process_geometry(face), 0);
        EXPECT_EQ(check_kordo_model(fixture.model), "");
        EXPECT_EQ(count_texts(fixture.texts, "adjacent and very close around"), pairs);
        EXPECT_EQ(count_texts(fixture.texts, "contains some adjacent"), pairs);
        EXPECT_EQ(fixture.model.remaining_self_intersection_count > 0, pairs > 0);
    }
}

TEST(face_geometry, can_be_stopped_within_a_face_of_many_points)
{
    kordo_fixture fixture;
    kordo_polyline arc;
    for (int i = 0; i < 1000; i++)
        arc.push_back({0.001 * i, 1e-6 * i * (999 - i)});
    const kordo_face &face = *add_kordo_face(fixture, {}, {arc});
    number_kordo_model(fixture);
    fixture.process->interrupt = [](int32_t *stop, void *) { return *stop = 1, 0; };
    int status = 0;
    std::thread([&] { // loops ask ten times a second at most: on a new thread none has yet
        bool has_contacts = false;
        status = kordo_face_has_contacts(face, has_contacts);
    }).join();
    EXPECT_EQ(status, -1);
}

static int along_x(double t, double xyz[3], void *)
{
    xyz[0] = t;
    xyz[1] = xyz[2] = 0;
    return 0;
}

TEST(face_geometry, moves_a_stray_sample_back_onto_its_edge)
{
    kordo_fixture fixture;
    kordo_face &face = *add_kordo_face(fixture, {}, {{{0, 0}, {0.5, 0.01}, {1, 0}}, {{0, 0.005}, {1, 0.005}}});
    number_kordo_model(fixture);
    orvel_cad_edge_set_curve3d(face.curves[0]->cad_edge, along_x, nullptr);
    ASSERT_EQ(kordo_face_process_geometry(face), 0);
    EXPECT_EQ(check_kordo_model(fixture.model), "");
    EXPECT_NEAR(face.curves[0]->samples[1].uv.y, 0, 1e-9);
    EXPECT_EQ(fixture.model.removed_self_intersection_count, 1);
    EXPECT_EQ(fixture.model.remaining_self_intersection_count, 0);
    EXPECT_EQ(face.curves[1]->last_sample, 1);
}

static int above_x(double t, double xyz[3], void *)
{
    xyz[0] = t;
    xyz[1] = 0;
    xyz[2] = 0.01;
    return 0;
}

TEST(face_geometry, asks_a_surface_that_an_edge_runs_beside_only_a_few_times)
{
    kordo_fixture fixture;
    kordo_face &face = *add_kordo_face(fixture, {}, {{{0, 0}, {0.5, 0.01}, {1, 0}}, {{0, 0.005}, {1, 0.005}}});
    number_kordo_model(fixture);
    orvel_cad_edge_set_curve3d(face.curves[0]->cad_edge, above_x, nullptr);
    constexpr int most_calls = 50;
    failing_surface surface{fixture.surfaces[0], most_calls};
    orvel_cad_face_delete(face.cad_face);
    face.cad_face = orvel_cad_face_clone(orvel_cad_face_new(fixture.cad, 2, evaluate_or_fail, &surface));
    ASSERT_EQ(kordo_face_process_geometry(face), 0);
    EXPECT_EQ(fixture.model.removed_self_intersection_count, 1);
    EXPECT_GT(surface.calls_left, 0);
}
