/*
 * Runs the built program with its nobody option but no command, and expects one line of error, no
 * output and status 126.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "async/child.h"
#include "async/join.h"
#include "async/testing.h"
#include "platform/processes.h"

ASYNC_TEST_ON_THREADS(VaylSvc, LooksForTheNobodyModeFirst) {
  // This test stands in src/apps/vayl_svc of the build folder, the program at its top.
  std::filesystem::path test = platform::executable_path(getpid())->value();
  auto child = async::Child::start({.program = test.parent_path() / "../../../vayl-svc",
                                    .arguments = {"--internal-exec-as-nobody"},
                                    .output = async::Child::Stream::pipe,
                                    .error = async::Child::Stream::pipe});
  CO_ASSERT(child);
  // Reads both pipes while it waits, so that a full one cannot keep the child from ending.
  auto [output, error, status] = co_await async::join(
      child->output.read_to_end(1000), child->error.read_to_end(1000), child->wait());
  EXPECT_EQ(output, "");
  EXPECT_EQ(error, "--internal-exec-as-nobody: No command was passed to execute\n");
  EXPECT_EQ(status->code(), 126);
}
