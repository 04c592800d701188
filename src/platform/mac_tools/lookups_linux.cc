/*
 * Turns the configuration store, the DHCP clients' lease files and the state of network extensions
 * into texts for people. The public functions take nothing and return a string, so that they fit
 * Lookup::read; a failure or an empty result therefore becomes a sentence in that string. The
 * three key lookups differ only in the filter that they give to keys_text(), which collects keys,
 * fetches their values and formats them. Each call opens the store or reads the state anew.
 */
#include "mac_tools/lookups.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <filesystem>
#include <fstream>
#include <set>

#include "config_store/store.h"
#include "network_extension/system_state.h"

namespace mac_tools {

namespace {

using config_store::Dictionary;
using config_store::Store;

// In bytes. A larger file is left out whole, not cut.
constexpr std::uintmax_t largest_lease = 25'600;

// The store answers some keys from the kernel and cannot list those.
std::set<std::string> keys_of(const Store& store) {
  // These and the keys built from the services are guesses: keys_text() drops those for which the
  // store has no values. The set merges a key that is both guessed and listed, and sorts them all.
  std::set<std::string> keys{"State:/Network/Global/IPv4", "State:/Network/Global/IPv6"};
  for (const auto& service : store.services()) {
    keys.insert("Setup:/Network/Service/" + service.id + "/Interface");
    for (auto entity : {"IPv4", "IPv6", "DNS"})
      keys.insert("State:/Network/Service/" + service.id + '/' + entity);
    for (auto entity : {"IPv6", "AirPort", "CaptiveNetwork"})
      keys.insert("State:/Network/Interface/" + service.interface + '/' + entity);
  }
  for (auto& key : store.keys("", "")) keys.insert(std::move(key));
  return keys;
}

std::string text_of(const Dictionary& values) {
  std::string text;
  for (const auto& [property, value] : values) {
    const auto* list = std::get_if<config_store::Texts>(&value);
    text += fmt::format("  {}: {}\n", property,
                        list ? fmt::format("{}", fmt::join(*list, ", ")) : std::get<0>(value));
  }
  return text;
}

// The filter is a plain function pointer, so a lambda given here cannot capture anything.
std::string keys_text(bool (*is_wanted)(std::string_view key)) {
  auto store = Store::open();
  if (!store) return "The store cannot be read: " + store.error().message() + "\n";
  std::string text;
  for (const std::string& key : keys_of(*store)) {
    if (!is_wanted(key)) continue;
    if (auto values = store->get(key)) text += key + "\n" + text_of(*values) + "\n";
  }
  return text.empty() ? "It holds no such keys.\n" : text;
}

std::string_view name_of(network_extension::VpnStatus status) {
  // The status is the index, so the order must be that of VpnStatus, and a new status needs a name
  // here. The views point to literals and stay valid after the return.
  constexpr std::string_view names[] = {"Invalid",   "Disconnected", "Connecting",
                                        "Connected", "Reasserting",  "Disconnecting"};
  return names[int(status)];
}

std::string text_of(const network_extension::SystemState::Tunnel& tunnel) {
  const auto& configuration = tunnel.configuration;
  return fmt::format(
      "({}) {} \"{}\"\n  provider: {}\n  server: {}\n  enabled: {}\n  on demand: {}\n"
      "  enforces routes: {}\n  includes all networks: {}\n  from an administrator: {}\n",
      name_of(tunnel.status), configuration.id, configuration.localized_description,
      configuration.provider_bundle_identifier.value_or("none"), configuration.server_address,
      configuration.is_enabled, configuration.is_on_demand_enabled, configuration.enforce_routes,
      configuration.include_all_networks, tunnel.is_managed);
}

std::string text_of(const std::string& identifier,
                    const network_extension::ExtensionProperties& extension) {
  return fmt::format(
      "{} ({}/{})\n  enabled: {}\n  waits for the user's approval: {}\n  is being removed: {}\n",
      identifier, extension.bundle_short_version, extension.bundle_version, extension.is_enabled,
      extension.is_awaiting_user_approval, extension.is_uninstalling);
}

}  // namespace

std::string all_keys() {
  return keys_text([](std::string_view) { return true; });
}

std::string resolver_keys() {
  return keys_text([](std::string_view key) { return key.ends_with("/DNS"); });
}

std::string address_keys() {
  // Lets State:/Network/Global/IPv4 through, but neither the Setup: key of the same ending nor a
  // key that ends in /DNS.
  return keys_text([](std::string_view key) {
    return key.starts_with("State:") && (key.ends_with("/IPv4") || key.ends_with("/IPv6"));
  });
}

std::string wifi_networks() {
  auto store = Store::open();
  if (!store) return "The interfaces cannot be listed: " + store.error().message() + "\n";
  std::string text;
  for (const auto& service : store->services()) {
    auto name = config_store::wifi_name(service.interface);
    // Services on interfaces without a Wi-Fi name are passed over. A missing signal strength, in
    // contrast, still gives an entry, with "unknown" in place of, say, "-52 dBm".
    if (!name) continue;
    auto strength = config_store::wifi_signal_strength(service.interface);
    text += fmt::format("{}\n  SSID: {}\n  RSSI: {}\n", service.interface, *name,
                        strength ? fmt::format("{} dBm", *strength) : "unknown");
  }
  return text.empty() ? "This computer has no Wi-Fi interface.\n" : text;
}

std::string dhcp_leases() {
  std::string text;
  for (auto folder : {"/var/lib/dhcp", "/run/systemd/netif/leases", "/var/lib/NetworkManager"}) {
    std::error_code failure;
    // A folder that does not exist sets failure and gives an empty range, so clients that are not
    // installed are skipped.
    for (const auto& entry : std::filesystem::directory_iterator(folder, failure)) {
      std::string path = entry.path().string();
      // Looks at the whole path: below /run/systemd/netif/leases every file fits by its folder, in
      // /var/lib/NetworkManager only one with "lease" in its own name.
      bool is_lease = path.find("lease") != path.npos;
      // When file_size fails it returns the largest uintmax_t, which is above the limit, so such a
      // file is skipped too.
      if (!is_lease || !entry.is_regular_file(failure) || entry.file_size(failure) > largest_lease)
        continue;
      std::ifstream file(path);
      text += fmt::format("{}\n{}\n", path, std::string(std::istreambuf_iterator(file), {}));
    }
  }
  return text.empty() ? "No DHCP client of this computer has left a lease.\n" : text;
}

std::string vpn_configurations() {
  auto state = network_extension::read_state();
  if (!state) return "The VPN configurations cannot be read.\n";
  std::string text;
  for (const auto& tunnel : state->tunnels) text += text_of(tunnel);
  return text.empty() ? "There are no VPN configurations.\n" : text;
}

std::string system_extensions() {
  auto state = network_extension::read_state();
  if (!state) return "The state of the extensions cannot be read.\n";
  std::string text;
  for (const auto& [identifier, extension] : state->extensions)
    text += text_of(identifier, extension);
  // Must come before the configurations are added, whose text is never empty and would hide that
  // there is no extension.
  if (text.empty()) text = "No system extension is installed.\n";
  // Reads the state a second time, so the two parts can show different moments.
  return text + vpn_configurations();
}

}  // namespace mac_tools
