#pragma once

#include <map>
#include <mutex>

#include "split_tunnel/update_coordinator.h"

namespace split_tunnel {

// Addresses of a DNS answer, and the names by which they were found: the one that has them, and
// those that have led to it.
struct AnsweredHost {
  std::vector<std::string> names;  // at least one
  std::vector<ip::Address> addresses;
};

// The host names of a split tunnel. "*.example.org" is every name below that domain, "*example.org"
// every name that ends so.
class HostMatcher {
 public:
  explicit HostMatcher(const settings::SplitConfig& config);

  bool matches(const std::string& normalized_name) const;

 private:
  void add(std::string_view entry);

  std::set<std::string> exact_names_;
  std::vector<std::string> suffixes_;
  std::set<std::string> never_names_;
};

// Learns the addresses of the split tunnel's hosts from the answers that pass the DNS proxy, and
// has each routed once. Lives as long as one connection; for any thread.
class DnsSplitTracker {
 public:
  // The cache's addresses are routed already. No answer moves one of the `fixed` addresses or
  // changes its firewall rules: it could else take the edge into its own tunnel.
  DnsSplitTracker(const settings::SplitConfig& config, DynamicSplitTunnelCache cache, IpRange fixed,
                  std::unique_ptr<RouteManager> route_manager);

  // Asks for the routes of an answer's new addresses. Nothing when it has no address of a host.
  error::IoResult<std::optional<PendingSplitUpdate>> check_split_tunnel(
      std::span<const AnsweredHost> hosts);

 private:
  struct TrackedAddress {
    async::WatchReceiver<bool> done;
    Completion::weak_type completion;

    // Checked in this order, because a flag that is set just before its sender is dropped is no
    // failure.
    bool firewall_failed() const { return completion.expired() && !done.value(); }
  };
  struct Findings;

  error::IoResult<> add_host_locked(const std::string& name, const ip::Address& address,
                                    Findings& findings);
  firewall::FirewallTransactionBuilder firewall_change(
      std::span<const ip::Address> addresses) const;

  const bool include_;
  const HostMatcher hosts_;
  const DynamicSplitTunnelCache cache_;
  const IpRange fixed_;

  std::mutex mutex_;  // guards the two below
  std::unique_ptr<RouteManager> route_manager_;
  std::map<ip::Address, TrackedAddress> tracked_;
};

}  // namespace split_tunnel
