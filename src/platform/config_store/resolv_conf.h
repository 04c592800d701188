// How the DNS keys reach ordinary programs: as /etc/resolv.conf below the root.

#pragma once

#include "config_store/store.h"

namespace config_store {

// Where the system keeps the resolvers of a packet tunnel. They go before those of any service.
inline constexpr char tunnel_dns_key[] = "State:/Network/Tunnel/DNS";

// ServerAddresses, SearchDomains and DomainName, as far as the text has them.
Dictionary parse_resolv_conf(const std::string& text);

// The file as it was before the store took it over.
std::optional<std::string> original_resolv_conf();

// Brings the file in line with the keys. Where nothing is configured, it gets what the network
// gave, letter for letter.
platform::Result<> render_resolv_conf(const LiveKeys& live);

}  // namespace config_store
