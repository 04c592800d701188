/*
 * Reads the network info off the calling thread, picks out the Wi-Fi interfaces of both address
 * families, and settles on one of them. One interface is taken without a question, and several are
 * put to the user through the dialogue. An empty list and a dismissed dialogue both end as errors
 * whose text is meant for the user.
 */
#include "vayl_diag/wifi_choice.h"

#include <fmt/format.h>

#include <algorithm>

#include "error/try.h"
#include "events/log.h"
#include "network_info/collect.h"

namespace vayl_diag {

async::Task<error::Result<std::vector<WifiInterface>>> find_wifi_interfaces() {
  auto network = co_await network_info::collect_off_thread();
  if (!network)
    co_return std::unexpected("Failed to collect network info. Cannot determine WiFi interfaces");
  std::vector<WifiInterface> found;
  for (const auto* interfaces : {&network->v4_ifaces, &network->v6_ifaces}) {
    for (const network_info::Interface& interface : *interfaces) {
      const auto* wifi = std::get_if<machine::WiFi>(&interface.kind);
      // An interface with both IPv4 and IPv6 addresses can stand in both lists, so a name that is
      // already there is skipped. The IPv4 list is read first, and its entry is the one kept.
      if (wifi && !std::ranges::count(found, interface.name, &WifiInterface::name))
        found.push_back({interface.name, wifi->ssid});
    }
  }
  co_return found;
}

async::Task<error::Result<WifiInterface>> choose_wifi_interface(
    Dialogue* dialogue, std::vector<WifiInterface> interfaces) {
  if (interfaces.empty())
    co_return std::unexpected(
        "Currently not connected to a Wi-Fi network. Please connect to the network you are having "
        "difficulties with and re-run this command");
  if (interfaces.size() == 1) co_return interfaces.front();
  LOG_INFO(
      "You are connected to multiple WiFi networks. If you do not see the network that is causing "
      "issues,then please press q or ESC and make sure you are currently connected");
  std::vector<std::string> lines;
  for (const auto& [name, ssid] : interfaces)
    lines.push_back(fmt::format("{} (interface: {})", ssid, name));
  // `lines` has the order of `interfaces`, so the index that comes back fits both: 1 means the
  // second line and interfaces[1].
  const auto chosen = CO_TRY(
      co_await dialogue->choose("Please choose the network that has a captive portal:", lines),
      "Should be able to choose interface");
  if (!chosen) co_return std::unexpected("No network was chosen");
  co_return interfaces[*chosen];
}

}  // namespace vayl_diag
