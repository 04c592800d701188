// The daemon, its settings files and its log, as an administrator sees them.

#include <gmock/gmock.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include "async/child.h"
#include "async/testing.h"
#include "async/time.h"
#include "fs/atomic_write.h"
#include "fs/file.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "platform/processes.h"
#include "platform/temporary_root.h"

namespace vayl_svc {
namespace {

using namespace std::chrono_literals;

// Replaces the file in one step, so the daemon cannot read half of it. The address goes into the
// markup as it is and must not contain characters that need escaping there.
void write_policy(std::string_view support_url) {
  EXPECT_TRUE(fs::atomic_write_with(paths::mdm_path_override(),
                                    "<dict><key>mdm_file_debounce_secs</key><integer>1</integer>"
                                    "<key>support_url</key><string>" +
                                        std::string(support_url) + "</string></dict>"));
}

async::Task<bool> log_says(std::string text) {
  // Gives up after 300 pauses of 100 ms, about 30 s. A log that cannot be read yet counts as one
  // without the text. The search covers the whole file, so a text from an earlier step would match
  // at once.
  for (int i = 0; i < 300; ++i) {
    auto log = fs::read_to_string_nofollow(paths::app_log_path());
    if (log && log->contains(text)) co_return true;
    co_await async::sleep(100ms);
  }
  co_return false;
}

ASYNC_TEST_ON_THREADS(VaylSvc, NamesChangedSettingsAndTheirSourcesInItsLog) {
  platform::TemporaryRoot root;
  EXPECT_TRUE(paths::create_data_dir());
  EXPECT_TRUE(fs::atomic_write_with(paths::app_settings_path(), R"({"gateway_id": "mine"})"));
  write_policy("https://old.example");

  std::filesystem::path test = platform::executable_path(getpid())->value();
  auto daemon = async::Child::start({.program = test.parent_path() / "../../../vayl-svc",
                                     .environment = {"PLATFORM_ROOT=" + platform::root()}});
  CO_ASSERT(daemon);
  EXPECT_TRUE(co_await log_says("(user set)\tResolve via: mine"));
  EXPECT_TRUE(co_await log_says("(local policy)\tSupport URL: https://old.example"));
  // Only after the old address is in the log. Otherwise the daemon could start with the new one
  // and would have no change to report.
  write_policy("https://new.example");
  EXPECT_TRUE(co_await log_says(R"(support_url: "https://old.example"->"https://new.example")"));
  EXPECT_TRUE(co_await log_says("(local policy)\tSupport URL: https://new.example"));

  EXPECT_TRUE(daemon->signal(SIGTERM));
  auto status = co_await async::timeout(10s, daemon->wait());
  // The first check is for the time limit, the second for the wait itself.
  CO_ASSERT(status && *status);
  EXPECT_EQ((*status)->code(), 0);
}

}  // namespace
}  // namespace vayl_svc
