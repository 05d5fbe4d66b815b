// Options as a user program sets and reads them.
#include "session/session.h"
#include "support/messages.h"

#include <gtest/gtest.h>

namespace
{

// The callback is installed before the session is made, so messages from its creation also land in
// texts. The destructor deletes only the context; the session is never deleted on its own here.
struct session_options : testing::Test {
    orvel_context *context = orvel_context_new();
    orvel_veldra_session *session = nullptr;
    message_texts texts;

    session_options()
    {
        orvel_context_set_banner(context, 0);
        orvel_context_set_message_callback(context, keep_text, &texts);
        session = orvel_veldra_session_new(context);
    }
    ~session_options() override { orvel_context_delete(context); }

    int set(const char *key, const char *value) { return orvel_veldra_set_param(session, key, value); }
    // A failed read comes back as the word "refused", so one comparison covers both status and
    // text. The array is left uninitialised because it is looked at only when the call returned 0.
    // Its 256 characters hold a text of 255 and the terminator, the longest directory that the
    // dump test stores.
    std::string get(const char *key)
    {
        char text[256];
        return orvel_veldra_get_param(session, key, text) == 0 ? text : "refused";
    }
};

// The value of every option, also of those that cannot be read by name.
std::vector<std::string> all_values(const veldra_options &options)
{
    // The values follow the order of the option table, headings included, so two snapshots can be
    // compared position by position.
    std::vector<std::string> values;
    for (const option<veldra_options> &row : veldra_option_table()) {
        // The text starts empty, so a heading adds an empty string and keeps its position. The
        // status of option_get is ignored on purpose: a snapshot needs the text, not whether the
        // option may be read by name.
        char text[option_text_size] = "";
        if (row.kind != option_kind::heading)
            (void)option_get(row, options, text);
        values.push_back(text);
    }
    return values;
}

} // namespace

TEST_F(session_options, reads_defaults)
{
    // Sizes relative to the model end in r. A default may read in a short form such as 0.2r, while
    // a value that was set reads as 5.000000e-01r, as the next test shows.
    const char *const defaults[][2] = {{"max_number_of_threads", "4"},
                                       {"element_generation", "triangle"},
                                       {"element_order", "linear"},
                                       {"metric", "isotropic"},
                                       {"physical_size_mode", "none"},
                                       {"debug_directory", "."},
                                       {"debug", "0"},
                                       {"use_kordo", "1"},
                                       {"geometric_approximation_angle", "8.000000"},
                                       {"volume_gradation", "-1.000000"},
                                       {"max_size", "0.2r"},
                                       {"chordal_error", "1r"},
                                       {"global_physical_size", "1e-2r"},
                                       {"tiny_edge_length", "1.000000e-08r"},
                                       {"periodic_tolerance", "0.000000e+00r"},
                                       {"sewing_tolerance", "5.000000e-04r"}, // of the preprocessing
                                       {"size_on_ridges", "refused"},
                                       {"no_such_option", "refused"}};
    for (const auto &[key, value] : defaults)
        EXPECT_EQ(get(key), value) << key;
    // This default is not fixed: it follows the metric, 1e-3r while isotropic and 1e-5r once the
    // metric is anisotropic, as long as min_size itself was not set.
    EXPECT_EQ(get("min_size"), "1e-3r");
    set("metric", "anisotropic");
    EXPECT_EQ(get("min_size"), "1e-5r");
}

TEST_F(session_options, reads_back_what_was_set)
{
    // The steps share one session and depend on their order. The pentagon row expects full_quad
    // only because the row before stored it, and the respect_topology row needs the preceding
    // clear. Where key and read_key differ, two names reach the same option, as verb and verbose
    // do.
    const struct {
        const char *key, *value, *read_key, *read;
    } steps[] = {
        {"max_size", "0.5r", "max_size", "5.000000e-01r"},
        {"chordal_error", "2", "chordal_error", "2.000000"},
        {"chordal_error", "0", "chordal_error", "0.000000"},
        {"verb", "7", "verbose", "7"},
        {"force_max_size", "true", "respect_max_size", "1"},
        {"physic_size", "local", "physical_size_mode", "local"},
        {"geometric_approximation", "12", "geometric_approximation_angle", "12.000000"},
        {"element_generation", "full_quad", "element_generation", "full_quad"},
        {"element_generation", "pentagon", "element_generation", "full_quad"},
        {"element_generation", "local", "element_generation", "local"},
        {"required_entities", "clear", "required_entities", "clear"},
        {"respect_topology", "1", "required_entities", "refused"}, // clear and respect at once
        {"closed_geometry", "yes", "closed_geometry", "1"},
        {"tiny_edge_length", "1e-7", "tiny_edge_length", "9.9999999999999995e-08"}, // too short for six decimals
        {"max_size", "1e300", "max_size", "1.0000000000000001e+300"},
    };
    for (const auto &s : steps) {
        // Even pentagon must return 0: a keyword option of the lenient kind ignores an unknown
        // word and keeps its value instead of reporting an error.
        EXPECT_EQ(set(s.key, s.value), 0) << s.key;
        EXPECT_EQ(get(s.read_key), s.read) << s.key << ' ' << s.value;
    }
    // From here the stored numbers are compared instead of their texts. The reference sees later
    // changes because it refers to the session's own options.
    const veldra_options &o = session->options;
    set("gradation_iterations", "3.7");
    // The fraction is dropped, not rounded: 3.7 becomes 3, where rounding would give 4.
    EXPECT_EQ(o.gradation_iterations, 3);
    set("size_computation_ratio", "1.5");
    EXPECT_EQ(o.size_computation_ratio, 1);
    // A negative ratio is accepted with 0 but stored as 1, unlike the options further down that
    // refuse a value beyond their range.
    EXPECT_EQ(set("surface_proximity_ratio", "-2"), 0);
    EXPECT_EQ(o.surface_proximity_ratio, 1);
}

