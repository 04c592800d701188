#include "actor_connection/recheck.h"

#include "events/log.h"

namespace actor_connection {

using async::Task;

namespace {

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

void ConnectivityRecheck::spawn(std::shared_ptr<ConnectionHost> host,
                                network_info::NetworkInfo network,
                                std::optional<firewall::FirewallCommander> firewall) {
  if (task_) {
    LOG_WARN("Tried to spawn a connectivity recheck while one was already running");
    return;
  }
  disarm();
  task_ = async::spawn("connectivity recheck",
                       check(std::move(host), std::move(network), std::move(firewall)));
}

bool ConnectivityRecheck::finish(const Outcome& outcome) {
  task_ = {};
  disarm();
  if (!outcome) {
    LOG_WARN("Connectivity recheck task did not complete").with("err", outcome.error());
    return false;
  }
  if (!outcome->should_reconnect()) return false;
  LOG_DEBUG("Reconnecting on successful connectivity check or captive portal detection")
      .with("connectivity_check", *outcome);
  return true;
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
