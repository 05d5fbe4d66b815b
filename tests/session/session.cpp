// Sessions: life, banners, inputs, messages.
#include "session/session.h"
#include "session/banner.h"
#include "support/allocation.h"
#include "support/models.h"

#include <filesystem>
#include <fstream>
#include <sstream>

namespace
{

// Checks sessions through what they say as well as through the statuses they return. A context
// sends its messages to `listen`, which appends number and text to a vector, and tests compare
// that vector whole, so an extra or missing message fails them too. The fixture turns the banner
// off and installs the callback before it makes its session. The life tests make their own
// contexts instead, and the banner test calls the text builders directly with fixed values.
struct heard {
    int number;
    std::string text;
    bool operator==(const heard &) const = default;
};

int listen(orvel_message *message, void *data)
{
    int32_t number = 0;
    const char *text = nullptr;
    orvel_message_get_number(message, &number);
    orvel_message_get_text(message, &text);
    // `data` must be the vector that was given when the callback was installed. The text is copied
    // into a string, so a record stays good after the message itself is gone.
    static_cast<std::vector<heard> *>(data)->push_back({number, text});
    return 0;
}

// The context goes in the destructor's body, while `messages` still exists, so a message sent
// during the deletion still has a place to go. The session is not deleted here.
struct session_calls : testing::Test {
    orvel_context *context = orvel_context_new();
    std::vector<heard> messages;
    orvel_veldra_session *session = nullptr;

    session_calls()
    {
        // Must come before the session is made, or its start text would be the first entry in
        // `messages` and the exact comparisons would fail.
        orvel_context_set_banner(context, 0);
        orvel_context_set_message_callback(context, listen, &messages);
        session = orvel_veldra_session_new(context);
    }
    ~session_calls() override { orvel_context_delete(context); }
};

} // namespace

TEST(session_life, sends_one_banner_at_each_end)
{
    std::vector<heard> messages;
    for (int i = 0; i < 1000; i++) {
        orvel_context *context = orvel_context_new();
        orvel_context_set_message_callback(context, listen, &messages);
        orvel_veldra_session *session = orvel_veldra_session_new(context);
        // Even rounds delete the session themselves, odd ones leave it to the context. Only the
        // explicit deletion is expected to send an end text, hence 500 ends for 1000 starts.
        if (i % 2 == 0)
            orvel_veldra_session_delete(session);
        orvel_context_delete(context);
    }
    int starts = 0, ends = 0;
    for (const heard &m : messages) {
        EXPECT_EQ(m.number, 0);
        starts += m.text.find("Running OV-Veldra") != std::string::npos;
        ends += m.text.find("END OF SESSION") != std::string::npos;
    }
    EXPECT_EQ(starts, 1000);
    EXPECT_EQ(ends, 500);
    // 1000 starts and 500 ends make 1500, which leaves no room for other messages.
    EXPECT_EQ(messages.size(), 1500u);
}

TEST(session_life, survives_any_failing_allocation)
{
    every_allocation_fails_in_turn([] {
        orvel_context *context = orvel_context_new();
        if (!context)
            return -5;
        orvel_veldra_session *session = orvel_veldra_session_new(context);
        const bool made = session != nullptr;
        // Runs whether or not the session was made, so it relies on null being accepted, as is
        // checked on its own below.
        orvel_veldra_session_delete(session);
        orvel_context_delete(context);
        return made ? 0 : -5;
    });
    EXPECT_EQ(orvel_veldra_session_new(nullptr), nullptr);
    orvel_veldra_session_delete(nullptr);
}

