/*
 * Handlers report their start through a channel to a detached task, which does the logging and so
 * works while a handler is waiting. The guard and the task share a cancellation token: when the
 * guard goes, the task's wait ends. The task follows one arm at a time, in the order of arrival.
 * It ends when the channel has no sender left.
 */
#include "supervision/select_watcher.h"

#include "async/select.h"
#include "async/spawn.h"
#include "events/log.h"
#include "events/repetition.h"

namespace supervision {

using async::Instant;

SelectArmWatcher SelectArmWatcher::start(std::string name, async::Duration deadline) {
  auto [sender, receiver] = async::unbounded_channel<ArmContext>();
  async::spawn("select arm watcher", run(std::move(name), deadline, std::move(receiver))).detach();
  return SelectArmWatcher(std::move(sender));
}

SelectArmWatcherGuard SelectArmWatcher::in_branch(std::string_view arm) const {
  async::CancellationToken finished;
  // The start is taken here, so a delay until the task gets to it does not shorten `elapsed`.
  arms_.send(ArmContext{std::string(arm), async::now(), finished, events::is_muted()});
  return SelectArmWatcherGuard(finished);
}

async::Task<> SelectArmWatcher::run(std::string name, async::Duration deadline,
                                    async::Receiver<ArmContext> arms) {
  while (auto context = co_await arms.receive()) {
    const auto& [arm, start, finished, is_muted] = *context;
    LOG_TRACE("Entering: [{}]", name).with("arm", arm);
    // The first tick is due one deadline after the handler's start, not after the task heard of
    // it.
    async::Interval overdue(start + deadline, deadline, async::MissedTicks::delay);
    bool is_running = true;
    while (is_running) {
      is_running = co_await async::select(async::on(finished.cancelled(), [] { return false; }),
                                          async::on(overdue.tick(), [](Instant) { return true; }));
      async::Duration elapsed = async::now() - start;
      if (is_running) {
        LOG_DEBUG("Running past deadline: [{}]", name)
            .with("arm", arm)
            .with("deadline", deadline)
            .with("elapsed", elapsed);
      } else {
        // Applies the muting noted in in_branch to the exit line; the lines about passed deadlines
        // are logged outside this scope.
        auto scope = events::mute(is_muted);
        LOG_DEBUG("Exiting: [{}]", name).with("arm", arm).with("elapsed", elapsed);
      }
    }
  }
  LOG_DEBUG("Stopping arm watcher for [{}]", name);
}

}  // namespace supervision
