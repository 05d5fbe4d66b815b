// What the preprocessing makes of models that the mesher alone would refuse, and what a session keeps between its runs.
#include "session_on_model.h"

#include <numbers>

static std::string option(session_on_model &on, const char *key)
{
    // The text starts empty, so a failed query gives an empty string besides the failed check.
    char text[256] = "";
    EXPECT_EQ(orvel_veldra_get_param(on.session, key, text), 0) << key;
    return text;
}

TEST(preprocessing, takes_edges_that_are_functions)
{
    // The same models are also meshed elsewhere from points; here callbacks makes their edges
    // functions, which the mesher takes only after preprocessing.
    for (const auto make : {model_square, model_holes, model_disc, model_ring, model_box, model_drilled_box,
                            model_cylinder, model_capped_cylinder, model_cone, model_sphere, model_torus}) {
        session_on_model on(make, {.callbacks = true});
        on.set("global_physical_size", "0.05r");
        ASSERT_EQ(on.compute(), 0) << on.model->name << on.said;
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.02, 1e-3), "") << on.model->name;
    }
}

// The edge of a pole goes once round the parameter plane, and is often given by its two ends.
TEST(preprocessing, knows_the_way_round_a_pole)
{
    for (const auto make : {model_sphere, model_cone})
        for (const int periodic : {0, 1}) {
            // The periodicity is set again after the model is made, so each model is tried with a
            // period of a full turn and with none, whatever its maker declared.
            session_on_model on(make);
            orvel_cad_face *face = nullptr;
            orvel_cad_get_face(on.model->cad, 1, &face);
            orvel_cad_face_set_surface_periodicity(face, periodic, 0, periodic * 2 * std::numbers::pi, 0);
            on.set("global_physical_size", "0.05r");
            on.set("process_sliver_patches_recognition", "1"); // all corners of a sphere's boundary lie on one line
            ASSERT_EQ(on.compute(), 0) << on.said;
            EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.02, 1e-3), "") << on.model->name << periodic;
        }
}

// Edges without a tag are left out of a mesh, but a wire has nothing else.
TEST(preprocessing, keeps_wires_without_a_tag)
{
    session_on_model on(model_wire);
    on.set("tags", "clear");
    ASSERT_EQ(on.compute(), 0) << on.said;
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.02, 1e-3), "");
}

TEST(preprocessing, tells_its_progress_and_keeps_its_tolerances)
{
    std::vector<double> progress;
    // The function captures nothing, as it is passed as a plain function pointer; the list comes
    // through data. Messages of other kinds arrive here too, so the number and the count are
    // tested before the value is read.
    const auto listen = [](orvel_message *message, void *data) {
        constexpr int progress_message = 3009001;
        int32_t number = 0, count = 0;
        const double *values = nullptr;
        orvel_message_get_number(message, &number);
        orvel_message_get_real_data(message, &values, &count);
        if (number == progress_message && count == 1)
            static_cast<std::vector<double> *>(data)->push_back(*values);
        return 0;
    };
    session_on_model on(model_box, {.callbacks = true});
    orvel_veldra_set_message_callback(on.session, listen, &progress);
    on.set("global_physical_size", "0.5");
    // Before the first run the tolerance is still relative, as the r at its end shows.
    EXPECT_EQ(option(on, "sewing_tolerance"), "5.000000e-04r");
    ASSERT_EQ(on.compute(), 0);
    // Progress is told only once verbose is set, so the first run must leave the list empty.
    EXPECT_TRUE(progress.empty());
    on.set("verbose", "1");
    for (int run = 0; run < 2; run++) {
        // The list is emptied so that each run is checked from its own 0.
        progress.clear();
        ASSERT_EQ(on.compute(), 0);
        // This must stop the test on failure, because the next line takes the first four values.
        ASSERT_GT(progress.size(), 4u);
        EXPECT_EQ(std::vector(progress.begin(), progress.begin() + 4), (std::vector<double>{0, 3, 4, 5}));
        EXPECT_EQ(progress.back(), 100);
        // After a run the tolerance is a length: 5e-4 times the diagonal of the unit box, about
        // 8.66e-4. Scaling the result of the first run again would give 1.5e-3 after the second.
        EXPECT_DOUBLE_EQ(std::stod(option(on, "sewing_tolerance")), 5e-4 * std::sqrt(3.0));
    }
}

// Every run starts from the caller's CAD, not from what the last one made of it.
TEST(preprocessing, starts_anew_every_time)
{
    session_on_model on(model_capped_cylinder, {.callbacks = true});
    int32_t coarse = 0, fine = 0;
    on.set("global_physical_size", "0.2");
    ASSERT_EQ(on.compute(), 0) << on.said;
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.02, 1e-3), "");
    orvel_mesh_get_triangle_count(on.mesh(), &coarse);
    on.set("global_physical_size", "0.1");
    ASSERT_EQ(on.compute(), 0) << on.said;
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.02, 1e-3), "");
    orvel_mesh_get_triangle_count(on.mesh(), &fine);
    // Half the size gives about four times as many triangles; anything from three to five times
    // passes.
    EXPECT_NEAR(fine, 4 * coarse, coarse);
}

TEST(preprocessing, refuses_what_it_is_kept_from_repairing)
{
    // Either switch alone is enough for the refusal.
    const char *const switches[][2] = {{"use_kordo", "no"}, {"process_topology", "0"}};
    for (const auto &off : switches) {
        session_on_model on(model_square, {.callbacks = true});
        on.set(off[0], off[1]);
        EXPECT_EQ(on.compute(), -1);
        EXPECT_EQ(on.said, "The CAD edge with id 1 is given by a function: it must be given by its points\n") << off[0];
        // The same model with its points given passes under the same switch, so the refusal comes
        // from the function edges and not from the switch.
        session_on_model complete(model_square);
        complete.set(off[0], off[1]);
        EXPECT_EQ(complete.compute(), 0);
        EXPECT_EQ(complete.said, "");
    }
}

TEST(preprocessing, refuses_a_model_without_extent)
{
    orvel_context *context = orvel_context_new();
    orvel_context_set_banner(context, 0);
    orvel_cad *cad = orvel_cad_new(context);
    const auto point = [](const double *, double *xyz, double *du, double *dv, double *duu, double *duv, double *dvv,
                          void *) {
        // Derivatives that are not wanted may come as null, so each output is tested before it is
        // filled.
        for (double *out : {xyz, du, dv, duu, duv, dvv})
            if (out)
                std::fill_n(out, 3, 0);
        return 0;
    };
    orvel_cad_face *face = orvel_cad_face_new(cad, 1, point, nullptr);
    // In the parameter plane the edge is a proper closed triangle of four points, the last equal
    // to the first. Its four points in space are all zero, so only the extent in space is missing.
    const double uv[] = {0, 0, 1, 0, 1, 1, 0, 0}, xyz[12] = {};
    orvel_cad_edge_new_newton1(face, 1, 4, uv, xyz);
    orvel_veldra_session *session = orvel_veldra_session_new(context);
    orvel_veldra_set_cad(session, cad);
    EXPECT_EQ(orvel_veldra_compute_mesh(session), -1);
    orvel_context_delete(context);
    orvel_cad_delete(cad);
}
