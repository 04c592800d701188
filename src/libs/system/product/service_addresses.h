#pragma once

#include <array>
#include <string_view>

#include "ip/address.h"

// The addresses of the service that apply without a policy. They are placeholders from the ranges
// for documentation: 192.0.2.0/24, 198.51.100.0/24 and 2001:db8::/32. The test bed answers at all
// of them (testbed/plan), and one of its tests reads this file to check that.
namespace product {

// ---- The device API. Its names are absolute; the addresses are the last resort. ----

inline constexpr std::string_view consumer_api_host = "api.quorvane.example.";
inline constexpr std::array consumer_api_addresses = {
    ip::Address(192, 0, 2, 20),
    ip::Address(0x2001, 0xdb8, 0x20, 0, 0, 0, 0, 1),
};
inline constexpr std::string_view organization_api_host = "gatefold.api.quorvane.example.";
inline constexpr std::array organization_api_addresses = {
    ip::Address(192, 0, 2, 21),
    ip::Address(0x2001, 0xdb8, 0x21, 0, 0, 0, 0, 1),
};
inline constexpr std::string_view fedramp_api_host = "fed.api.quorvane.example.";
inline constexpr std::array fedramp_api_addresses = {
    ip::Address(192, 0, 2, 22),
    ip::Address(0x2001, 0xdb8, 0x22, 0, 0, 0, 0, 1),
};

// Hosts of the access layer have the name of their organisation before one of these. The first is
// also the authority of the requests that open a tunnel and exchange its statistics.
inline constexpr std::string_view access_domain = "access.quorvane.example";
inline constexpr std::string_view fedramp_access_domain = "fed.access.quorvane.example";

// ---- Resolvers. They answer DNS over HTTPS at "/dns-query", over TLS, and plain. ----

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

// ---- The edge. Its addresses come with the registration; these are its TLS server names. ----

inline constexpr std::string_view organization_tunnel_sni = "gatefold.edge.quorvane.example";
inline constexpr std::string_view organization_proxy_sni = "gatefold-proxy.edge.quorvane.example";
inline constexpr std::string_view consumer_tunnel_sni = "consumer.edge.quorvane.example";
inline constexpr std::string_view consumer_proxy_sni = "consumer-proxy.edge.quorvane.example";

// ---- Checks of connectivity. These hosts have "/edge-cgi/trace" and "/edge-cgi/l4-stats". ----

// Asked through the tunnel, at the addresses that always go through it.
inline constexpr std::string_view connectivity_check_host = "connectivity.quorvane.example";
inline constexpr ip::Address connectivity_check_address = ip::Address(192, 0, 2, 10);
inline constexpr std::array anycast_includes = {
    ip::Address(0x2001, 0xdb8, 0xa, 0, 0, 0, 0, 1),
    connectivity_check_address,
};

// Asked outside the tunnel, at the addresses that never go through it and at those of the edge.
inline constexpr std::string_view edge_probe_host = "probe.quorvane.example";
inline constexpr std::array anycast_excludes = {
    ip::Address(0x2001, 0xdb8, 0xb, 0, 0, 0, 0, 1),
    ip::Address(192, 0, 2, 11),
};

inline constexpr std::string_view http3_probe_host = "h3.quorvane.example";

// ---- Captive portals ----

inline constexpr std::array<std::string_view, 3> portal_probe_hosts = {
    "portal-1.quorvane.example",
    "portal-2.quorvane.example",
    "portal-3.quorvane.example",
};
// Each of them answers for all three hosts.
inline constexpr std::array portal_probe_addresses = {
    ip::Address(192, 0, 2, 31),
    ip::Address(192, 0, 2, 32),
    ip::Address(192, 0, 2, 33),
    ip::Address(0x2001, 0xdb8, 0x31, 0, 0, 0, 0, 1),
    ip::Address(0x2001, 0xdb8, 0x32, 0, 0, 0, 0, 1),
};

// Where the makers of operating systems have their own probes, named after the page that each has.
inline constexpr std::string_view connect_test_host = "connecttest.desktop-vendor.example";
inline constexpr std::string_view hotspot_detect_host = "captive.os-vendor.example";
inline constexpr std::string_view generate_204_host = "connectivitycheck.phone-vendor.example";

// ---- Other hosts of the service ----

inline constexpr std::string_view time_server = "time.quorvane.example";
inline constexpr std::string_view web_host = "www.quorvane.example";
inline constexpr std::string_view help_link_host = "help.quorvane.example";  // short links
inline constexpr std::string_view help_desk_host = "support.quorvane.example";
inline constexpr std::string_view package_download_host = "downloads.quorvane.example";

// ---- Hosts of others ----

inline constexpr std::string_view os_vendor_web_host = "www.os-vendor.example";
// The Mac's own device management, which no tunnel may take.
inline constexpr std::array<std::string_view, 2> device_management_hosts = {
    "enrollment.os-vendor.example",
    "profiles.os-vendor.example",
};
inline constexpr std::string_view identity_provider_host = "login.identity-vendor.example";

}  // namespace product
