/*
 * Runs the firewall as one task that alone owns the configuration, the wanted state and the loaded
 * rules. Transactions arrive through a channel; the loop takes those that wait as one batch, folds
 * their changes into the configuration and the wish, then brings the packet filter in line once
 * and sends the same answer to the whole batch. When the channel closes, the rules are unloaded.
 */
#include "firewall/engine.h"

#include <algorithm>

#include "async/time.h"
#include "events/log.h"
#include "events/repetition.h"
#include "firewall/ruleset.h"
#include "firewall/ruleset_manager.h"
#include "stats/recorder.h"

namespace firewall {

namespace {

// The wanted state of the rules, whatever a failed load has left them as.
//
//               Start      Stop      EnterCaptiveLogin   LeaveCaptiveLogin
//   unloaded    loaded     unloaded  unloaded            unloaded
//   loaded      loaded     unloaded  set_aside           loaded
//   set_aside   set_aside  unloaded  set_aside           loaded
enum class Wish { unloaded, loaded, set_aside };

Wish after(Wish wish, EngineChange change) {
  if (change == EngineChange::Stop) return Wish::unloaded;
  if (change == EngineChange::Start) return wish == Wish::set_aside ? wish : Wish::loaded;
  // Only the two captive changes are left here, and neither may load rules that nobody has
  // started.
  if (wish == Wish::unloaded) return Wish::unloaded;
  return change == EngineChange::EnterCaptiveLogin ? Wish::set_aside : Wish::loaded;
}

class RunLoop {
 public:
  explicit RunLoop(std::unique_ptr<packet_filter::Control> control) : filter_(std::move(control)) {}

  async::Task<> run(async::Receiver<FirewallTransaction> queue) {
    LOG_INFO("Firewall engine running");
    while (auto first = co_await queue.receive()) {
      std::vector<FirewallTransaction> batch;
      batch.push_back(std::move(*first));
      while (auto next = queue.try_receive()) batch.push_back(std::move(*next));

      co_await handle(std::move(batch));
    }
    co_await filter_.unload_ruleset();
    LOG_INFO("Firewall engine terminated");
  }

 private:
  // Taking in the whole batch must come before acting, as acting reads only the resulting
  // configuration and wish. A batch of {Start, Stop} thus never loads anything.
  async::Task<> handle(std::vector<FirewallTransaction> batch) {
    // One transaction that is not muted is enough to have the batch logged.
    auto scope = events::mute(std::ranges::all_of(batch, &FirewallTransaction::is_muted));
    auto answer = co_await act(take_in(batch));
    for (FirewallTransaction& transaction : batch) transaction.reply.send(answer);
  }

  // Applies the batch to the configuration and the wish. Returns the batch's last change of the
  // engine.
  std::optional<EngineChange> take_in(const std::vector<FirewallTransaction>& batch) {
    std::optional<EngineChange> last;
    for (const FirewallTransaction& transaction : batch) {
      for (const auto& change : transaction.changes.of_configuration) change(config_);
      for (EngineChange change : transaction.changes.of_engine) {
        wish_ = after(wish_, change);
        last = change;
      }
    }
    return last;
  }

  // A batch without any engine change still loads when the wish is `loaded`; that is how changes
  // of mere configuration, and those of an earlier failed load, get into force.
  async::Task<Result<FirewallState>> act(std::optional<EngineChange> last) {
    bool after_login = last == EngineChange::LeaveCaptiveLogin;
    if (wish_ == Wish::loaded) {
      if (after_login) LOG_DEBUG("Re-loading firewall after captive override");
      co_return co_await load();
    }
    // Entering a login with a firewall that was never started leaves the wish `unloaded`, so the
    // last change is asked for as well.
    if (wish_ == Wish::set_aside || last == EngineChange::EnterCaptiveLogin) {
      if (filter_.ruleset_loaded()) LOG_INFO("Firewall stopping for captive login");
      co_await filter_.unload_ruleset();
      LOG_INFO("Firewall stopped for captive login");
    } else if (after_login && !filter_.ruleset_loaded()) {
      LOG_DEBUG("Not re-loading firewall after captive override due to unloaded firewall");
    } else {
      if (filter_.ruleset_loaded()) LOG_INFO("Firewall stopping");
      co_await filter_.unload_ruleset();
      LOG_INFO("Firewall unloaded");
    }
    co_return FirewallState::Disabled;
  }

  async::Task<Result<FirewallState>> load() {
    if (!filter_.ruleset_loaded()) LOG_INFO("Firewall starting");
    async::Instant start = async::now();
    // The rules are built anew from the whole configuration, so one load makes up for failed ones
    // before it.
    auto rules = build_rules(config_);
    LOG_TRACE("Firewall ruleset").with("finalized", rules);
    auto loaded = co_await filter_.apply_ruleset(std::move(rules));
    if (!loaded) LOG_WARN("fw.apply_config_changes failed").with("e", loaded.error().to_debug());
    auto taken = std::chrono::floor<std::chrono::milliseconds>(async::now() - start);
    stats::StatisticsRecorder::histogram("fw_avg_ms", "firewall")
        .record(static_cast<double>(taken.count()));
    // The wish stays `loaded` after a failure, so the next transaction tries again.
    if (!loaded) co_return std::unexpected(loaded.error());
    co_return FirewallState::Enabled;
  }

  FirewallConfiguration config_;  // with the changes of failed loads too
  Wish wish_ = Wish::unloaded;
  RulesetManager filter_;
};

// The loop lives in the coroutine's frame, so dropping the task destroys the ruleset manager with
// it. Both parameters are taken by value because they must outlive the call that made the task.
async::Task<> run_engine(std::unique_ptr<packet_filter::Control> control,
                         async::Receiver<FirewallTransaction> queue) {
  RunLoop loop(std::move(control));
  co_await loop.run(std::move(queue));
}

}  // namespace

std::optional<FirewallEngine> FirewallEngine::create() {
  auto control = packet_filter::open();
  if (!control) {
    LOG_ERROR("Failed to start the packet-filter control: {}", control.error());
    return std::nullopt;
  }
  return create(std::move(*control));
}

FirewallEngine FirewallEngine::create(std::unique_ptr<packet_filter::Control> control) {
  auto [sender, receiver] = async::unbounded_channel<FirewallTransaction>();
  return {FirewallCommander(std::move(sender)),
          run_engine(std::move(control), std::move(receiver))};
}

}  // namespace firewall
