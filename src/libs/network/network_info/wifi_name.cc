/*
 * Determines the name of a Wi-Fi network, first from the system and then from the lease file of
 * the DHCP client. A failure on the way leads to the next source or to an empty string, never to
 * an error for the caller. Only a lease that cannot be parsed is reported.
 */
#include "network_info/wifi_name.h"

#include "events/log.h"
#include "events/log_cache.h"
#include "fs/file.h"
#include "platform/paths.h"
#include "plist/plist.h"

namespace network_info {

namespace {

void report_unreadable_lease(const std::string& path, const plist::Error& error) {
  // The cache is asked with the whole message, so a different path or parse error counts as a new
  // report. A repeat that it holds back still goes to the trace log.
  static auto& recent = *new events::LogCache(std::chrono::hours(24));
  std::string message = "Failed to parse DHCP lease plist file '" + platform::unresolve(path) +
                        "': " + error.to_text();
  if (auto suppressed = recent.should_log(message)) {
    LOG_WARN("{}", message).with("trace_log_count", *suppressed);
  } else {
    LOG_TRACE("{}", message);
  }
}

// A lease for another address is that of an earlier network.
std::string ssid_from_dhcp_lease(const ip::Address& expected, const std::string& path) {
  auto bytes = fs::read_nofollow(path);
  if (!bytes) return "";
  auto list = plist::parse(*bytes);
  if (!list) {
    report_unreadable_lease(path, list.error());
    return "";
  }
  // A list that is no dictionary, a missing key and a value that is no text all give an empty
  // string.
  auto text = [lease = list->as_dictionary()](std::string_view key) {
    const plist::Value* value = lease ? lease->find(key) : nullptr;
    return value && value->as_string() ? *value->as_string() : "";
  };
  return ip::Address::from_text(text("IPAddress")) == expected ? text("SSID") : "";
}

}  // namespace

std::string wifi_name(const DynamicStore& store, const InterfaceName& device,
                      const ip::Address& address) {
  if (store.interface_state(device, "AirPort")) {
    LOG_TRACE("Retrieving SSID").with("interface_name", device);
    std::string name = config_store::wifi_name(device).value_or("");
    // The system may put this placeholder where the name would be, so it counts as no name and the
    // lease is tried.
    if (!name.empty() && name != "<redacted>") return name;
  }
  return ssid_from_dhcp_lease(address,
                              platform::resolve("/var/db/dhcpclient/leases/" + device + ".plist"));
}

}  // namespace network_info
