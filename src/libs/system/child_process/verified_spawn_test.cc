/*
 * Runs a signed copy of /bin/sh under a temporary root, and tells whether a child has executed
 * from a file that its script creates. The first test expects output and the file; the second
 * tries an altered copy, a requirement for another program, an invalid requirement and a missing
 * program, and expects an error for each and no file at the end.
 */
#include "child_process/verified_spawn.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "async/testing.h"
#include "platform/code_signature.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace child_process {
namespace {

namespace fs = std::filesystem;
using Kind = VerifiedSpawnError::Kind;
using testing::EndsWith;
using testing::MatchesRegex;

constexpr const char* requirement =
    R"(anchor apple generic and identifier "gui" and certificate leaf[subject.OU] = "TEAM")";

// A signed shell, and a script that leaves a file behind as soon as it runs.
struct Installed {
  Installed() {
    fs::copy_file("/bin/sh", program);
    // The identifier and team are those in `requirement`, so the copy meets it.
    EXPECT_TRUE(platform::sign_file(program, "gui", "TEAM"));
  }
  // With nothing after the script, $0 is the program's own path and $# is 0; `: >` creates the
  // trace file without writing to it.
  auto spawn(std::string of, std::string required = requirement) const {
    return spawn_verified(std::move(of), {"-c", "echo $0 $#; : >" + trace}, std::move(required));
  }
  bool has_run() const { return fs::exists(trace); }

  // Comes first because members are initialized in order, and both paths below must resolve under
  // it.
  platform::TemporaryRoot root;
  std::string program = platform::resolve("/program");
  std::string trace = platform::resolve("/trace");
};

ASYNC_TEST_ON_THREADS(VerifiedSpawn, RunsTheInstalledProgram) {
  Installed installed;
  auto child = co_await installed.spawn(installed.program);
  CO_ASSERT(child);
  auto report = co_await child->wait();
  CO_ASSERT(report);
  EXPECT_TRUE(report->status.success());
  EXPECT_EQ(report->output, installed.program + " 0\n");
  EXPECT_TRUE(installed.has_run());
}

ASYNC_TEST_ON_THREADS(VerifiedSpawn, KillsAnythingElseBeforeItRuns) {
  Installed installed;
  std::string tampered = platform::resolve("/tampered");
  fs::copy_file(installed.program, tampered);
  // One more byte at the end is enough to fail the check.
  std::ofstream(tampered, std::ios::app) << '\0';

  auto changed = co_await installed.spawn(tampered);
  CO_ASSERT(!changed);
  EXPECT_EQ(changed.error().kind, Kind::code_signature);
  EXPECT_THAT(changed.error().to_text(),
              MatchesRegex("spawned code failed code-signing validation: process [0-9]+ does not "
                           "satisfy its code requirement: the code is not signed, .*"));

  // The file is the intact one, signed as "gui"; only the requirement asks for another identifier.
  auto foreign = co_await installed.spawn(installed.program, R"(identifier "another")");
  CO_ASSERT(!foreign);
  EXPECT_THAT(foreign.error().to_text(), EndsWith("the code is signed as another program"));

  auto unclear = co_await installed.spawn(installed.program, "anchor \"x\"");
  CO_ASSERT(!unclear);
  EXPECT_EQ(unclear.error().source.message(), R"(invalid code requirement "anchor \"x\"")");

  auto missing = co_await installed.spawn("/nowhere");
  CO_ASSERT(!missing);
  EXPECT_EQ(missing.error().to_text(),
            "failed to spawn verified process: No such file or directory (os error 2)");
  EXPECT_FALSE(installed.has_run());
}

}  // namespace
}  // namespace child_process
