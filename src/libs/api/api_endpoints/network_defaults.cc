#include "api_endpoints/network_defaults.h"

#include <algorithm>
#include <bit>

#include "api_endpoints/wording.h"
#include "error/try.h"
#include "events/log.h"
#include "record/describe.h"

namespace api_endpoints {
namespace {

ip::Address as_it_is(const ip::Address& address) { return address; }

template <bool v6>
std::expected<ip::Address, std::string> of_family(ip::Address address) {
  if (address.is_v6() == v6) return address;
  return std::unexpected(v6 ? "invalid IPv6 address syntax" : "invalid IPv4 address syntax");
}

struct DenyV4Entry {
  ip::Address address;
  ip::Address netmask;
  RECORD(DenyV4Entry);
};
struct DenyV6Entry {
  ip::Address address;
  std::uint64_t prefix = 0;
  RECORD(DenyV6Entry);
};
struct DenyList {
  std::vector<DenyV4Entry> v4;
  std::vector<DenyV6Entry> v6;
  RECORD(DenyList);
};
struct Networks {
  std::optional<DenyList> networks;  // other entries are for other systems
  RECORD(Networks);
};

struct Address {
  ip::Network network;
};
struct Connectivity : std::variant<Address> {
  using variant::variant;
  UNION(Connectivity);
};
struct ConnectivityCheck {
  std::string name;
  std::vector<Connectivity> networks;
  RECORD(ConnectivityCheck);
};

struct CommonDefaultsResponse {
  std::vector<Networks> denylist;
  std::optional<std::vector<ConnectivityCheck>> captive_portal;
  RECORD(CommonDefaultsResponse);
};

DESCRIBE_RECORD(DenyV4Entry) {
  record.field("address", address).as(as_it_is, of_family<false>);
  record.field("netmask", netmask).as(as_it_is, of_family<false>);
}

DESCRIBE_RECORD(DenyV6Entry) {
  record.field("address", address).as(as_it_is, of_family<true>);
  record.field("prefix", prefix);
}

DESCRIBE_RECORD(DenyList) {
  record.field("v4", v4);
  record.field("v6", v6);
}

DESCRIBE_RECORD(Networks) { record.field("networks", networks); }

DESCRIBE_UNION(Connectivity) { choice.variant<Address>("address", &Address::network); }

DESCRIBE_RECORD(ConnectivityCheck) {
  record.field("name", name);
  record.field("networks", networks);
}

DESCRIBE_RECORD(CommonDefaultsResponse) {
  record.field("denylist", denylist);
  record.field("captive_portal", captive_portal);
}

// Up to the mask's last bit that is set.
unsigned prefix_of(const ip::Address& netmask) {
  std::uint32_t mask = 0;
  for (std::uint8_t byte : netmask.bytes()) mask = mask << 8 | byte;
  return 32 - static_cast<unsigned>(std::countr_zero(mask));
}

void add_networks(const DenyList& list, std::vector<settings::SplitAddress>& excluded) {
  for (const auto& [address, netmask] : list.v4)
    excluded.emplace_back(ip::Network(address, prefix_of(netmask)));
  for (const auto& [address, prefix] : list.v6) {
    if (prefix <= 128) {
      excluded.emplace_back(ip::Network(address, static_cast<unsigned>(prefix)));
    } else {
      LOG_WARN("Skipping a default network with an invalid prefix")
          .with("address", address)
          .with("prefix", prefix);
    }
  }
}

std::optional<std::vector<ip::Network>> system_probe_networks(
    const std::vector<ConnectivityCheck>& checks) {
  auto check = std::ranges::find(checks, "apple_captive", &ConnectivityCheck::name);
  if (check == checks.end()) return std::nullopt;
  std::vector<ip::Network> networks;
  for (const auto& entry : check->networks) networks.push_back(std::get<Address>(entry).network);
  return networks;
}

}  // namespace

RequestTraits DefaultNetworkSettingsRequest::traits() const {
  return {.session_ctx = api_session::PreRegistration(),
          .auth_method = std::nullopt,
          .api_endpoint = api_endpoint,
          .config = {.retry_policy = NoRetry(),
                     .log_response = true,
                     .conflict_policy = ConflictPolicy::FirstSuccessWins}};
}

Endpoint DefaultNetworkSettingsRequest::to_endpoint(const Attempt&) const {
  return {.path = "v0/client_config"};
}

auto DefaultNetworkSettingsRequest::read_answer(const json::Value& result) -> Read<Answer> {
  const auto response = TRY(record::from_value<CommonDefaultsResponse>(result));
  settings::NetworkDefaults defaults;
  auto& excluded = defaults.split_config.emplace().ips;
  for (const auto& [list] : response.denylist) {
    if (list) add_networks(*list, excluded);
  }
  if (response.captive_portal)
    defaults.apple_connectivity_check = system_probe_networks(*response.captive_portal);
  return defaults;
}

settings::NetworkDefaults initial_network_defaults() {
  settings::NetworkDefaults defaults;
  auto& excluded = defaults.split_config.emplace().ips;
  for (std::string_view network :
       {// The local network.
        "10.0.0.0/8", "100.64.0.0/10", "169.254.0.0/16", "172.16.0.0/12", "192.0.0.0/24",
        "192.168.0.0/16", "224.0.0.0/24", "240.0.0.0/4", "239.255.255.250/32", "255.255.255.255/32",
        "fe80::/10", "fd00::/8", "ff01::/16", "ff02::/16", "ff03::/16", "ff04::/16", "ff05::/16",
        "fc00::/7",
        // The system's push notifications.
        "17.249.0.0/16", "17.252.0.0/16", "17.57.144.0/22", "17.188.128.0/18", "17.188.20.0/23",
        "2620:149:a44::/48", "2403:300:a42::/48", "2403:300:a51::/48", "2a01:b740:a42::/48"}) {
    excluded.emplace_back(ip::Network::from_text(network).value());
  }
  defaults.apple_connectivity_check = {{ip::Network(ip::Address(17, 253, 0, 0), 16)}};
  return defaults;
}

}  // namespace api_endpoints