TEST(banner, frames_the_product_and_tells_the_truth)
{
    const veldra_banner banner = {"OV-Veldra", "Orvel 2.1-10 (November, 2018)", "Jan  2 2019 03:04:05 on Here",
                                  "below 1"};
    std::tm now = {};
    // Years count from 1900 and months from 0, so this is 7 January 2019, 08:09:00.
    now.tm_year = 119, now.tm_mday = 7, now.tm_hour = 8, now.tm_min = 9;
    text_buffer host, text;
    ASSERT_EQ(veldra_banner_host_system(host), 0);
    std::string release;
    std::getline(std::ifstream("/proc/sys/kernel/osrelease"), release);
    EXPECT_NE(std::string(host.c_str()).find("Linux " + release), std::string::npos);

    const std::string rule = "    " + std::string(42, '=') + "\n";
    ASSERT_EQ(veldra_banner_start_text(banner, &now, text), 0);
    EXPECT_EQ(text.c_str(), "\n" + rule + "    OV-Veldra -- Orvel 2.1-10 (November, 2018)\n" + rule +
                                "\n\n        Running OV-Veldra\n           date of run: 07-Jan-2019 AT 08:09:00\n"
                                "           running on : " +
                                host.c_str() + "\n           using modules: \n                below 1\n\n");
    // Without a time the line keeps its label and the AT, with blanks for date and hour.
    ASSERT_EQ(veldra_banner_start_text(banner, nullptr, text), 0);
    EXPECT_TRUE(std::strstr(text.c_str(), "date of run:   AT  \n"));

    // The end text is centred in 84 columns: the product line has 42 characters, so (84 - 42) / 2
    // = 21 blanks; the next has 26 and gets 29; the last has 37 and gets 23, rounded down.
    const std::string frame(84, '=');
    ASSERT_EQ(veldra_banner_end_text(banner, text), 0);
    EXPECT_EQ(text.c_str(), "\n" + frame + "\n" + std::string(21, ' ') +
                                "OV-Veldra -- Orvel 2.1-10 (November, 2018)\n" + std::string(29, ' ') +
                                "END OF SESSION - OV-Veldra\n" + std::string(23, ' ') +
                                "compiled Jan  2 2019 03:04:05 on Here\n" + frame + "\n");
    // A banner made with 0 is no error: the status is 0 and the text is empty.
    ASSERT_EQ(veldra_banner_end_text(veldra_banner_new(0), text), 0);
    EXPECT_EQ(text.length(), 0);
}

TEST_F(session_calls, take_one_input_of_a_kind)
{
    const cad_model_ptr box = model_box(context);
    orvel_dcad *dcad = orvel_dcad_new(box->cad);
    EXPECT_EQ(orvel_veldra_set_cad(session, nullptr), -1);
    EXPECT_EQ(orvel_veldra_set_cad(session, box->cad), 0);
    EXPECT_EQ(orvel_veldra_set_cad(session, box->cad), -1);
    // A CAD and a dcad exclude each other in both orders; the second session tries the other one.
    EXPECT_EQ(orvel_veldra_set_dcad(session, dcad), -1);

    orvel_veldra_session *other = orvel_veldra_session_new(context);
    EXPECT_EQ(orvel_veldra_set_dcad(other, dcad), 0);
    EXPECT_EQ(orvel_veldra_set_cad(other, box->cad), -1);
    // Setting a dcad also fills in the CAD it was made from.
    EXPECT_EQ(other->given.cad, box->cad);

    orvel_mesh *mesh = orvel_mesh_new_in_memory(context);
    EXPECT_EQ(orvel_veldra_set_mesh(session, mesh), -1);
    // The single entry also shows that the refusals above were silent.
    EXPECT_EQ(messages,
              (std::vector<heard>{{-3002210, "Invalid input mesh : empty mesh (no edges or surface elements)\n"}}));
    // A count of one is enough to get past the check for emptiness. The refused attempt did not
    // use up the session's one mesh.
    orvel_mesh_set_triangle_count(mesh, 1);
    EXPECT_EQ(orvel_veldra_set_mesh(session, mesh), 0);
    EXPECT_EQ(orvel_veldra_set_mesh(session, mesh), -1);
    orvel_dcad_delete(dcad);
}

TEST_F(session_calls, lend_the_mesh_and_take_it_back)
{
    // Any pointer that isn't null will do, as it is never followed: it shows that a failing call
    // overwrites it with null.
    orvel_mesh *mesh = reinterpret_cast<orvel_mesh *>(this);
    EXPECT_EQ(orvel_veldra_get_mesh(session, &mesh), -1);
    EXPECT_EQ(mesh, nullptr);
    EXPECT_EQ(orvel_veldra_regain_mesh(session), -1);
    // No meshing runs here, so the test puts the output mesh in place itself.
    session->output_mesh = orvel_mesh_new_in_memory(context);
    orvel_context_detach_object(context, session->output_mesh);
    EXPECT_EQ(orvel_veldra_get_mesh(session, &mesh), 0);
    EXPECT_EQ(mesh, session->output_mesh);
    EXPECT_EQ(orvel_veldra_regain_mesh(session), 0);
    // A loan ends with the first return, so a second one is refused.
    EXPECT_EQ(orvel_veldra_regain_mesh(session), -1);
}

