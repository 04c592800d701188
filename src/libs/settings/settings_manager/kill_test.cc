// A process that is killed while its settings change.

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "async/runtime.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "settings_manager/layer_file.h"
#include "settings_manager/mutators.h"
#include "settings_manager/settings_manager.h"

namespace settings_manager {
namespace {

// Preferences that fill several pages, and tell by every part which ones they are.
settings::UserOverrides preferences(int number) {
  settings::UserOverrides user{.version = settings::UserOverridesVersion(),
                               .gateway_id = std::to_string(number),
                               .fallback_domains = {{}}};
  // Each entry carries the number, so a file that mixes two versions or ends early equals neither
  // of them.
  for (int i = 0; i < 1000; ++i) {
    user.fallback_domains->push_back({std::to_string(number) + ".example", {}, {}});
  }
  return user;
}

// Tells through the pipe which change was answered.
async::Task<> change_forever(int pipe) {
  auto manager = co_await VaylSettingsManager::start({});
  for (int number = 1;; ++number) {
    auto answer = co_await manager.update_user_prefs_with([number](settings::UserOverrides& user) {
      user = preferences(number);
      return MutateResult::Applied;
    });
    // _exit() ends the forked child without running what the test program has registered for its
    // own end. The parent then finds the pipe closed.
    if (!answer || write(pipe, &number, sizeof(number)) != sizeof(number)) _exit(1);
  }
}

TEST(LayerFiles, AreWholeAfterTheProcessWasKilled) {
  for (int round = 1; round <= 10; ++round) {
    platform::TemporaryRoot root;
    ASSERT_TRUE(paths::create_data_dir());
    int pipe[2];
    ASSERT_EQ(::pipe(pipe), 0);
    auto child = fork();
    // The child does not get past this line, as change_forever() has no way to return. The runtime
    // is made after the fork because a fork takes along only the calling thread.
    if (child == 0) async::Runtime({.threads = 2}).block_on(change_forever(pipe[1]));
    // If the parent kept this end open, its last loop of reads would wait forever instead of
    // seeing the end of the pipe.
    close(pipe[1]);

    int answered = 0;
    while (answered < 1 && read(pipe[0], &answered, sizeof(answered)) > 0) {
    }
    // From 0.5 ms in the first round to 5 ms in the tenth, so that the kill hits different moments
    // of a change.
    usleep(static_cast<unsigned>(round * 500));
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    // What the child wrote before its death is still in the pipe; the last number is the change
    // answered last.
    while (read(pipe[0], &answered, sizeof(answered)) > 0) {
    }
    close(pipe[0]);

    ASSERT_GE(answered, 1);
    auto user = async::Runtime({.threads = 1})
                    .block_on(load<settings::UserOverrides>(user_overrides_file))
                    .layer;
    int stored = std::atoi(user.gateway_id.value_or("").c_str());
    EXPECT_EQ(user, preferences(stored));
    // The child may die after storing a change and before reporting it. With 7 answered, the file
    // holds 7 or 8.
    EXPECT_TRUE(stored == answered || stored == answered + 1) << stored << " after " << answered;
  }
}

}  // namespace
}  // namespace settings_manager
