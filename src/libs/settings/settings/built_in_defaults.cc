/*
 * Builds the lowest settings layer from a TOML text compiled into the program. The text is parsed
 * anew on each call, and a setting that it leaves out stays unset in the layer.
 */
#include "settings/built_in_defaults.h"

#include <stdexcept>

#include "toml/toml.h"

namespace settings {
namespace {

// The compiler sees only a string here, so a value of the wrong type shows up when
// `built_in_defaults` runs. Lines behind `#` are TOML comments, which is why `auto_connect` gets
// no default.
constexpr std::string_view document =
    R"toml(# Specifies the base layer defaults for GlobalConfiguration

always_on = false
switch_locked = false
# /// How many seconds to allow disconnection until automatically reconnecting
# pub auto_connect: Option<u64>,
operation_mode = "Vayl"
disable_for_wifi = false
disable_for_ethernet = false
onboarding = true
service_recovery_task_enabled = true
fallback_domains = [
    "corp",
    "domain",
    "home",
    "home.arpa",
    "host",
    "internal",
    "intranet",
    "invalid",
    "lan",
    "local",
    "localdomain",
    "localhost",
    "private",
    "test",
]
# Port to be used in SOCKS/HTTP proxy mode
proxy_port = 40000
disable_auto_fallback = false
# Allow automatic LAN inclusion override routes for non-RFC1918 primary IPv4 subnets
allow_unrestricted_lan_override = false
# Use PMTUD to find the PMTU if using MASQUE
enable_pmtud = true
# Route macOS traffic through the Network Extension packet tunnel instead of the in-daemon utun
tunnel_provider = "daemon"
# Enforce the macOS packet-tunnel VPN configuration's routes
enforce_routes = false
# Clamp the TCP MSS option on DoH handshake packets
enable_doh_mss_clamp = true
)toml";

}  // namespace

OptionalGlobalConfiguration built_in_defaults() {
  auto layer = record::from_document<OptionalGlobalConfiguration>(toml::parse(document));
  if (layer) return *std::move(layer);
  // The text belongs to the program, so a failure is a programming error and not bad input from a
  // user.
  throw std::logic_error("to parse defaults from hardcoded defaults.toml: " +
                         layer.error().to_text());
}

}  // namespace settings
