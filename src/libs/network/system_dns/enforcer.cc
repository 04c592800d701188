/*
 * Keeps the system's DNS settings in place from one long-lived task. start() waits for ownership,
 * writes the settings, retries until a snapshot shows them, and then hands the state to a detached
 * loop. The handle reaches that loop through a channel of one slot: reapply() drops its request
 * when the slot is taken, teardown() queues one and waits for the reply, and closing the channel
 * means the same without a reply. Blocking calls share Applied with the task, so the state lasts
 * until the later of them ends.
 */
#include "system_dns/enforcer.h"

#include "async/blocking.h"
#include "async/select.h"
#include "async/spawn.h"
#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "network_info/collect.h"
#include "stats/recorder.h"

namespace system_dns {

namespace {

using namespace std::chrono_literals;
using async::Task;
using network_info::NetworkInfo;
using Outcome = std::expected<void, DnsRecoveryError>;

constexpr async::Duration restore_wait = 4s;
constexpr async::Duration reconcile_period = 30s;
constexpr int most_attempts = 5;

// Held from before a connection's first write until its restore has ended, so that the next
// connection does not take the daemon's own addresses for the user's.
async::Semaphore& os_dns_ownership() {
  // Never destroyed, so a permit given back while the process exits still finds it.
  static auto& ownership = *new async::Semaphore(1);
  return ownership;
}

// Shared with the blocking call under way: if the task is aborted meanwhile, the settings are still
// reverted after that call, and before the permit is given back.
struct Applied {
  // Must stay the first member: members are destroyed in reverse order, so `settings` reverts the
  // system before the permit is released.
  std::optional<async::Semaphore::Permit> ownership;  // none when the wait for it was given up
  std::vector<std::string> search_domains;
  std::optional<DnsSettings> settings;

  Outcome create(const NetworkInfo& info) {
    settings.emplace(TRY(DnsSettings::create(info, search_domains)));
    return {};
  }
  bool update(const NetworkInfo& info) {
    if (!settings) return false;
    auto updated = std::move(*settings).update(info, search_domains);
    // update() has used up the old object. After a failure this stays empty, and
    // try_to_reapply_dns() goes on to create().
    settings.reset();
    if (updated) settings.emplace(std::move(*updated));
    return updated.has_value();
  }
  void back_up() {
    if (settings) settings->back_up();
  }
};

// Both checks are needed. If en0 lists our address and en1 lists nothing, the joint list passes,
// and only all_services_resolve_here() notices en1.
Task<bool> is_in_place(NetworkInfo info) {
  if (info.should_reapply(network_info::advertised_dns_targets)) co_return false;
  if (co_await async::blocking([info] { return all_services_resolve_here(info); })) co_return true;
  LOG_WARN("A network service in use does not resolve through the daemon");
  co_return false;
}

void record_duration(const char* status, async::Instant start) {
  auto taken = std::chrono::floor<std::chrono::milliseconds>(async::now() - start);
  stats::StatisticsRecorder::histogram_with_labels("apply_dns_duration_ms", "connection_status",
                                                   {{"status", status}})
      .record(static_cast<double>(taken.count()));
}

}  // namespace

// Three levels try again. try_to_reapply_dns() writes once: it updates the settings, and creates
// them anew where that fails. apply_with_retries() does so until the system shows them, at the
// start of a connection. After that, on_tick() and reapply() look whether they are still there.
class DnsEnforcer::EnforcerTask {
 public:
  explicit EnforcerTask(std::shared_ptr<Applied> applied) : applied_(std::move(applied)) {}

  Task<Outcome> create(NetworkInfo info) {
    co_return co_await async::blocking(
        [applied = applied_, info] { return applied->create(info); });
  }

  // Waits until the system shows the settings, and writes them again while it does not.
  Task<bool> apply_with_retries(NetworkInfoReceiver snapshots) {
    if (co_await is_in_place(snapshots.latest())) {
      LOG_INFO("DNS settings already applied");
      co_return true;
    }
    async::Instant start = async::now();
    async::Duration delay = 100ms;
    // The waits are 100, 275, 625, 1325 and 2725 ms, together 5050 ms when no new snapshot cuts
    // them short.
    for (int number = 1; number <= most_attempts; ++number, delay = 2 * delay + 75ms) {
      std::string attempt = std::to_string(number) + "/" + std::to_string(most_attempts);
      LOG_INFO("Attempting to apply DNS settings").with("attempt", attempt);
      if (auto written = co_await try_to_reapply_dns(snapshots.value()); !written) {
        LOG_ERROR("Failed to set valid Setup DNS servers. Retrying...")
            .with("e", written.error())
            .with("attempt", attempt);
      }
      // A new snapshot and a timeout lead to the same check, so the result is dropped.
      std::ignore = co_await async::timeout(delay, snapshots.changed());
      if (co_await is_in_place(snapshots.latest())) {
        record_duration("success", start);
        LOG_INFO("DNS settings successfully applied");
        co_return true;
      }
    }
    record_duration("failed", start);
    LOG_ERROR("Aborting tunnel startup after failing to set valid Setup DNS servers.");
    co_return false;
  }

  Task<> restore() {
    // The destructor of the settings does the reverting, on a thread that may block. The permit
    // stays in Applied and is not released here.
    co_await async::blocking([applied = applied_] { applied->settings.reset(); });
  }