TEST_F(session_options, keeps_every_option_when_the_text_is_bad)
{
    // Taken before the first bad value, so the comparison at the end also notices a refused option
    // that changed some other one.
    const std::vector<std::string> before = all_values(session->options);
    for (const option<veldra_options> &row : veldra_option_table()) {
        // A heading has no value to set, and a lenient keyword answers 0 to an unknown word, so
        // the -1 expected below does not hold for them.
        if (row.kind == option_kind::heading || row.kind == option_kind::lenient_keyword ||
            row.kind == option_kind::first_word)
            continue;
        // The last three texts begin with a valid number. A parser that stops at the first
        // character it can't use would take them as 1, 0 and 3.
        for (const char *text : {"?", "1,5", "0x10", "3mm"})
            EXPECT_EQ(set(row.name, text), -1) << row.name << ' ' << text;
        EXPECT_EQ(set(row.name, nullptr), -1) << row.name;
    }
    // These are well-formed numbers outside the range of their option, so they fail at the range
    // check and not while the text is parsed.
    const char *const beyond[][2] = {{"destructuring_coefficient", "1"},
                                     {"verbose", "0.5"},
                                     {"verbose", "11"},
                                     {"geometric_approximation_angle", "-5"},
                                     {"geometric_approximation_angle_on_surface", "500"},
                                     {"geometric_approximation_angle_on_curve", "91"}};
    for (const auto &[key, value] : beyond) {
        // Cleared for each value, so the single message expected below belongs to this call.
        texts.clear();
        EXPECT_EQ(set(key, value), -1) << key << ' ' << value;
        // This must stop the test when it fails, because the next line reads texts[0].
        ASSERT_EQ(texts.size(), 1u);
        EXPECT_NE(texts[0].find("stays as it is. "), std::string::npos) << texts[0];
    }
    EXPECT_EQ(all_values(session->options), before);
}

TEST_F(session_options, shares_some_options_with_the_preprocessing)
{
    // This reference is good only until the preprocessing is deleted further down; nothing may use
    // it after that.
    const kordo_options &k = session->kordo->options;
    EXPECT_EQ(set("max_size", "2"), 0);
    EXPECT_EQ(k.max_size.absolute, 2);
    EXPECT_EQ(set("tags", "clear"), 0);
    EXPECT_EQ(k.clear_tags, 1);
    EXPECT_EQ(set("create_tag_on_collision", "no"), 0);
    // The combined value is 0 only if both fields are 0, so one option name must have switched off
    // two settings.
    EXPECT_EQ(k.create_tag_on_collision | k.propagate_tag_on_collapse, 0);
    EXPECT_EQ(set("periodic_tolerance", "0.1r"), 0);
    EXPECT_EQ(k.periodic_tolerance.relative, 0.1);
    EXPECT_EQ(set("debug", "yes"), 0);
    EXPECT_EQ(k.debug, 1);
    // Switching debug on also raises the mesher's verbosity, to 10.
    EXPECT_EQ(session->options.verbose, 10);
    EXPECT_EQ(set("verbose", "-1"), 0); // the mesher's alone
    EXPECT_EQ(k.verbose_level, 1);

    // Without the preprocessing its options are refused.
    orvel_context_delete_attached_object(session->sub_context, session->kordo);
    // The pointer is emptied as the object is deleted, so the calls below find no preprocessing
    // instead of a dangling pointer. Detaching comes first, while the object still exists.
    kordo_process_delete(std::exchange(session->kordo, nullptr));
    // The text 1 is valid for these three options, so a refusal can only come from the missing
    // preprocessing.
    for (const char *key : {"use_kordo", "closed_geometry", "max_size"})
        EXPECT_EQ(set(key, "1"), -1) << key;
    EXPECT_EQ(get("merge_edges"), "refused");
}

TEST_F(session_options, dumps_them_whatever_their_length)
{
    // The limit is tested on both sides: 256 characters are refused and 255 are stored whole.
    const std::string directory(255, 'd');
    EXPECT_EQ(set("debug_directory", (directory + "d").c_str()), -1);
    EXPECT_EQ(set("debug_directory", directory.c_str()), 0);
    EXPECT_EQ(get("debug_directory"), directory);
    set("verbose", "10");
    set("max_size", "1e300");
    // Drops the messages of the calls above, so the indices below count from the heading of the
    // dump.
    texts.clear();
    ASSERT_EQ(veldra_session_dump_options(session), 0);
    // With the heading at index 0, the options take 1 to 69 and the end is at 70. Adding or moving
    // an option shifts the indices checked below.
    ASSERT_EQ(texts.size(), 71u); // a heading, 69 options in a fixed order and an end
    EXPECT_EQ(texts[1], "verbose : 10.000000\n");
    EXPECT_EQ(texts[3], "debug_directory : " + directory + "\n");
    EXPECT_EQ(texts[11], "max_size : 1.0000000000000001e+300\n");
    EXPECT_EQ(texts[54], "unknown 1 : 0\n");
    EXPECT_EQ(texts[69], "h_essf : 0.001000\n");
}
