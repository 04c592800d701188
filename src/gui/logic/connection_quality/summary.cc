/*
 * Turns connection, network and device readings into the short texts of the diagnostics page. Each
 * function works only from its arguments, and the wording comes from the Texts it is given, which
 * is how the report can ask status_line for English. Missing data becomes an empty text, no_value
 * or a row left out, depending on the function. device_and_network builds the rows of the last
 * card and leaves the longer values to the helpers above it.
 */
#include "connection_quality/summary.h"

#include "connection_quality/connection_path.h"

namespace connection_quality {

using std::chrono::minutes;
using std::chrono::seconds;

Text status_line(const home::TunnelConnectionState& tunnel,
                 const home::UIStatusMessageState& status, const home::TroubleState& trouble,
                 const Texts& t) {
  // A problem with the daemon connection takes precedence over loading, so that it is not hidden
  // behind a message that all is being set up.
  if (trouble.is_loading && !status.daemon_connection_problem)
    return t.settingThingsUpOnlyTakesMoment();  // as the home page says
  // Without a reason the plain label is enough. With one, the tunnel's state picks the sentence
  // around it: Unable and Disconnected have their own, and all other states share the connecting
  // one.
  const Text reason = home::status_reason(tunnel, status, t);
  if (reason.empty()) return home::status_label(tunnel, status.daemon_connection_problem, t);
  if (tunnel.is<daemon_status::Unable>()) return t.diagnosticsPage_status_unableToConnect(reason);
  return tunnel.is<daemon_status::Disconnected>() ? t.disconnectedReason(reason)
                                                  : t.diagnosticsPage_status_connecting(reason);
}

// Without a known data center the company's name fills the sentence, where the report prints a
// question mark.
Text tunnel_line(const DiagnosticsState& connection, const Texts& t) {
  if (!connection.stats) return {};
  const auto& edge = connection.stats->edge_info;
  return t.viaDataCenter(to_text(connection.stats->protocol),
                         edge && !edge->colo.empty() ? Text(edge->colo) : t.companyName());
}

// Nothing known gives an empty text, but info is worded as poor here, whereas health_name calls it
// not known.
Text verdict(std::optional<Health> health, const Texts& t) {
  if (!health) return {};
  switch (*health) {
    case Health::ok:
      return t.goodConnection();
    case Health::degraded:
      return t.fairConnection();
    case Health::info:
    case Health::down:
      break;
  }
  return t.poorConnection();
}

// The switch has no default, so compilers can warn when a new Health value is not handled. The
// return after it serves down.
Text health_name(Health health, const Texts& t) {
  switch (health) {
    case Health::ok:
      return t.diagnosticsPage_health_good();
    case Health::info:
      return t.diagnosticsPage_health_notKnown();
    case Health::degraded:
      return t.diagnosticsPage_health_fair();
    case Health::down:
      break;
  }
  return t.diagnosticsPage_health_poor();
}

// ---- Device and network ----

namespace {

Text strength_text(WifiStrength strength, const Texts& t) {
  switch (strength) {
    case WifiStrength::excellent:
      return t.diagnosticsPage_deviceNetwork_signalExcellent();
    case WifiStrength::good:
      return t.diagnosticsPage_deviceNetwork_signalGood();
    case WifiStrength::fair:
      return t.diagnosticsPage_deviceNetwork_signalFair();
    case WifiStrength::poor:
      break;
  }
  return t.diagnosticsPage_deviceNetwork_signalPoor();
}

// Dividing one duration by another gives a plain number for the text. An age of 59 seconds is told
// in seconds, and one of exactly 60 as 1 minute.
Text signal_text(const WifiReading& wifi, const Texts& t) {
  const Text signal = wifi.age < minutes(1) ? t.diagnosticsPage_deviceNetwork_wifiSignalSecondsAgo(
                                                  wifi.rssi_dbm, wifi.age / seconds(1))
                                            : t.diagnosticsPage_deviceNetwork_wifiSignalMinutesAgo(
                                                  wifi.rssi_dbm, wifi.age / minutes(1));
  return both(strength_text(wifi_strength(wifi.rssi_dbm), t), signal, t);
}

// Names two servers at most and counts the rest: of four, the first two are named and 2 is passed
// as the number left.
Text servers_text(const std::vector<std::string>& servers, const Texts& t) {
  if (servers.empty()) return no_value;
  if (servers.size() == 1) return servers[0];
  if (servers.size() == 2) return servers[0] + ", " + servers[1];
  return t.diagnosticsPage_deviceNetwork_resolverListMore(servers[0], servers[1],
                                                          servers.size() - 2);
}

Text dns_text(const vayl_ipc::DnsStats& dns, const Texts& t) {
  // Returns early because the share below divides by the total.
  if (dns.total == 0) return t.diagnosticsPage_deviceNetwork_dnsNoQueries();
  const double average = dns.avg_duration_millis;
  // An answer that there are no such records is still an answer. With 200 queries, 180 successes
  // and 15 without records, 97.5 percent are answered. The factor 100.0 also keeps the division
  // from being one of integers.
  const double answered = 100.0 * (dns.success + dns.no_records_found) / dns.total;
  Text text =
      both(average < 1 ? t.diagnosticsPage_deviceNetwork_dnsAverageUnderOneMs()
                       : t.diagnosticsPage_deviceNetwork_dnsAverageLatency(rounded(average, 0)),
           t.diagnosticsPage_deviceNetwork_dnsAnsweredPercent(rounded(answered, 1)), t);
  // Timeouts are mentioned only when there are some, so the usual text stays short.
  if (dns.timed_out > 0)
    text = both(text, t.diagnosticsPage_deviceNetwork_dnsTimedOut(dns.timed_out), t);
  return text;
}

Text battery_text(const BatteryReading& battery, const Texts& t) {
  const double level = rounded(battery.level_percent, 0);
  Text text = battery.charging ? t.diagnosticsPage_deviceNetwork_batteryCharging(level)
                               : t.diagnosticsPage_deviceNetwork_batteryLevel(level);
  // Not every battery reading has a cycle count; without it the level stands alone.
  if (!battery.cycles) return text;
  return both(text, t.diagnosticsPage_deviceNetwork_batteryCycles(*battery.cycles), t);
}

}  // namespace

// The rows appear in the order of the calls to add. load may be null, which leaves out the signal,
// battery and disk rows.
std::vector<DetailRow> device_and_network(const DiagnosticsState& connection,
                                          const SystemLoadSample* load,
                                          std::optional<bool> has_captive_portal, const Texts& t) {
  std::vector<DetailRow> rows;
  // Only the Wi-Fi signal passes a health; the other rows carry none.
  const auto add = [&](Text label, Text value, std::optional<Health> health = {}) {
    rows.push_back({std::move(label), std::move(value), health});
  };
  const auto& network = connection.network;
  if (network && network->ipv4) {
    const auto& interface = *network->ipv4;
    add(t.diagnosticsPage_deviceNetwork_network(),
        both(interface_text(interface.kind, t), interface.name, t));
    add(t.diagnosticsPage_deviceNetwork_ipAddress(), interface.addr.to_text());
    add(t.diagnosticsPage_deviceNetwork_gateway(),
        interface.gateway ? Text(interface.gateway->to_text()) : Text(no_value));
  }
  if (network && network->ipv6)
    add(t.diagnosticsPage_deviceNetwork_ipv6Address(), network->ipv6->addr.to_text());
  // A Wi-Fi reading is shown only while the primary interface is Wi-Fi, so a machine that is
  // mainly on cable does not show a signal it does not depend on.
  const bool is_wifi = network && network->primary() &&
                       std::holds_alternative<machine::WiFi>(network->primary()->kind);
  if (load && load->wifi && is_wifi)
    add(t.wiFiSignal(), signal_text(*load->wifi, t),
        health_of(wifi_strength(load->wifi->rssi_dbm)));
  if (network)
    add(t.diagnosticsPage_deviceNetwork_networkDns(), servers_text(network->dns_servers, t));
  // Query statistics say something only while the DNS proxy is on, so the row depends on that and
  // not just on their presence.
  if (connection.dns_stats && connection.dns_stats->dns_proxy_enabled)
    add(t.diagnosticsPage_deviceNetwork_quorvaneDns(), dns_text(*connection.dns_stats, t));
  if (connection.stats && connection.stats->edge_info && !connection.stats->edge_info->colo.empty())
    add(t.quorvaneDataCenter2(), connection.stats->edge_info->colo);
  // This row is added in any case. Its optional has three meanings: not known, found, and none
  // found.
  add(t.diagnosticsPage_deviceNetwork_captivePortal(),
      !has_captive_portal   ? Text(no_value)
      : *has_captive_portal ? t.diagnosticsPage_deviceNetwork_captivePortalDetected()
                            : t.diagnosticsPage_deviceNetwork_captivePortalNone());
  if (load && load->battery)
    add(t.diagnosticsPage_deviceNetwork_battery(), battery_text(*load->battery, t));
  if (load)
    add(t.diagnosticsPage_deviceNetwork_disk(),
        t.diagnosticsPage_deviceNetwork_diskFull(rounded(load->disk_percent, 0)));
  return rows;
}

}  // namespace connection_quality
