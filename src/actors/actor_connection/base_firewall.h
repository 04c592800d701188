#pragma once

#include <optional>

#include "actor_connection/policy.h"
#include "firewall/captive_lock.h"
#include "split_tunnel/cache.h"

namespace actor_connection {

// The rules that are in force before, between and beneath connections, which add their own to them.
// Each operation is one transaction, so there is no moment between the old rules and the new. For
// the run loop only, one operation at a time.
class BaseFirewall {
 public:
  explicit BaseFirewall(firewall::FirewallCommander commander) : commander_(std::move(commander)) {}

  // Whether the rules that a connection has added stay.
  enum class ConnectionRules : bool { Keep, Reset };

  struct Wanted {
    Situation situation;
    std::vector<ip::Address> api_ips;
    // The split tunnel's exceptions while there is no connection whose routing plan would add them.
    std::optional<split_tunnel::DynamicSplitTunnelCache> fallback_split;
  };
  async::Task<firewall::Result<>> switch_on(Wanted wanted, ConnectionRules rules);
  async::Task<firewall::Result<>> switch_off(ConnectionRules rules);
  // Removes the rules that connections and portal detection have added, and no others.
  async::Task<firewall::Result<>> reset();

  bool is_on() const { return is_on_; }

  // These two do not wait for the engine.
  void allow_non_primary_interfaces(const network_info::NetworkInfo& network) const;
  // Closes the window in which the system could look for a portal and ask any resolver.
  void on_network_found() const;

  // Whether the exception is held with which the system can look for a captive portal.
  bool holds_captive_lock() const { return captive_lock_.has_value(); }
  std::optional<firewall::CaptiveLock> take_captive_lock() {
    return std::exchange(captive_lock_, std::nullopt);
  }

  const firewall::FirewallCommander& commander() const { return commander_; }

 private:
  // Commits the rules, and with them the end of the exception for portal detection if it is held.
  async::Task<firewall::Result<>> commit_and_end_detection(
      firewall::FirewallTransactionBuilder rules);

  firewall::FirewallCommander commander_;
  bool is_on_ = false;
  std::optional<firewall::CaptiveLock> captive_lock_;
};

}  // namespace actor_connection
