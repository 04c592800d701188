/*
 * Writes and removes the daemon's own service in the system's dynamic store, and adds or removes
 * single addresses on the loopback interface. The service consists of up to four entries under one
 * key prefix, which creation and removal share: removal thus finds whatever creation has written,
 * even if that stopped halfway. Each call opens the store anew and keeps nothing between calls.
 */
#include "network_info/own_service.h"

#include "error/try.h"
#include "events/log.h"
#include "network_info/dynamic_store.h"
#include "routing/links.h"

namespace network_info {

namespace {

// The entity "/IPv4" gives "State:/Network/Service/QuorvaneVayl/IPv4"; an empty one gives the key
// of the service itself.
std::string own_key(const char* entity) {
  return std::string("State:/Network/Service/") + own_service_id + entity;
}

}  // namespace

error::IoResult<> create_service(const std::string& tunnel_name, const ip::Address& v4_addr,
                                 const ip::Address& v6_addr, std::span<const ip::Address> dns) {
  using config_store::Texts;
  LOG_INFO("Creating Network Service")
      .with("tunnel_name", tunnel_name)
      .with("v4_addr", v4_addr)
      .with("v6_addr", v6_addr)
      .with("dns", dns);
  DynamicStore store = TRY(DynamicStore::open());
  Dictionary v4{{"InterfaceName", tunnel_name},
                {"Router", store_text(v4_addr)},
                {"ServerAddress", "127.0.0.1"},
                {"Addresses", Texts{store_text(v4_addr)}}};
  Dictionary v6{{"InterfaceName", tunnel_name},
                {"Router", "fe80::"},
                {"ServerAddress", "::1"},
                {"Addresses", Texts{store_text(v6_addr)}},
                {"PrefixLength", Texts{"128"}}};
  TRY(store.set(own_key("/IPv4"), v4));
  TRY(store.set(own_key("/IPv6"), v6));
  // Without resolvers the entry is left out, not written with an empty list.
  if (!dns.empty()) TRY(store.set(own_key("/DNS"), {{"ServerAddresses", store_texts(dns)}}));
  return store.set(own_key(""), {{"PrimaryRank", "Last"}});
}

error::IoResult<> destroy_service() {
  DynamicStore store = TRY(DynamicStore::open());
  // Results are ignored so that one entry that cannot be removed does not keep the rest in place.
  // Only a failure to open the store is reported.
  for (auto entity : {"", "/IPv4", "/IPv6", "/DNS"}) std::ignore = store.remove(own_key(entity));
  return {};
}

error::IoResult<> set_localhost_alias(const ip::Address& address) {
  TRY(routing::add_loopback_alias(routing::Prefix::host(address.bytes())));
  return {};
}

error::IoResult<> unset_localhost_alias(const ip::Address& address) {
  TRY(routing::remove_loopback_alias(routing::Prefix::host(address.bytes())));
  return {};
}

}  // namespace network_info
