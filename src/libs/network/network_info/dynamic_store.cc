/*
 * Reads and writes the system's configuration store, in which network data lies under path-like
 * keys, "State:" for what is in effect and "Setup:" for what is configured. The methods compose a
 * key and fetch a dictionary; the free functions then turn its texts into addresses, networks and
 * resolvers. Reading is lenient: missing entries and texts that don't parse give empty or shorter
 * results, while failed writes are returned as errors. DNS edits read the whole dictionary, change
 * one key and write it back, which keeps the other keys.
 */
#include "network_info/dynamic_store.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstdio>

#include "events/log.h"
#include "routing/links.h"

namespace network_info {

namespace {

// The domain includes its colon: "Setup:", "en0" and "DNS" give "Setup:/Network/Service/en0/DNS".
std::string service_key(const std::string& domain, const ServiceId& id, const std::string& entity) {
  return domain + "/Network/Service/" + id + "/" + entity;
}

std::optional<Dictionary> fetch_of_service(const config_store::Store& store, std::string key) {
  LOG_TRACE("Fetching network service info.").with("key", key);
  return store.get(key);
}

std::optional<unsigned> prefix_of_mask(const ip::Address& mask) {
  if (!mask.is_v4()) return std::nullopt;
  std::uint32_t bits = 0;
  for (std::uint8_t byte : mask.bytes()) bits = bits << 8 | byte;
  if (std::countl_one(bits) != std::popcount(bits)) return std::nullopt;
  return std::popcount(bits);
}

std::optional<unsigned> number_of(const std::string& text) {
  unsigned number = 0;
  auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), number);
  // Empty text, a minus sign and a value too large for unsigned all end here.
  if (failure != std::errc()) return std::nullopt;
  return number;
}

// "192.0.2.1", "fe80::1%en0".
std::optional<ip::SocketAddress> resolver_of(std::string_view text) {
  const std::size_t percent = text.find('%');
  // Without a percent sign the position is npos, and the substring is the whole text.
  auto address = ip::Address::from_text(text.substr(0, percent));
  if (!address) return std::nullopt;
  ip::SocketAddress resolver{*address, 53};
  if (percent != text.npos) {
    const std::string zone(text.substr(percent + 1));
    auto number = number_of(zone);
    // A zone may be a number or an interface name: "%4" gives 4, "%en0" the index of en0. A name
    // that no interface has leaves the scope at 0, and the resolver is kept.
    resolver.scope = number ? *number : routing::index_of(zone).value_or(0);
  }
  return resolver;
}

// The address with the smallest rank is the best source.
auto rank_of(const IfV6Addr& candidate) {
  using namespace routing::address_flags;
  const ip::Address& address = candidate.address.address();
  auto has = [&](std::uint16_t flag) { return (candidate.flags & flag) != 0; };
  // Tuples compare from left to right and false sorts before true. Link-local addresses therefore
  // come last whatever their flags, with deprecated ones just ahead of them. The temporary test is
  // negated so that a temporary address beats an otherwise equal one. The address at the end
  // settles ties, so the result does not depend on the order in the store.
  return std::tuple(address.is_link_local(), has(deprecated), has(dynamic), has(autoconfigured),
                    !has(temporary), address);
}

}  // namespace

error::IoResult<DynamicStore> DynamicStore::open() {
  auto store = config_store::Store::open();
  if (!store) {
    return std::unexpected(error::IoError(
        error::IoKind::other, error::Error(store.error()).context("DynamicStoreUnavailable")));
  }
  return DynamicStore(std::move(*store));
}

std::optional<Dictionary> DynamicStore::global_state(const std::string& entity) const {
  std::string key = "State:/Network/Global/" + entity;
  LOG_TRACE("Fetching network info from global state domain.").with("key", key);
  return store_.get(key);
}

std::optional<Dictionary> DynamicStore::interface_state(const InterfaceName& name,
                                                        const std::string& entity) const {
  std::string key = "State:/Network/Interface/" + name + "/" + entity;
  LOG_TRACE("Fetching network interface info from state domain.").with("key", key);
  return store_.get(key);
}

