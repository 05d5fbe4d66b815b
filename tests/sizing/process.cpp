// The messages of a run: workers send them too.
#include "sizing/process.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <thread>
#include <vector>

// Four threads send 500 progress messages each through one run, and both the handler and the debug
// file must receive 2000. The handler's counter has no lock, so calls that overlapped could lose
// counts, and mixed writes would spoil a line. The workers must have ended before the file is
// closed and read.
TEST(run_messages, arrive_one_at_a_time_from_all_workers)
{
    orvel_context *context = orvel_context_new();
    const std::string path = testing::TempDir() + "run_messages.txt";
    int heard = 0; // without a lock of its own
    veldra_process run;
    run.context = context;
    run.message_data = &heard;
    run.message = [](orvel_message *message, void *data) {
        int32_t number = 0;
        orvel_message_get_number(message, &number);
        *static_cast<int *>(data) += number == message_base + message_progress;
        return 0;
    };
    run.debug = 1;
    run.debug_file = std::fopen(path.c_str(), "w");
    {
        // A jthread joins when destroyed, so the end of this block waits for all four.
        std::vector<std::jthread> workers;
        for (int i = 0; i < 4; i++)
            workers.emplace_back([&run] {
                const double percent = 50;
                for (int k = 0; k < 500; k++)
                    veldra_message_emit_data(run, message_progress, nullptr, 0, &percent, 1, "Progress : 50%\n");
            });
    }
    std::fclose(run.debug_file);
    EXPECT_EQ(heard, 2000);
    int lines = 0;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line); lines++)
        ASSERT_EQ(line, "veldradbg : 9001 - Progress : 50%");
    EXPECT_EQ(lines, 2000);
    orvel_context_delete(context);
}
