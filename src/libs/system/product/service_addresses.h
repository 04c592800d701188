#pragma once

#include <array>
#include <string_view>

#include "ip/address.h"

// Where the service is reached before any policy says so. These are those of a deployment for
// documentation: the ranges 192.0.2.0/24, 198.51.100.0/24 and 2001:db8::/32 belong to nobody.
namespace product {

inline constexpr std::string_view doh_host = "dns.quorvane.example";
inline constexpr std::array doh_addresses = {
    ip::Address(192, 0, 2, 53),
    ip::Address(198, 51, 100, 53),
    ip::Address(0x2001, 0xdb8, 0x53, 0, 0, 0, 0, 1),
    ip::Address(0x2001, 0xdb8, 0x53, 0, 0, 0, 0, 2),
};

// Resolvers that leave out harmful names, and adult content too.
inline constexpr std::string_view malware_doh_host = "malware.dns.quorvane.example";
inline constexpr std::array malware_doh_addresses = {
    ip::Address(192, 0, 2, 54),
    ip::Address(0x2001, 0xdb8, 0x54, 0, 0, 0, 0, 1),
};
inline constexpr std::string_view family_doh_host = "full.dns.quorvane.example";
inline constexpr std::array family_doh_addresses = {
    ip::Address(192, 0, 2, 55),
    ip::Address(0x2001, 0xdb8, 0x55, 0, 0, 0, 0, 1),
};

// An organisation's resolver is named by its gateway below these.
inline constexpr std::string_view organization_doh_domain = "gateway.quorvane.example";
inline constexpr std::string_view fedramp_doh_domain = "fed.gateway.quorvane.example";

inline constexpr std::array anycast_includes = {
    ip::Address(0x2001, 0xdb8, 0xa, 0, 0, 0, 0, 1),
    ip::Address(192, 0, 2, 10),
};
inline constexpr std::array anycast_excludes = {
    ip::Address(0x2001, 0xdb8, 0xb, 0, 0, 0, 0, 1),
    ip::Address(192, 0, 2, 11),
};

// Hosts of the access layer have the name of their organisation before one of these.
inline constexpr std::string_view access_domain = "access.quorvane.example";
inline constexpr std::string_view fedramp_access_domain = "fed.access.quorvane.example";

inline constexpr std::string_view time_server = "time.quorvane.example";

}  // namespace product
