#pragma once

#include <variant>

#include "async/channel.h"
#include "async/oneshot.h"
#include "async/task.h"
#include "async/watch.h"
#include "network_info/changes.h"
#include "system_dns/dns_settings.h"

namespace system_dns {

using NetworkInfoReceiver = async::WatchReceiver<network_info::NetworkInfo>;

// The handle on the task that keeps the system's resolvers pointed at the daemon, against other
// programs and through changes of the network; it also looks every 30 seconds by itself. Dropping
// the handle has the task put the user's settings back, without waiting for that.
class DnsEnforcer {
 public:
  // Completes when `snapshots` show the settings in place. After a failure nothing is changed.
  static async::Task<std::expected<DnsEnforcer, DnsRecoveryError>> start(
      NetworkInfoReceiver snapshots, std::vector<std::string> search_domains);

  // Never waits. If another request is queued, the next periodic check handles this one.
  void reapply(network_info::NetworkChanges changes) const;

  // Completes when the user's settings are back, or after four seconds.
  async::Task<> teardown() &&;

 private:
  using Teardown = async::OneshotSender<std::monostate>;
  using Request = std::variant<network_info::NetworkChanges, Teardown>;
  class EnforcerTask;

  explicit DnsEnforcer(async::Sender<Request> requests) : requests_(std::move(requests)) {}
  static async::Task<> await_restore(async::Sender<Request> requests);

  async::Sender<Request> requests_;
};

}  // namespace system_dns
