// From options to the parameters of a run.
#include "session/session.h"
#include "support/messages.h"
#include "support/models.h"

#include <gtest/gtest.h>

namespace
{

// A test may call set_up several times: the model and the context stay, while the session and its
// run are replaced. Messages pile up over these calls unless the test clears them.
struct run_setup : testing::Test {
    orvel_context *context = orvel_context_new();
    cad_model_ptr model;
    veldra_session *session = nullptr;
    message_texts messages;

    run_setup()
    {
        orvel_context_set_banner(context, 0);
        orvel_context_set_message_callback(context, keep_text, &messages);
        model = model_square(context);
    }
    ~run_setup() override
    {
        // The session goes before the model whose CAD it uses, and both go before the context.
        orvel_veldra_session_delete(session);
        model.reset();
        orvel_context_delete(context);
    }

    // Sets up a run in a new session with these options: name, value, name, value.
    int set_up(std::initializer_list<const char *> options)
    {
        // On the first call the pointer is still null. Starting from a new session keeps options
        // of an earlier call from leaking into this one.
        orvel_veldra_session_delete(session);
        session = orvel_veldra_session_new(context);
        session->used.cad = model->cad;
        // The session takes over the run, so nothing here deletes it separately.
        session->run = owned<veldra_process>::make().release();
        // Two entries are read at a time, so the list must have an even length; otherwise the
        // iterator would step over the end.
        for (auto option = options.begin(); option != options.end(); option += 2)
            EXPECT_EQ(orvel_veldra_set_param(session, option[0], option[1]), 0) << option[0];
        // The run is set up from the settled copy, so the options have to be copied before
        // veldra_process_init is called.
        TRY(veldra_options_copy(session->options, session->settled));
        return veldra_process_init(session);
    }
    veldra_process &run() { return *session->run; }
    veldra_params &params() { return session->run->params; }
};

} // namespace

TEST_F(run_setup, fills_in_defaults)
{
    ASSERT_EQ(set_up({}), 0);
    EXPECT_EQ(params().physical_mode, size_mode_none);
    EXPECT_EQ(params().geometric_mode, size_mode_none);
    EXPECT_EQ(params().min_size_relative, 0.001);
    EXPECT_EQ(params().max_size_relative, 0.2);
    EXPECT_EQ(params().physical_size_relative, 0.01);
    EXPECT_EQ(params().chordal_error_relative, 1);
    EXPECT_EQ(params().periodic_tolerance_relative, 1e-5);
    // Stays 0 as long as force_max_size is not asked for.
    EXPECT_EQ(params().forced_max_size, 0);
    EXPECT_EQ(params().gradation, 0);
    EXPECT_EQ(run().progress_start, 6);
    EXPECT_EQ(run().progress_end, 80);
    EXPECT_STREQ(run().element_code, "p1");
}

TEST_F(run_setup, takes_sizes_as_they_are_given)
{
    ASSERT_EQ(set_up({"physical_size_mode", "local", "geometric_size_mode", "global", "max_size", "10",
                      "force_max_size", "yes", "min_size", "0.02r", "chordal_error", "0.5"}),
              0);
    EXPECT_EQ(params().physical_mode, size_mode_local);
    EXPECT_EQ(params().geometric_mode, size_mode_global);
    // A forced maximum is lowered to 0.8 of what was given, 10 to 8, and forced_max_size keeps the
    // 10. A relative size is treated alike below: 0.5 becomes 0.4.
    EXPECT_EQ(params().max_size, 8); // so that no edge exceeds
    EXPECT_EQ(params().forced_max_size, 10);
    EXPECT_EQ(params().min_size_relative, 0.02);
    EXPECT_EQ(params().chordal_error, 0.5);

    ASSERT_EQ(set_up({"size_max_relative", "0.5", "force_max_size", "yes", "min_size", "0", "metric", "anisotropic"}),
              0);
    EXPECT_EQ(params().max_size_relative, 0.4);
    EXPECT_EQ(params().forced_max_size_relative, 0.5);
    // An explicit 0 has to replace the relative default of 0.001 instead of being taken as not
    // given.
    EXPECT_EQ(params().min_size_relative, 0);
    EXPECT_TRUE(params().anisotropic());
}

TEST_F(run_setup, gives_every_option_its_gradation)
{
    // A gradation below 1 counts as none, so 0.5 gives 0. A volume gradation without a surface one
    // brings 20 for the surface, and volume proximity brings 1.3.
    const struct {
        const char *option, *value;
        double surface, volume;
    } cases[] = {{"gradation", "1.2", 1.2, 0},
                 {"gradation", "0.5", 0, 0},
                 {"volume_gradation", "1.5", 20, 1.5},
                 {"use_volume_proximity", "yes", 1.3, 0}};
    for (const auto &c : cases) {
        ASSERT_EQ(set_up({c.option, c.value}), 0);
        EXPECT_EQ(params().gradation, c.surface) << c.option << " " << c.value;
        EXPECT_EQ(params().volume_gradation, c.volume) << c.option << " " << c.value;
        // Without a gradation the logarithm must be 0, since the logarithm of 0 is minus infinity.
        EXPECT_EQ(params().gradation_log, c.surface > 0 ? std::log(c.surface) : 0);
    }
    // Both options supply a surface gradation, 20 and 1.3, and the one from proximity wins.
    ASSERT_EQ(set_up({"volume_gradation", "1.5", "use_surface_proximity", "yes"}), 0);
    EXPECT_EQ(params().gradation, 1.3);
}

TEST_F(run_setup, lets_only_quadrangles_follow_the_boundary)
{
    ASSERT_EQ(set_up({"optimise_meshflow", "yes", "element_generation", "quad_dominant"}), 0);
    EXPECT_TRUE(params().anisotropic());
    EXPECT_EQ(params().surface_angle, 40);
    EXPECT_EQ(params().gradation, 2);
    EXPECT_EQ(params().max_size_relative, 0.01);
    // The elements are triangles by default, so the request is dropped with a message, and the
    // set-up still succeeds.
    ASSERT_EQ(set_up({"optimise_meshflow", "yes"}), 0);
    // Comparing the whole list also proves that the quadrangle case above gave no message.
    EXPECT_EQ(messages, message_texts{"Ignoring meshflow optimisation because of non compatible element type\n"});
    EXPECT_EQ(run().optimise_meshflow, 0);
    EXPECT_FALSE(params().anisotropic());
    messages.clear();
    ASSERT_EQ(set_up({"optimise_meshflow", "yes", "element_generation", "full_quad", "geometric_size_mode", "global"}),
              0);
    ASSERT_EQ(messages.size(), 1u);
    // Position 0 means that the message begins with this text; what follows is left open.
    EXPECT_EQ(messages[0].find("Warning : with optimise_meshflow all elements get the size"), 0u);
}

TEST_F(run_setup, refuses_impossible_angles)
{
    // Zero is the lower end of the range and is accepted, without a message, as the comparison
    // below shows.
    EXPECT_EQ(set_up({"quadrilateral_equiangle_skew", "0"}), 0);
    EXPECT_EQ(set_up({"quadrilateral_equiangle_skew", "95"}), -1);
    EXPECT_EQ(messages, (message_texts{"Unvalid argument for quadrilateral equiangle skew\n",
                                       "The option quadrilateral_equiangle_skew takes 0 to 90 degrees\n"}));
    // The option itself takes nan as a number, so the set-up has to refuse it. Comparisons with
    // nan are false, so a check for values below or above the limits would let it pass.
    EXPECT_EQ(set_up({"quadrilateral_planarity_threshold_value", "nan"}), -1);
}
