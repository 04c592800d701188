#include "actor_managed_deployment/updater_job.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "async/testing.h"
#include "fs/file.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace actor_managed_deployment {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// With a launchctl that writes down its commands and fails as it is told: "bootout 3".
struct System {
  explicit System(const std::string& list = "{Label = a; KeepAlive = x;}") {
    for (const char* folder : {"/bin", "/Library/LaunchDaemons"})
      std::filesystem::create_directories(platform::resolve(folder));
    std::ofstream(platform::resolve("/bin/launchctl")) << R"(#!/bin/sh
echo "$1" >>"$PLATFORM_ROOT/commands"
exit $(sed -n "s/^$1 //p" "$PLATFORM_ROOT/failures"))";
    std::filesystem::permissions(platform::resolve("/bin/launchctl"), std::filesystem::perms(0755));
    std::ofstream(path) << list;
    fail("");
  }
  void fail(const std::string& command_and_status) const {
    std::ofstream(platform::resolve("/failures")) << command_and_status << '\n';
  }
  static std::string take(const std::string& file) {
    auto text = fs::read_to_string_nofollow(platform::resolve(file)).value_or("");
    std::filesystem::remove(platform::resolve("/commands"));
    return text;
  }
  bool is_armed() const {
    const std::string list = fs::read_to_string_nofollow(path).value();
    EXPECT_THAT(list, HasSubstr("<key>Label</key>\n\t<string>a</string>"));
    EXPECT_EQ(list.contains("<key>RunAtLoad</key>\n\t<true/>"),
              list.contains("<key>KeepAlive</key>\n\t<true/>"));
    return list.contains("<true/>");
  }

  platform::TemporaryRoot root;
  const std::string path =
      platform::resolve("/Library/LaunchDaemons/com.quorvane.vayl.updater.plist");
  const UpdaterJob job = updater_job();
};

ASYNC_TEST_ON_THREADS(UpdaterJob, IsArmedAndLaidToRest) {
  System system;
  system.fail("bootout 3");  // not loaded
  EXPECT_TRUE(co_await system.job.activate());
  EXPECT_EQ(system.take("/commands"), "bootout\nbootstrap\nkickstart\n");
  EXPECT_TRUE(system.is_armed());
  EXPECT_TRUE(co_await system.job.deactivate());
  EXPECT_EQ(system.take("/commands"), "bootout\n");
  EXPECT_FALSE(system.is_armed());

  EXPECT_TRUE(co_await system.job.resume());
  EXPECT_EQ(system.take("/commands"), "bootout\nbootstrap\nkickstart\n");

  system.fail("bootout 5");
  EXPECT_THAT((co_await system.job.deactivate()).error().to_text(),
              StartsWith("failed to unload updater launchd job: 'launchctl bootout "
                         "system/com.quorvane.vayl.updater' failed with exit status: 5"));
}

ASYNC_TEST_ON_THREADS(UpdaterJob, IsDormantAgainWhenItCannotStart) {
  System system;
  for (auto [failure, text] : {std::pair("bootstrap 5", "failed to load updater launchd job"),
                               std::pair("kickstart 1", "failed to start updater launchd job")}) {
    system.fail(failure);
    EXPECT_THAT((co_await system.job.activate()).error().to_text(), StartsWith(text));
    EXPECT_THAT(system.take("/commands"), testing::EndsWith("bootout\n"));
    EXPECT_FALSE(system.is_armed());
  }
}

ASYNC_TEST_ON_THREADS(UpdaterJob, IsLeftAloneWhenItsListIsNone) {
  System system("(a, b)");
  EXPECT_EQ((co_await system.job.activate()).error().to_text(),
            "failed to arm updater launchd plist: updater plist root is not a dictionary");
  EXPECT_EQ(system.take("/commands"), "bootout\n");
}

}  // namespace
}  // namespace actor_managed_deployment
