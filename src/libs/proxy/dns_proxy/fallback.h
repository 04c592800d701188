// The rules for names that are not resolved by the primary upstream.

#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <variant>
#include <vector>

#include "async/locks.h"
#include "async/watch.h"
#include "dns_proxy/outcome.h"
#include "dns_proxy/resolvers.h"
#include "ip/network.h"

namespace dns_proxy {

// The proxy answers this name with its own addresses, so whoever gets those knows that the system's
// queries reach it.
inline constexpr std::string_view own_name = "connectivity-check.vayl-svc.";

// Tells which addresses' reverse names a rule covers.
using AddressFilter = std::function<bool(const ip::Network&)>;

struct FallbackDomain {
  dns::Name domain;
  std::optional<std::vector<ip::Address>> servers = {};  // none: those of the network
  AddressFilter addresses = {};                          // empty: all names of the domain count
};

// Queries hold it for reading until they are answered.
using DefaultClientSlot = async::RwLock<std::optional<DefaultFallbackClient>>;

struct FallbackRule {
  struct Default {};
  struct Specific {
    std::vector<ip::Address> servers;
    dns_resolver::Resolver client;
  };
  struct ExplicitNxdomain {};
  // The addresses of the domain itself. Other types and names below it get NXDOMAIN.
  struct Fixed {
    std::vector<dns::Record> records;
  };

  dns::Name domain;  // in lower case
  std::variant<Default, Specific, ExplicitNxdomain, Fixed> target;
  AddressFilter addresses = {};

  bool covers(const dns::Name& name) const;
};

// The proxy's own names and their reverse names, then `domains` in their order.
std::vector<FallbackRule> build_fallback_rules(const std::vector<FallbackDomain>& domains,
                                               const std::vector<ip::Address>& tunnel_addresses,
                                               const HostsSnapshot& hosts);

// Follows the rules, for any tasks at once. The first that covers a name decides, also if it fails.
class FallbackBehavior {
 public:
  FallbackBehavior(std::vector<FallbackRule> rules,
                   std::shared_ptr<DefaultClientSlot> default_client)
      : rules_(std::move(rules)), default_client_(std::move(default_client)) {}

  // Empty when no rule covers the name. The request has one question and must outlive the task.
  std::optional<async::Task<FallbackOutcome>> maybe_resolve_with_fallback(
      const dns::Message& request) const;

  // Whether queries for both names go to the same servers.
  bool share_servers(const dns::Name& one, const dns::Name& other) const;

 private:
  const FallbackRule* rule_for(const dns::Name& name) const;  // null: the primary upstream
  async::Task<FallbackOutcome> follow(const FallbackRule* rule, const dns::Message* request) const;
  async::Task<FallbackOutcome> ask_default(const dns::Message* request) const;

  const std::vector<FallbackRule> rules_;
  const std::shared_ptr<DefaultClientSlot> default_client_;
};

// Puts a new client into the slot after each change of the servers, for as long as there can be
// one.
async::Task<> update_default_client(std::shared_ptr<DefaultClientSlot> slot,
                                    async::WatchReceiver<FallbackServers> updates,
                                    dns_resolver::SystemConfig system, HostsSnapshot hosts,
                                    dns_resolver::ConnectionSettings::Protect protect = {});

}  // namespace dns_proxy
