/*
 * Matches the names of DNS answers against the split tunnel's hosts and requests a route for each
 * new address. The firewall change is not committed here but handed to the caller, together with
 * flags that report its completion. Those flags let a later answer with the same address wait for
 * the change, or start over if it failed. One mutex covers the lookup, the route request and the
 * bookkeeping.
 */
#include "split_tunnel/dns_tracker.h"

#include <algorithm>

#include "error/try.h"
#include "events/log.h"
#include "product/service_addresses.h"
#include "settings/domain_name.h"

namespace split_tunnel {

HostMatcher::HostMatcher(const settings::SplitConfig& config) {
  for (const settings::SplitHost& entry : config.hosts) add(entry.host);
  // In include mode the device management hosts are barred from matching, in exclude mode they are
  // listed, so both ways they stay out of the tunnel.
  if (config.mode == settings::SplitConfig::Include) {
    add(product::connectivity_check_host);
    for (std::string_view host : product::device_management_hosts) never_names_.emplace(host);
  } else {
    for (std::string_view host : product::device_management_hosts) add(host);
  }
}

void HostMatcher::add(std::string_view entry) {
  std::string name = settings::normalize_domain(entry);
  // "*.example.org" leaves the suffix ".example.org", which "example.org" itself does not end
  // with; "*example.org" leaves "example.org", which it does. The suffix has to be copied before
  // the name is moved from below.
  if (name.starts_with('*')) suffixes_.push_back(name.substr(1));
  exact_names_.insert(std::move(name));
}

bool HostMatcher::matches(const std::string& name) const {
  // Comes first, so that not even a wildcard such as "*" can match these names.
  if (never_names_.contains(name)) return false;
  return exact_names_.contains(name) ||
         std::ranges::any_of(suffixes_, [&](auto& suffix) { return name.ends_with(suffix); });
}

struct DnsSplitTracker::Findings {
  std::vector<ip::Address> addresses;
  std::vector<Completion> completions;
  std::vector<async::WatchReceiver<bool>> waits;
};

DnsSplitTracker::DnsSplitTracker(const settings::SplitConfig& config, DynamicSplitTunnelCache cache,
                                 IpRange fixed, std::unique_ptr<RouteManager> route_manager)
    : include_(config.mode == settings::SplitConfig::Include),
      hosts_(config),
      cache_(std::move(cache)),
      fixed_(std::move(fixed)),
      route_manager_(std::move(route_manager)) {
  // The flag is already true and there is no sender, so firewall_failed() is false for cached
  // addresses. They are not routed again, and waiting for them ends at once.
  TrackedAddress completed{.done = async::watch(true).receiver};
  for (const ip::Address& address : cache_.snapshot()) tracked_.emplace(address, completed);
}

error::IoResult<std::optional<PendingSplitUpdate>> DnsSplitTracker::check_split_tunnel(
    std::span<const AnsweredHost> hosts) {
  Findings found;
  // Held until the update is assembled, so that two answers with the same new address cannot both
  // request its route.
  std::lock_guard lock(mutex_);
  for (const auto& [names, addresses] : hosts) {
    // One listed name is enough, so an address reached through an alias counts if the name that
    // led to it is listed.
    auto listed = std::ranges::find_if(names, [&](const std::string& name) {
      return hosts_.matches(settings::normalize_domain(name));
    });
    for (const ip::Address& address : addresses) {
      if (fixed_.contains(address)) continue;
      if (listed != names.end()) {
        // On an error the findings are dropped along with their senders. Addresses already added
        // from this answer then count as failed, and the next answer with them tries again.
        TRY(add_host_locked(*listed, address, found));
      } else if (tracked_.contains(address)) {
        LOG_WARN_TO("dns_log",
                    "Host {} => {} matches tunnel rules but is not specified via hosts list.",
                    names.front(), address);
      }
    }
  }
  // An answer whose addresses are all tracked still gives an update, without new addresses but
  // with flags to wait for.
  if (found.addresses.empty() && found.waits.empty()) return std::nullopt;
  // Members are initialized in the order written, so the firewall change reads the addresses
  // before they are moved out.
  return PendingSplitUpdate{.barrier = route_manager_->route_update_barrier(),
                            .firewall = firewall_change(found.addresses),
                            .cache = cache_,
                            .addresses = std::move(found.addresses),
                            .completions = std::move(found.completions),
                            .waits = std::move(found.waits)};
}

error::IoResult<> DnsSplitTracker::add_host_locked(const std::string& name,
                                                   const ip::Address& address, Findings& findings) {
  auto tracked = tracked_.find(address);
  if (tracked != tracked_.end() && !tracked->second.firewall_failed()) {
    findings.waits.push_back(tracked->second.done);
    return {};
  }
  if (include_) {
    TRY(route_manager_->include_in_tunnel(address));
    LOG_INFO_TO("dns_log", "Included host {} => {} into VAYL tunnel.", name, address);
  } else {
    TRY(route_manager_->exclude_from_tunnel(address));
    LOG_INFO_TO("dns_log", "Excluded host {} => {} from VAYL tunnel.", name, address);
  }
  // The map holds only a weak reference; the update owns the sender. If that goes away while the
  // flag is still false, the address counts as failed and its entry is replaced next time. The
  // entry is made only after the route request has succeeded.
  auto completion = std::make_shared<async::WatchSender<bool>>(false);
  tracked_.insert_or_assign(address, TrackedAddress{completion->subscribe(), completion});
  findings.addresses.push_back(address);
  findings.completions.push_back(std::move(completion));
  return {};
}

firewall::FirewallTransactionBuilder DnsSplitTracker::firewall_change(
    std::span<const ip::Address> addresses) const {
  std::vector<ip::Network> hosts(addresses.begin(), addresses.end());
  firewall::FirewallTransactionBuilder change;
  // The rules mirror the mode: an included address is dropped outside the tunnel, an excluded one
  // is allowed there.
  return include_ ? change.add_dropped_subnets(hosts) : change.add_allowed_subnets(hosts);
}

}  // namespace split_tunnel