std::optional<Dictionary> DynamicStore::service_state(const ServiceId& id,
                                                      const std::string& entity) const {
  return fetch_of_service(store_, service_key("State:", id, entity));
}

std::optional<Dictionary> DynamicStore::service_setup(const ServiceId& id,
                                                      const std::string& entity) const {
  return fetch_of_service(store_, service_key("Setup:", id, entity));
}

std::vector<ServiceId> DynamicStore::vpn_services_with_provider(
    std::string_view bundle_identifier) const {
  constexpr std::string_view beginning = "Setup:/Network/Service/";
  std::vector<ServiceId> services;
  for (const std::string& key : store_.keys(beginning, "/VPN")) {
    // A VPN entry without a provider yields no value, which never equals the identifier, so it is
    // skipped too.
    if (text_of(store_.get(key), "NEProviderBundleIdentifier") != bundle_identifier) continue;
    std::string rest = key.substr(beginning.size());
    auto end = rest.find('/');
    // "Setup:/Network/Service/A.1/VPN" leaves "A.1/VPN", whose first slash is at 3, and the id is
    // "A.1". A slash at 0 would mean an empty id.
    if (end != 0 && end != rest.npos) services.push_back(rest.substr(0, end));
  }
  return services;
}

std::vector<std::string> DynamicStore::state_search_domains(const ServiceId& id) const {
  auto dns = service_state(id, "DNS");
  auto given = texts_of(dns, "SearchDomains");
  // The domain name goes behind the search domains, so it is tried last.
  if (auto name = text_of(dns, "DomainName")) given.push_back(*name);
  std::vector<std::string> domains;
  for (std::string& domain : given) {
    // Only exact repeats are dropped here; spellings that differ in case are left for
    // merge_search_domains().
    if (std::ranges::count(domains, domain) == 0) domains.push_back(std::move(domain));
  }
  return domains;
}

error::IoResult<> DynamicStore::set_setup_dns(const ServiceId& id,
                                              const config_store::Texts& servers) const {
  // Starts from the existing entry so that search domains and unrelated keys survive. An empty
  // list of servers is stored as such, not removed.
  Dictionary setup = service_setup(id, "DNS").value_or(Dictionary());
  setup["ServerAddresses"] = servers;
  return set(service_key("Setup:", id, "DNS"), setup);
}

error::IoResult<> DynamicStore::set_setup_search_domains(
    const ServiceId& id, const std::vector<std::string>& domains) const {
  Dictionary setup = service_setup(id, "DNS").value_or(Dictionary());
  // Unlike the servers, an empty list of domains removes the key.
  setup.erase("SearchDomains");
  if (!domains.empty()) setup["SearchDomains"] = domains;
  return set(service_key("Setup:", id, "DNS"), setup);
}

error::IoResult<> DynamicStore::set(const std::string& key, const Dictionary& value) const {
  // The DNS edits above both go through here, so a failure is logged once and reaches the caller
  // with its context attached.
  auto written = store_.set(key, value);
  if (written) return {};
  LOG_WARN("Dynamic Store Error").with("error_context", written.error());
  return std::unexpected(error::IoError(error::IoKind::other,
                                        error::Error(written.error()).context("FailedToSetDns")));
}

error::IoResult<> DynamicStore::remove(const std::string& key) const {
  if (auto removed = store_.remove(key); !removed) return std::unexpected(removed.error());
  return {};
}

std::string store_text(const ip::Address& address) {
  constexpr ip::Network mapped({0, 0, 0, 0, 0, 0xffff, 0, 0}, 96);
  if (!mapped.contains(address)) return address.to_text();
  auto bytes = address.bytes();
  // The size covers the longest result, two groups of four digits, and the terminating zero.
  char text[sizeof "::ffff:ffff:ffff"];
  // Each pair of bytes forms one group without leading zeros: 127, 0, 2, 2 become 7f00 and 202,
  // hence "::ffff:7f00:202".
  std::snprintf(text, sizeof text, "::ffff:%x:%x", bytes[12] << 8 | bytes[13],
                bytes[14] << 8 | bytes[15]);
  return text;
}