  // Takes itself by value, because the detached loop has no other owner. Requests and ticks are
  // handled one at a time in this loop, so their writes do not overlap.
  static Task<> run(EnforcerTask self, async::Receiver<Request> requests) {
    async::Interval ticks(async::after(reconcile_period), reconcile_period,
                          async::MissedTicks::delay);
    while (!self.ended_) {
      co_await select(
          on(requests.receive(), [&](auto request) { return self.on_request(std::move(request)); }),
          on(ticks.tick(), [&](async::Instant) { return self.on_tick(); }));
    }
  }

 private:
  Task<> on_request(std::optional<Request> request) {
    // No request means that the handle is gone; that ends the loop like a Teardown but leaves
    // nobody to answer.
    if (auto* changes = request ? std::get_if<network_info::NetworkChanges>(&*request) : nullptr) {
      co_return co_await reapply(std::move(*changes));
    }
    co_await restore();
    ended_ = true;
    // Sent only after the restore, since await_restore() takes it as the sign that the settings
    // are back.
    if (request) std::get<Teardown>(*request).send({});
  }

  Task<> on_tick() {
    // Comes before the check, since a backup that failed earlier must be tried again even when the
    // settings are in place.
    co_await async::blocking([applied = applied_] { applied->back_up(); });
    auto fresh = co_await network_info::collect_off_thread();
    if (fresh) co_return co_await reapply({.to = std::move(*fresh)});
    LOG_WARN("Failed to collect network info to reconcile DNS").with("err", fresh.error());
  }

  Task<> reapply(network_info::NetworkChanges changes) {
    if (co_await is_in_place(changes.to)) co_return;
    LOG_WARN("Reapplying DNS settings. Is something else fighting us?")
        .with("changes", changes)
        .with("new_info.setup_dns", changes.to.setup_dns);
    if (auto written = co_await try_to_reapply_dns(changes.to); !written) {
      LOG_WARN("Failed to reapply DNS settings").with("err", written.error());
      co_return;
    }
    auto after = co_await network_info::collect_off_thread();
    LOG_DEBUG("Network info after reapplying DNS settings")
        .with("after_reapply_info", after ? after->to_line() : after.error().to_text());
  }

  Task<Outcome> try_to_reapply_dns(NetworkInfo info) {
    if (co_await async::blocking([applied = applied_, info] { return applied->update(info); })) {
      co_return {};
    }
    // The reason of a failed create() is dropped; the caller gets FailedToSetDns after the third.
    for (int tries = 0; tries < 3; ++tries) {
      if (co_await create(info)) co_return {};
      co_await async::sleep(3ms);
    }
    co_return std::unexpected(DnsRecoveryError::FailedToSetDns);
  }

  std::shared_ptr<Applied> applied_;
  bool ended_ = false;
};

Task<std::expected<DnsEnforcer, DnsRecoveryError>> DnsEnforcer::start(
    NetworkInfoReceiver snapshots, std::vector<std::string> search_domains) {
  auto applied = std::make_shared<Applied>(Applied{.search_domains = std::move(search_domains)});
  if (auto permit = co_await async::timeout(restore_wait, os_dns_ownership().acquire())) {
    applied->ownership = std::move(*permit);
  } else {
    LOG_WARN("Applying DNS settings while an earlier restore is still in flight")
        .with("RESTORE_WAIT", restore_wait);
  }
  // Read after the wait for the permit, because a newer snapshot may have come in while an earlier
  // connection was restoring.
  NetworkInfo snapshot = snapshots.value();
  LOG_DEBUG("Initializing DNS restore settings")
      .with("snapshot.v4_ifaces", snapshot.v4_ifaces)
      .with("snapshot.v6_ifaces", snapshot.v6_ifaces);

  EnforcerTask task(std::move(applied));
  CO_TRY(co_await task.create(std::move(snapshot)));
  if (!co_await task.apply_with_retries(std::move(snapshots))) {
    // Awaited so that the user's settings are back before the caller hears of the failure.
    co_await task.restore();
    co_return std::unexpected(DnsRecoveryError::FailedToSetDns);
  }
  auto [sender, receiver] = async::channel<Request>(1);
  async::spawn("DNS enforcer", EnforcerTask::run(std::move(task), std::move(receiver))).detach();
  co_return DnsEnforcer(std::move(sender));
}

void DnsEnforcer::reapply(network_info::NetworkChanges changes) const {
  if (requests_.try_send(Request(std::move(changes))) != async::TrySend::sent) {
    LOG_DEBUG("DNS enforcer busy or gone, skipping reapply");
  }
}

// Hands the sender over by value, so the coroutine does not depend on this expiring object.
Task<> DnsEnforcer::teardown() && { return await_restore(std::move(requests_)); }

Task<> DnsEnforcer::await_restore(async::Sender<Request> requests) {
  // One deadline covers both steps: 3 s spent on queueing leave 1 s for the reply. After a timeout
  // the sender is dropped, which still makes the loop restore.
  async::Instant deadline = async::after(restore_wait);
  auto [reply, restored] = async::oneshot<std::monostate>();
  if (!co_await async::timeout_at(deadline, requests.send(std::move(reply))) ||
      !co_await async::timeout_at(deadline, restored.receive())) {
    LOG_WARN("Timed out waiting for DNS settings to be restored")
        .with("RESTORE_WAIT", restore_wait);
  }
}

}  // namespace system_dns
