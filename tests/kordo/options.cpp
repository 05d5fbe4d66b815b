// The preprocessing as a session holds it: options, messages, and what it frees.
#include "kordo/core/kordo_process.h"
#include "support/allocation.h"
#include "support/models.h"

#include <filesystem>
#include <fstream>
#include <sstream>

namespace
{

struct preprocessing : testing::Test {
    orvel_context *context = orvel_context_new();
    kordo_process *process = kordo_process_new(context);

    // The process is not deleted here, as the context it is attached to takes it along.
    ~preprocessing() override { orvel_context_delete(context); }

    int set(const char *key, const char *value) { return kordo_set_param(process, key, value); }
    // Turns any status other than 0 into the word "refused", so that a table can expect values and
    // refusals alike.
    std::string get(const char *key)
    {
        char text[256];
        return orvel_kordo_get_param(process, key, text) == 0 ? text : "refused";
    }
};

} // namespace

TEST_F(preprocessing, reads_its_defaults)
{
    // Everything reads back as text: switches as 0 or 1, plain numbers with six decimals, and
    // tolerances that end in r with an exponent and the r kept.
    const char *const defaults[][2] = {{"closed_geometry", "0"},
                                       {"discard_input_2d_topology", "1"},
                                       {"process_3d_topology", "0"},
                                       {"merge_edges", "1"},
                                       {"tags", "respect"},
                                       {"required_entities", "respect"},
                                       {"ridge_angle", "45.000000"},
                                       {"sewing_tolerance", "5.000000e-04r"},
                                       {"sewing_tolerance_discrete", "2.000000e-03r"},
                                       {"periodic_tolerance", "0.000000e+00r"},
                                       {"eps_sliver_shape_factor", "0.001000"},
                                       {"eps_topo", "refused"},
                                       {"no_such_option", "refused"}};
    for (const auto &[key, value] : defaults)
        EXPECT_EQ(get(key), value) << key;
}

TEST_F(preprocessing, sets_by_kind_and_refuses_what_is_none)
{
    // The steps share one process and build on each other: after a refused value the one from the
    // step before has to be still there. The name eps_sewing sets the same option as
    // sewing_tolerance.
    const struct {
        const char *key, *value;
        int status;
        const char *read_key, *read;
    } steps[] = {
        {"sewing_tolerance", "0.001", 0, "sewing_tolerance", "0.001000"},
        {"sewing_tolerance", "0.02r", 0, "sewing_tolerance", "2.000000e-02r"},
        {"sewing_tolerance", "", -1, "sewing_tolerance", "2.000000e-02r"},
        {"sewing_tolerance", "r", -1, "sewing_tolerance", "2.000000e-02r"},
        {"eps_sewing", "3", 0, "sewing_tolerance", "3.000000"},
        {"merge_edges", "maybe", -1, "merge_edges", "1"},
        {"merge_edges", "no", 0, "merge_edges", "0"},
        {"tags", "ignore", 0, "tags", "ignore"},
        {"tags", "clear", 0, "tags", "clear"},
        {"tags", "lose", -1, "tags", "clear"},
        {"ridge_angle", "1e300", 0, "ridge_angle", "1.0000000000000001e+300"},
    };
    // In plain decimals 1e300 would take 308 characters, more than the 256 that get() has room
    // for, so the last step reads it back with an exponent.
    for (const auto &s : steps) {
        EXPECT_EQ(set(s.key, s.value), s.status) << s.key << ' ' << s.value;
        EXPECT_EQ(get(s.read_key), s.read) << s.key << ' ' << s.value;
    }
    // A later "clear" changes what tags reads as but does not take this back.
    EXPECT_EQ(process->options.ignore_tags, 1); // since "ignore"
    // A null key, value or process gives a status and is not followed.
    EXPECT_EQ(set(nullptr, "1"), -1);
    EXPECT_EQ(set("merge_edges", nullptr), -1);
    EXPECT_EQ(orvel_kordo_get_param(nullptr, "tags", nullptr), -1);
}

