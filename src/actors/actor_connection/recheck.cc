#include "actor_connection/recheck.h"

#include "events/log.h"

namespace actor_connection {

using async::Task;
using namespace std::chrono_literals;

namespace {

// A check takes this long where nothing answers. The next attempt waits no longer for it.
constexpr async::Duration longest_check = 10s;

// Each check opens the firewall and asks a dozen hosts. Nobody waits for a connection that has been
// away for longer than this.
constexpr async::Duration frequent_checks = 10min;
constexpr async::Duration between_frequent_checks = 5s, between_rare_checks = 30s;

Task<ConnectivityRecheck::Result> check(std::shared_ptr<ConnectionHost> host,
                                        network_info::NetworkInfo network,
                                        std::optional<firewall::FirewallCommander> firewall) {
  std::optional<firewall::CaptiveLock> lock;
  if (firewall) {
    LOG_DEBUG("Acquiring captive portal firewall lock");
    lock = co_await firewall::CaptiveLock::allow_captive_detection(*firewall);
  }
  co_return co_await host->check_connectivity(std::move(network));
}

}  // namespace

void ConnectivityRecheck::arm(async::Duration delay) {
  deadline_ = async::after(delay);
  attempt_at_ = async::after(delay + longest_check);
}

async::Duration ConnectivityRecheck::between_checks() const {
  return async::now() < often_until_ ? between_frequent_checks : between_rare_checks;
}

void ConnectivityRecheck::arm_after_failure(async::Duration delay) {
  if (often_until_ == async::never) often_until_ = async::after(frequent_checks);
  arm(std::max(delay, pauses_.next().value()));
  // Where the network was at fault, its recovery has to be noticed soon.
  if (!network_works_) deadline_ = async::after(std::max(delay, between_checks()));
}

void ConnectivityRecheck::arm_check_only(async::Duration delay) {
  deadline_ = async::after(delay);
  attempt_at_ = async::never;
}

void ConnectivityRecheck::begin_anew() {
  pauses_ = backoff::Delays(after_failures);
  often_until_ = async::never;
  network_works_ = false;
}

void ConnectivityRecheck::spawn(std::shared_ptr<ConnectionHost> host,
                                network_info::NetworkInfo network,
                                std::optional<firewall::FirewallCommander> firewall) {
  if (task_) {
    LOG_WARN("Tried to spawn a connectivity recheck while one was already running");
    return;
  }
  deadline_ = async::never;
  task_ = async::spawn("connectivity recheck",
                       check(std::move(host), std::move(network), std::move(firewall)));
}

bool ConnectivityRecheck::finish(const Outcome& outcome) {
  task_ = {};
  deadline_ = async::never;
  network_works_ = outcome && !outcome->verdict;
  if (outcome) return outcome->should_reconnect();
  LOG_WARN("Connectivity recheck task did not complete").with("err", outcome.error());
  return false;
}

Task<> ConnectivityRecheck::cancel() {
  if (!task_) co_return;
  task_.abort();
  Outcome outcome = co_await task_.wait();
  task_ = {};
  if (!outcome && !outcome.error().aborted)
    LOG_WARN("Connectivity recheck task failed during cancellation").with("error", outcome.error());
}

}  // namespace actor_connection
