// Changing the firewall.
//
//   CO_TRY(co_await FirewallTransactionBuilder()
//                       .start(api_ips, CatchAllPolicy::Deny)
//                       .set_allowed_subnets(excluded)
//                       .commit(commander));

#pragma once

#include <functional>

#include "async/channel.h"
#include "async/oneshot.h"
#include "async/task.h"
#include "firewall/configuration.h"
#include "firewall/error.h"

namespace firewall {

class CaptiveLock;

enum class FirewallState : std::uint8_t { Enabled, Disabled };  // whether the rules are loaded

// What the engine does with the rules after it has applied the changes of the configuration.
enum class EngineChange : std::uint8_t { Start, Stop, EnterCaptiveLogin, LeaveCaptiveLogin };

struct FirewallChanges {
  std::vector<std::function<void(FirewallConfiguration&)>> of_configuration;
  std::vector<EngineChange> of_engine;
};

struct FirewallTransaction {
  FirewallChanges changes;
  bool is_muted = false;  // the sender's log lines are muted, and so are the engine's about this
  async::OneshotSender<Result<FirewallState>> reply;
};

// The queue of the engine, which ends when the last copy is dropped. Sending never waits. The
// engine handles transactions in the order in which they were sent.
class FirewallCommander {
 public:
  explicit FirewallCommander(async::UnboundedSender<FirewallTransaction> queue)
      : queue_(std::move(queue)) {}

  // An engine that has ended does not answer.
  async::OneshotReceiver<Result<FirewallState>> send(FirewallChanges changes) const;
  bool is_running() const { return !queue_.is_closed(); }

 private:
  async::UnboundedSender<FirewallTransaction> queue_;
};

// Collects changes that take effect together. Each replaces what an earlier one of its kind has
// set, in this transaction or another, unless its name begins with add_.
class FirewallTransactionBuilder {
 public:
  using Builder = FirewallTransactionBuilder;

  Builder& start(std::vector<ip::Address> api_ips, CatchAllPolicy policy);
  Builder& stop();
  Builder& reset();  // all but the API's addresses and the managed endpoints

  // ---- The tunnel ----
  Builder& allow_interface(std::string name, std::vector<ip::Address> own_addresses);
  Builder& allow_tunnel(Protocol protocol, std::vector<ip::SocketAddress> endpoints);
  Builder& allow_dns_resolvers_in_tunnel(const std::vector<ip::SocketAddress>& resolvers,
                                         const std::vector<Protocol>& protocols);

  // ---- Beside the tunnel ----
  Builder& allow_interfaces(std::vector<std::string> names);
  Builder& set_allowed_subnets(std::vector<ip::Network> networks);
  Builder& set_dropped_subnets(std::vector<ip::Network> networks);
  Builder& add_allowed_subnets(std::vector<ip::Network> networks);
  Builder& add_dropped_subnets(std::vector<ip::Network> networks);
  Builder& allow_dns_resolvers(const std::vector<ip::SocketAddress>& resolvers,
                               const std::vector<Protocol>& protocols);
  Builder& allow_network_resolvers(std::vector<ip::Address> resolvers);
  Builder& allow_anycast_excluded_ips(std::vector<ip::Address> addresses);
  Builder& allow_speedtest_excluded_ips(std::vector<ip::Address> addresses);
  Builder& allow_customer_managed_endpoints(std::vector<ip::Address> addresses);

  // ---- Captive portals; see captive_lock.h ----
  Builder& set_apple_captive(std::optional<std::vector<ip::Network>> networks);
  Builder& revert_captive_portal_lock(const CaptiveLock& lock);

  // ---- Sending. Each takes the changes out of the builder and sends them at once, whether or not
  // its result is awaited. Without changes nothing is sent, and that is a success. ----

  async::Task<Result<>> commit(const FirewallCommander& commander);
  void fire_and_forget(const FirewallCommander& commander);
  // For a transaction that reverts the lock. If it fails, the lock reverts itself.
  async::Task<Result<>> commit_with_captive_lock(std::optional<CaptiveLock> lock,
                                                 const FirewallCommander& commander);

  bool empty() const { return changes_.of_configuration.empty() && changes_.of_engine.empty(); }

 private:
  friend class CaptiveLock;
  Builder& allow_captive_portal_detection(std::uint64_t lock, bool allow);
  Builder& configure(std::function<void(FirewallConfiguration&)> change);
  Builder& order(EngineChange change);

  FirewallChanges changes_;
};

}  // namespace firewall
