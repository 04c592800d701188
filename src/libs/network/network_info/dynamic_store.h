// The configuration store's network entries, in the types of this layer. Reads never fail: what is
// missing or malformed is left out.

#pragma once

#include <cstdint>

#include "config_store/store.h"
#include "error/io_error.h"
#include "network_info/network_info.h"

namespace network_info {

using config_store::Dictionary;

class DynamicStore {
 public:
  static error::IoResult<DynamicStore> open();

  // `entity` is "IPv4", "IPv6", "DNS" and the like.
  std::optional<Dictionary> global_state(const std::string& entity) const;
  std::optional<Dictionary> interface_state(const InterfaceName& name,
                                            const std::string& entity) const;
  std::optional<Dictionary> service_state(const ServiceId& id, const std::string& entity) const;
  std::optional<Dictionary> service_setup(const ServiceId& id, const std::string& entity) const;

  std::vector<config_store::Service> services() const { return store_.services(); }
  std::vector<ServiceId> vpn_services_with_provider(std::string_view bundle_identifier) const;

  // The search domains that the network has given a service, and then its domain name.
  std::vector<std::string> state_search_domains(const ServiceId& id) const;

  // Each leaves the other properties of the service's DNS setup as they are.
  error::IoResult<> set_setup_dns(const ServiceId& id, const config_store::Texts& servers) const;
  error::IoResult<> set_setup_search_domains(const ServiceId& id,
                                             const std::vector<std::string>& domains) const;

  error::IoResult<> set(const std::string& key, const Dictionary& value) const;
  error::IoResult<> remove(const std::string& key) const;

 private:
  explicit DynamicStore(config_store::Store store) : store_(std::move(store)) {}

  config_store::Store store_;
};

// The store has mapped IPv4 addresses in hexadecimal: ::ffff:7f00:202.
std::string store_text(const ip::Address& address);
config_store::Texts store_texts(std::span<const ip::Address> addresses);

std::optional<std::string> text_of(const std::optional<Dictionary>& entity, std::string_view key);
std::vector<std::string> texts_of(const std::optional<Dictionary>& entity, std::string_view key);
std::optional<ip::Address> address_of(const std::optional<Dictionary>& entity,
                                      std::string_view key);
std::vector<ip::Address> addresses_of(const std::optional<Dictionary>& entity,
                                      std::string_view key);

// The servers of a DNS entity. An address may name its interface: fe80::1%en0.
std::vector<ip::SocketAddress> resolvers_of(const std::optional<Dictionary>& entity);

// With their host bits. Where any mask is unusable, each address stands alone.
std::vector<ip::Network> v4_addresses_of(const Dictionary& entity);

struct IfV6Addr {
  ip::Network address;  // with its host bits
  std::uint16_t flags = 0;
};
// The one to prefer as a source comes first.
std::vector<IfV6Addr> ranked_v6_addresses_of(const Dictionary& entity);

}  // namespace network_info
