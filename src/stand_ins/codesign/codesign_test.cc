/*
 * Runs the built codesign program as a child process and checks its exit statuses: 0 for a signed
 * file, which check_file() then confirms, 1 when signing fails, and 2 for wrong usage.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "platform/code_signature.h"
#include "platform/paths.h"
#include "platform/processes.h"
#include "platform/spawn.h"
#include "platform/temporary_root.h"

TEST(Codesign, SignsForTheRootInItsEnvironment) {
  // The test lies in src/stand_ins/codesign of the build folder, and the program at its top.
  std::filesystem::path test = platform::executable_path(getpid())->value();
  std::filesystem::path codesign = test.parent_path() / "../../../codesign";

  // Set up before the first child starts, so that signing and checking work on the same root.
  platform::TemporaryRoot root;
  auto run = [&](std::vector<std::string> arguments) {
    int status = -1;
    waitpid(platform::spawn({.program = codesign, .arguments = arguments}).value(), &status, 0);
    return WEXITSTATUS(status);
  };
  EXPECT_EQ(run({"--identifier", "a", "--team", "b", "/bin/true"}), 0);
  EXPECT_TRUE(platform::check_file("/bin/true", {.identifier = "a", .team = "b"}));
  EXPECT_EQ(run({"--identifier", "a", "--team", "b", "/no/such/file"}), 1);
  // The options are known by their position, so swapping them is wrong usage.
  EXPECT_EQ(run({"--team", "b", "--identifier", "a", "/bin/true"}), 2);
}