TEST_F(session_calls, install_callbacks_and_bring_the_contexts_back)
{
    std::vector<heard> own;
    EXPECT_EQ(orvel_veldra_set_message_callback(session, listen, &own), 0);
    veldra_session_message_text(session, "mine");
    // A null callback gives the messages back to the context. Each vector ends with one entry, so
    // nothing was delivered twice.
    EXPECT_EQ(orvel_veldra_set_message_callback(session, nullptr, nullptr), 0);
    veldra_session_message_text(session, "the context's");
    EXPECT_EQ(own, (std::vector<heard>{{0, "mine"}}));
    EXPECT_EQ(messages, (std::vector<heard>{{0, "the context's"}}));
}

TEST_F(session_calls, number_messages_and_copy_them_to_the_debug_file)
{
    const std::filesystem::path directory = testing::TempDir() + "session_messages";
    // Files left by an earlier run would break the check for an empty directory.
    std::filesystem::remove_all(directory);
    std::filesystem::create_directories(directory);
    orvel_veldra_set_param(session, "debug_directory", directory.c_str());
    veldra_session_message(session, 8001, nullptr, 0, nullptr, 0, "unwritten\n");
    EXPECT_TRUE(std::filesystem::is_empty(directory));
    orvel_veldra_set_param(session, "debug", "1");
    // The text must pass through as it stands; taken as a format, %s and %n would reach for
    // arguments that aren't there.
    for (const int code : {1009001, -2210, -1000000, 0})
        veldra_session_message(session, code, &code, 1, nullptr, 0, "%s%n\n");
    veldra_session_message_text(session, "plain\n");
    std::vector<int> numbers;
    for (const heard &m : messages)
        numbers.push_back(m.number);
    // The last six digits are kept and put behind a 3, with the sign: 1009001 becomes 3009001 and
    // -1000000 becomes -3000000. Zero stays zero.
    EXPECT_EQ(numbers, (std::vector<int>{3008001, 3009001, -3002210, -3000000, 0, 0}));

    std::stringstream text;
    text << std::ifstream(directory / "veldradbg.txt").rdbuf();
    // The file keeps the codes as they were passed. It is read while the session is still open, so
    // each text has to be there once its call returns.
    EXPECT_EQ(text.str(), "veldradbg : 1009001 - %s%n\nveldradbg : -2210 - %s%n\nveldradbg : -1000000 - %s%n\n"
                          "veldradbg : 0 - %s%n\nveldradbg : 0 - plain\n");
}

TEST_F(session_calls, refuse_null_arguments)
{
    char buffer[256];
    // The parameter calls get one null at a time, so that no refusal hides another.
    EXPECT_EQ(orvel_veldra_set_param(nullptr, "debug", "1"), -1);
    EXPECT_EQ(orvel_veldra_get_param(nullptr, "debug", buffer), -1);
    EXPECT_EQ(orvel_veldra_set_param(session, nullptr, "1"), -1);
    EXPECT_EQ(orvel_veldra_set_param(session, "debug", nullptr), -1);
    EXPECT_EQ(orvel_veldra_get_param(session, nullptr, buffer), -1);
    EXPECT_EQ(orvel_veldra_get_param(session, "debug", nullptr), -1);
    EXPECT_EQ(orvel_veldra_calloc_generic_buffer(nullptr), nullptr);
    EXPECT_EQ(orvel_veldra_set_cad(nullptr, nullptr), -1);
    EXPECT_EQ(orvel_veldra_set_message_callback(nullptr, nullptr, nullptr), -1);
    EXPECT_EQ(orvel_veldra_session_set_banner(nullptr, 1), -1);
    EXPECT_EQ(veldra_session_message(nullptr, 1, nullptr, 0, nullptr, 0, ""), -1);
}