TEST_F(preprocessing, follows_the_rules_of_single_options)
{
    const kordo_options &o = process->options;
    set("fix_topology", "2");
    // The number is not stored as it is but turned into a switch: 2 leaves it off and 3 puts it
    // on.
    EXPECT_EQ(o.fix_topology, 0);
    set("fix_topology", "3");
    EXPECT_EQ(o.fix_topology, 1);

    // A number beyond the range is refused and changes nothing, whereas a word that is no number
    // is accepted and counts as 10.
    EXPECT_EQ(set("verbose", "11"), -1);
    EXPECT_EQ(o.message_level, 3);
    EXPECT_EQ(set("verbose", "x"), 0);
    EXPECT_EQ(o.verbose_level, 10);
    EXPECT_EQ(set("verbose", "9"), 0);
    // The message level follows from the verbosity: 9 gives 90.
    EXPECT_EQ(o.message_level, 90);

    set("create_tag_on_collision", "no");
    // Switching one off does not switch the other on, but switching propagation on leaves creation
    // off.
    EXPECT_EQ(o.propagate_tag_on_collapse, 0);
    set("propagate_tag_on_collapse", "1");
    EXPECT_EQ(o.create_tag_on_collision, 0);

    EXPECT_EQ(set("debug_directory", "two words"), 0);
    // Only the first word of a value counts. Blanks alone are accepted without effect, and 256
    // characters are too many, so the path is still "two" after all three calls.
    EXPECT_EQ(set("debug_directory", "  "), 0);
    EXPECT_EQ(set("debug_directory", std::string(256, 'x').c_str()), -1);
    EXPECT_STREQ(o.debug_path(), "two");
    // An unknown kernel is no error; it just leaves this switch at 0.
    EXPECT_EQ(set("cad_kernel", "other"), 0);
    EXPECT_EQ(o.quarn_kernel, 0);
}

TEST_F(preprocessing, numbers_its_messages_and_copies_them_to_the_debug_file)
{
    const std::string directory = testing::TempDir() + "kordo_messages";
    // The directory has to be there before the debug file is opened in it.
    std::filesystem::create_directories(directory);
    std::vector<int> numbers;
    process->message_data = &numbers;
    // A lambda that captures nothing can serve as a plain function pointer, so the vector comes in
    // through the data pointer. The 7 is an arbitrary value that shows whether the callback's
    // result is handed back to whoever emits.
    process->message = [](orvel_message *message, void *data) {
        int32_t number = 0;
        orvel_message_get_number(message, &number);
        static_cast<std::vector<int> *>(data)->push_back(number);
        return 7;
    };
    set("debug_directory", directory.c_str());
    set("debug", "yes");
    const double percent = 60;
    // The text has to pass through as it is; taken for a format, its %s would read an argument
    // that is not there.
    EXPECT_EQ(kordo_message_emit(process, -1, "100%s of it\n"), 7);
    EXPECT_EQ(kordo_message_emit_data(process, 1009001, nullptr, 0, &percent, 1, "Progress\n"), 7);
    EXPECT_EQ(kordo_message_emit_data(process, -2210, nullptr, 0, nullptr, 0, "Empty\n"), 7);
    set("debug", "no");
    kordo_message_emit(process, 0, "unheard\n");
    // The callback gets numbers whose millions are replaced by 3 with the sign kept: 1009001
    // becomes 3009001 and -2210 becomes -3002210. The plain -1 and 0 stay. Switching debug off
    // does not silence the callback.
    EXPECT_EQ(numbers, (std::vector<int>{-1, 3009001, -3002210, 0}));

    std::stringstream text;
    text << std::ifstream(directory + "/kordodbg.txt").rdbuf();
    // The file holds the numbers as they were given, and nothing of what came after debug was
    // switched off.
    EXPECT_EQ(text.str(), "kordodbg : -1 - 100%s of it\nkordodbg : 1009001 - Progress\nkordodbg : -2210 - Empty\n");
}

// The sanitizers tell what is freed twice or not at all.
TEST_F(preprocessing, frees_only_the_cad_that_it_built)
{
    const cad_model_ptr callers = model_box(context);
    // The flag owns_cad is left alone, so the process merely borrows this CAD.
    process->cad = callers->cad;
    // Taken from the context first, as the context would otherwise delete the process a second
    // time.
    orvel_context_delete_attached_object(context, process);
    kordo_process_delete(process);
    int32_t faces = 0;
    EXPECT_EQ(orvel_cad_get_face_count(callers->cad, &faces), 0);
    EXPECT_EQ(faces, 6);

    process = kordo_process_new(context); // goes with its context
    // The second round has to free the CAD of the first one; that of the second is left for the
    // context to free with the process.
    for (int run = 0; run < 2; run++) {
        kordo_process_drop_input(*process);
        process->cad = orvel_cad_new(context);
        process->dcad = orvel_dcad_new(process->cad);
        process->owns_cad = 1;
    }
}

TEST(preprocessing_life, survives_any_failing_allocation)
{
    every_allocation_fails_in_turn([] {
        orvel_context *context = orvel_context_new();
        // Neither constructor returns a status, so a null pointer is turned into one for the
        // helper.
        if (!context)
            return -5;
        // Kept as a bool, because the process no longer exists once the context is deleted.
        const bool made = kordo_process_new(context) != nullptr;
        orvel_context_delete(context);
        return made ? 0 : -5;
    });
}
