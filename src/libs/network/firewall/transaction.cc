/*
 * Gathers firewall changes in a builder and sends them to the engine as one message. Builder
 * methods store closures on the configuration, orders to the engine, or both; nothing here runs
 * them. Calls keep their order within each of the two lists, but not between the lists. commit()
 * hands the lists over through the commander and gives back a task that waits for the engine's
 * reply, while fire_and_forget() drops the reply. Either way the builder is left empty and can be
 * filled again.
 */
#include "firewall/transaction.h"

#include <algorithm>
#include <utility>

#include "events/log.h"
#include "events/repetition.h"
#include "firewall/captive_lock.h"

namespace firewall {

namespace {

using Builder = FirewallTransactionBuilder;
using Configuration = FirewallConfiguration;

std::vector<DnsResolver> resolvers_of(const std::vector<ip::SocketAddress>& addresses,
                                      const std::vector<Protocol>& protocols) {
  std::vector<DnsResolver> resolvers;
  for (const ip::SocketAddress& address : addresses) resolvers.push_back({address, protocols});
  return resolvers;
}

// Without a receiver nothing was sent, which counts as success even if no engine runs. The state
// in a good answer is dropped; callers learn only whether it worked.
async::Task<Result<>> outcome_of(
    std::optional<async::OneshotReceiver<Result<FirewallState>>> sent) {
  if (!sent) co_return {};
  auto answer = co_await sent->receive();
  // No answer at all, as opposed to an answer that holds an error: the engine's end of the channel
  // went away without a reply.
  if (!answer) {
    LOG_WARN("Firewall engine is stopped");
    co_return std::unexpected(Error{.kind = Error::NotRunning});
  }
  if (!*answer) co_return std::unexpected(answer->error());
  co_return {};
}

// The lock lives in this coroutine's frame. After a failure, or if the task is destroyed early, it
// goes away without having been disarmed.
async::Task<Result<>> disarm_after(async::Task<Result<>> commit, std::optional<CaptiveLock> lock) {
  auto outcome = co_await std::move(commit);
  if (outcome && lock) std::move(*lock).disarm();
  co_return outcome;
}

}  // namespace

async::OneshotReceiver<Result<FirewallState>> FirewallCommander::send(
    FirewallChanges changes) const {
  auto [reply, answer] = async::oneshot<Result<FirewallState>>();
  // Muting is read here, in the sender's context, and travels with the message.
  queue_.send({std::move(changes), events::is_muted(), std::move(reply)});
  // A structured binding is not moved implicitly on return, hence the explicit move.
  return std::move(answer);
}

Builder& Builder::start(std::vector<ip::Address> api_ips, CatchAllPolicy policy) {
  // Closures own their data, because they may run after the caller's variables are gone. They copy
  // it into the configuration rather than move it.
  configure([api_ips = std::move(api_ips), policy](Configuration& config) {
    LOG_DEBUG("Firewall allow API ips").with("api_ips", api_ips);
    config.api_ips = api_ips;
    LOG_DEBUG("Changing catch all policy {}->{}", config.catch_all_policy, policy);
    config.catch_all_policy = policy;
  });
  return order(EngineChange::Start);
}

Builder& Builder::stop() { return order(EngineChange::Stop); }

// Takes its place among the configuration changes, so setters meant to outlast it must be called
// after it.
Builder& Builder::reset() {
  return configure([](Configuration& config) {
    LOG_DEBUG("Firewall reset to defaults");
    config.reset_overrides();
  });
}

// Sets the one tunnel interface, replacing any other. build_rules() limits its outgoing traffic by
// the given addresses, and opens no window for setting the clock while it is set.
Builder& Builder::allow_interface(std::string name, std::vector<ip::Address> own_addresses) {
  TunnelInterface tunnel{std::move(name), std::move(own_addresses)};
  return configure([tunnel = std::move(tunnel)](Configuration& config) {
    LOG_DEBUG("Firewall allow interface {}", tunnel.name);
    config.tunnel_interface = tunnel;
  });
}

Builder& Builder::allow_tunnel(Protocol protocol, std::vector<ip::SocketAddress> endpoints) {
  // std::unique removes only neighbouring duplicates, so sorting comes first: B, A, B becomes A,
  // B. Each endpoint left gets a rule of its own.
  std::ranges::sort(endpoints);
  endpoints.erase(std::unique(endpoints.begin(), endpoints.end()), endpoints.end());
  bool is_udp = protocol == Protocol::Udp;
  return configure([is_udp, endpoints = std::move(endpoints)](Configuration& config) {
    LOG_DEBUG("Firewall allow tunnel {}", is_udp ? "UDP" : "TCP").with("addresses", endpoints);
    (is_udp ? config.tunnel_udp_endpoints : config.tunnel_tcp_endpoints) = endpoints;
  });
}

// These take effect only together with a tunnel interface: build_rules() ignores them without one.
Builder& Builder::allow_dns_resolvers_in_tunnel(const std::vector<ip::SocketAddress>& resolvers,
                                                const std::vector<Protocol>& protocols) {
  return configure([resolvers, protocols](Configuration& config) {
    LOG_DEBUG("Firewall allow DNS resolver in tunnel via {}", protocols);
    config.dns_resolvers_in_tunnel = resolvers_of(resolvers, protocols);
  });
}

// Unlike allow_interface(), this opens the named interfaces in both directions, whatever the
// addresses. The list replaces the former one.
Builder& Builder::allow_interfaces(std::vector<std::string> names) {
  return configure([names = std::move(names)](Configuration& config) {
    std::string listed;
    for (const std::string& name : names) listed += (listed.empty() ? "" : ", ") + name;
    LOG_DEBUG("Firewall allow interfaces: {}", listed);
    config.allowed_interfaces = names;
  });
}

Builder& Builder::set_allowed_subnets(std::vector<ip::Network> networks) {
  return configure([networks = std::move(networks)](Configuration& config) {
    LOG_DEBUG("Firewall {} private IPs", networks.empty() ? "clearing allowed" : "allowing");
    config.allowed_subnets = networks;
  });
}

// An empty list clears the former one. build_rules() uses these subnets only under
// CatchAllPolicy::Ignore.
Builder& Builder::set_dropped_subnets(std::vector<ip::Network> networks) {
  return configure([networks = std::move(networks)](Configuration& config) {
    LOG_DEBUG("Firewall {} private IPs", networks.empty() ? "clearing dropped" : "dropping");
    config.dropped_subnets = networks;
  });
}

Builder& Builder::add_allowed_subnets(std::vector<ip::Network> networks) {
  // Adding nothing must not count as a change, or commit() would send a message for it. The set_
  // methods do record an empty list, since there it means clearing.
  if (networks.empty()) return *this;
  return configure([networks = std::move(networks)](Configuration& config) {
    LOG_TRACE("Allowing {}", networks);
    std::ranges::copy(networks, std::back_inserter(config.allowed_subnets));
  });
}

Builder& Builder::add_dropped_subnets(std::vector<ip::Network> networks) {
  if (networks.empty()) return *this;
  return configure([networks = std::move(networks)](Configuration& config) {
    LOG_TRACE("Dropping {}", networks);
    std::ranges::copy(networks, std::back_inserter(config.dropped_subnets));
  });
}

Builder& Builder::allow_dns_resolvers(const std::vector<ip::SocketAddress>& resolvers,
                                      const std::vector<Protocol>& protocols) {
  return configure([allowed = resolvers_of(resolvers, protocols)](Configuration& config) {
    LOG_DEBUG("Firewall allow DNS resolver");
    config.dns_resolvers = allowed;
  });
}

Builder& Builder::allow_network_resolvers(std::vector<ip::Address> resolvers) {
  return configure([resolvers = std::move(resolvers)](Configuration& config) {
    LOG_DEBUG("Firewall allow resolvers of the network: {}", resolvers);
    config.network_resolvers = resolvers;
  });
}

Builder& Builder::allow_anycast_excluded_ips(std::vector<ip::Address> addresses) {
  return configure([addresses = std::move(addresses)](Configuration& config) {
    LOG_DEBUG("Firewall allow anycast ips: {}", addresses);
    config.anycast_excluded_ips = addresses;
  });
}

Builder& Builder::allow_speedtest_excluded_ips(std::vector<ip::Address> addresses) {
  return configure([addresses = std::move(addresses)](Configuration& config) {
    LOG_DEBUG("Firewall allow speed test ips: {}", addresses);
    config.speedtest_excluded_ips = addresses;
  });
}

Builder& Builder::allow_customer_managed_endpoints(std::vector<ip::Address> addresses) {
  return configure([addresses = std::move(addresses)](Configuration& config) {
    LOG_DEBUG("Firewall allow customer managed endpoints")
        .with("customer_managed_endpoints", addresses);
    config.customer_managed_endpoints = addresses;
  });
}

// No value and an empty list differ: without a value build_rules() leaves the system window
// closed, while an empty list still opens it for DNS, though for no TCP destination.
Builder& Builder::set_apple_captive(std::optional<std::vector<ip::Network>> networks) {
  return configure([networks = std::move(networks)](Configuration& config) {
    if (networks) {
      LOG_DEBUG("Firewall allow apple captive IPs Some({})", *networks);
    } else {
      LOG_DEBUG("Firewall disallow apple captive IPs");
    }
    config.apple_captive_subnets = networks;
  });
}

// Withdraws the lock's number in any case; a login lock also has the engine leave the captive
// login.
Builder& Builder::revert_captive_portal_lock(const CaptiveLock& lock) {
  allow_captive_portal_detection(lock.number_, false);
  return lock.is_login() ? order(EngineChange::LeaveCaptiveLogin) : *this;
}

Builder& Builder::allow_captive_portal_detection(std::uint64_t lock, bool allow) {
  return configure([lock, allow](Configuration& config) {
    LOG_DEBUG("Firewall {} captive portal detection", allow ? "allow" : "disallow");
    // The window stays open while any number is left: with locks 1 and 2 held, erasing 1 changes
    // no rule.
    if (allow) {
      config.captive_portal_detections.insert(lock);
    } else {
      config.captive_portal_detections.erase(lock);
    }
  });
}

Builder& Builder::configure(std::function<void(Configuration&)> change) {
  changes_.of_configuration.push_back(std::move(change));
  return *this;
}

Builder& Builder::order(EngineChange change) {
  changes_.of_engine.push_back(change);
  return *this;
}

// Not a coroutine itself, so the changes are queued during this call, not when the task is
// awaited. Dropping the task does not take them back, and the builder may be gone before it
// finishes.
async::Task<Result<>> Builder::commit(const FirewallCommander& commander) {
  if (empty()) return outcome_of(std::nullopt);
  return outcome_of(commander.send(std::exchange(changes_, {})));
}

void Builder::fire_and_forget(const FirewallCommander& commander) {
  // The receiver is discarded at once, so an error from the engine goes unseen by the caller.
  if (!empty()) commander.send(std::exchange(changes_, {}));
}

async::Task<Result<>> Builder::commit_with_captive_lock(std::optional<CaptiveLock> lock,
                                                        const FirewallCommander& commander) {
  return disarm_after(commit(commander), std::move(lock));
}

}  // namespace firewall