config_store::Texts store_texts(std::span<const ip::Address> addresses) {
  config_store::Texts texts;
  for (const ip::Address& address : addresses) texts.push_back(store_text(address));
  return texts;
}

std::optional<std::string> text_of(const std::optional<Dictionary>& entity, std::string_view key) {
  const std::string* text = entity ? entity->text(key) : nullptr;
  // A missing entry and a missing key look the same to the caller.
  return text ? std::optional(*text) : std::nullopt;
}

std::vector<std::string> texts_of(const std::optional<Dictionary>& entity, std::string_view key) {
  const config_store::Texts* texts = entity ? entity->texts(key) : nullptr;
  return texts ? *texts : config_store::Texts();
}

std::optional<ip::Address> address_of(const std::optional<Dictionary>& entity,
                                      std::string_view key) {
  auto address = ip::Address::from_text(text_of(entity, key).value_or(""));
  return address ? std::optional(*address) : std::nullopt;
}

std::vector<ip::Address> addresses_of(const std::optional<Dictionary>& entity,
                                      std::string_view key) {
  std::vector<ip::Address> addresses;
  for (const std::string& text : texts_of(entity, key)) {
    if (auto address = ip::Address::from_text(text)) addresses.push_back(*address);
  }
  return addresses;
}

std::vector<ip::SocketAddress> resolvers_of(const std::optional<Dictionary>& entity) {
  std::vector<ip::SocketAddress> resolvers;
  for (const std::string& text : texts_of(entity, "ServerAddresses")) {
    // Resolvers that don't parse are dropped, and the rest keep their order, which is their order
    // of preference.
    if (auto resolver = resolver_of(text)) resolvers.push_back(*resolver);
  }
  return resolvers;
}

std::vector<ip::Network> v4_addresses_of(const Dictionary& entity) {
  auto addresses = addresses_of(entity, "Addresses");
  auto masks = addresses_of(entity, "SubnetMasks");
  // One mask with a gap, or no mask list at all, makes all masks unusable, and every address then
  // counts as a single host with prefix 32.
  bool has_masks = entity.texts("SubnetMasks") && std::ranges::all_of(masks, [](auto& mask) {
                     return prefix_of_mask(mask).has_value();
                   });
  if (has_masks) addresses.resize(std::min(addresses.size(), masks.size()));
  std::vector<ip::Network> networks;
  for (std::size_t i = 0; i < addresses.size(); ++i) {
    networks.emplace_back(addresses[i], has_masks ? *prefix_of_mask(masks[i]) : 32);
  }
  return networks;
}

std::vector<IfV6Addr> ranked_v6_addresses_of(const Dictionary& entity) {
  // The three lists belong together by position. They are read as plain texts, because
  // addresses_of() drops what it cannot parse and would shift the later addresses against their
  // lengths and flags.
  auto addresses = texts_of(entity, "Addresses");
  auto lengths = texts_of(entity, "PrefixLength");
  auto flags = texts_of(entity, "Flags");
  std::vector<IfV6Addr> ranked;
  // With unequal lengths nothing tells which flags belong to which address, so the result is
  // empty.
  if (addresses.size() != lengths.size() || addresses.size() != flags.size()) return ranked;
  for (std::size_t i = 0; i < addresses.size(); ++i) {
    auto address = ip::Address::from_text(addresses[i]);
    auto length = number_of(lengths[i]);
    auto bits = number_of(flags[i]);
    // One bad entry is skipped whole, and the others stay aligned since they share the index.
    if (!address || !address->is_v6() || !length || *length > 128 || !bits) continue;
    ranked.push_back({{*address, *length}, static_cast<std::uint16_t>(*bits)});
  }
  // Sorts by the computed rank, smallest first, so callers can take the first address that suits
  // them.
  std::ranges::sort(ranked, {}, rank_of);
  return ranked;
}

}  // namespace network_info
