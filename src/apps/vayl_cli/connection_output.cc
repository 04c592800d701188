/*
 * Turns what the daemon and the network information report into the two forms of a command's
 * output, text for people and JSON for scripts. The functions keep no state and send nothing: they
 * get a finished value and return a CliOutput, and the helpers above them supply words, addresses
 * and parts of either form. The text comes largely from the values' own to_text, and the JSON
 * either from wire_form as a whole or from keys chosen here. confirmation_for differs in that it
 * adds to a success message.
 */
#include "vayl_cli/connection_output.h"

#include "daemon_status/daemon_status.h"
#include "network_info/network_info.h"
#include "network_info/tunnel_interface.h"
#include "text/format.h"
#include "vayl_ipc/answers.h"
#include "vayl_stats/vayl_stats.h"

namespace vayl_cli {
namespace {

// The word goes into the text and the JSON alike, so changing one affects scripts too. A status
// that is none of the three named here comes out as "Unable".
std::string_view word_for(const daemon_status::DaemonStatus& status) {
  if (std::holds_alternative<daemon_status::Disconnected>(status)) return "Disconnected";
  if (std::holds_alternative<daemon_status::Connecting>(status)) return "Connecting";
  return std::holds_alternative<daemon_status::Connected>(status) ? "Connected" : "Unable";
}

ip::Address v4_endpoint(const vayl_stats::VaylStats& stats) {
  return ip::Address(std::span(stats.v4_endpoint));
}

ip::Address v6_endpoint(const vayl_stats::VaylStats& stats) {
  // The binding needs exactly eight parts, so a change in the size of the field stops the build
  // here instead of yielding a wrong address.
  const auto [a, b, c, d, e, f, g, h] = stats.v6_endpoint;
  return {a, b, c, d, e, f, g, h};
}

// The endpoints are given even when there is no edge connection; only the second line changes.
std::string tunnel_lines(const vayl_stats::VaylStats& stats) {
  const auto& edge = stats.edge_info;
  return fmt::format("Tunnel endpoints: {}, {}\n{}", v4_endpoint(stats), v6_endpoint(stats),
                     edge ? fmt::format("Edge info: colo={} metal={}", edge->colo, edge->metal)
                          : "No edge connection");
}

// A kind that is not listed becomes "unknown", so a new one must be added here to get a word of
// its own.
std::string_view word_for(const machine::IfaceKind& kind) {
  if (std::holds_alternative<machine::Ethernet>(kind)) return "ethernet";
  if (std::holds_alternative<machine::Cellular>(kind)) return "cellular";
  if (std::holds_alternative<machine::TunnelInterface>(kind)) return "tunnel";
  return std::holds_alternative<machine::WiFi>(kind) ? "wifi" : "unknown";
}

json::Object interface_form(const network_info::Interface& interface) {
  json::Object form{{"id", interface.id},
                    {"name", interface.name},
                    {"address", json_of(interface.addr)},
                    {"kind", word_for(interface.kind)}};
  // The two keys below are left out when they don't apply, rather than set to null: "ssid" is
  // there for Wi-Fi alone, and "gateway" only if the interface has one.
  if (const auto* wifi = std::get_if<machine::WiFi>(&interface.kind)) form["ssid"] = wifi->ssid;
  if (interface.gateway) form["gateway"] = json_of(interface.gateway);
  return form;
}

}  // namespace

CliOutput status_output(const daemon_status::DaemonStatus& status) {
  const std::string_view word = word_for(status);
  const daemon_status::StatusReason reason = status.reason();
  // The same reason is labelled by the status: "Network" when connected, and "Reason" for the
  // other three words.
  return {fmt::format("Status update: {}\n{}: {}", word, word == "Connected" ? "Network" : "Reason",
                      reason),
          json::Object{{"status", word}, {"reason", wire_form(reason)}}};
}

// A warning is due only for proxy mode over WireGuard; in other cases the result is plain success.
// It is added to the text alone, so the JSON form stays that of a success. A consumer also gets
// the command that changes the protocol.
CliOutput confirmation_for(bool is_proxy, settings::VaylTunnelProtocol protocol, bool is_consumer) {
  CliOutput done = CliOutput::success();
  if (!is_proxy || protocol != settings::VaylTunnelProtocol::Wireguard) return done;
  done.text += "\nThe local proxy does not work over WireGuard.";
  if (is_consumer) done.text += " Run \"vayl-cli tunnel protocol set MASQUE\" to use it.";
  return done;
}

// The wire form must contain "estimated_loss", since the result of the lookup is dereferenced
// directly; renaming that field means changing the key here as well.
CliOutput tunnel_stats_output(const vayl_stats::VaylStats& stats) {
  // The loss has the digits of a float there; as a double 0.1 would be 0.10000000149011612.
  const json::Value wire = wire_form(stats);
  // "tls" and "edge" are null when the daemon reports none, so their keys are present either way,
  // unlike the optional ones in interface_form.
  return {stats.to_text(),
          json::Object{{"v4_endpoint", json_of(v4_endpoint(stats))},
                       {"v6_endpoint", json_of(v6_endpoint(stats))},
                       {"vayl_is_on", stats.vayl_is_on},
                       {"secs_since_last_handshake", stats.time_since_handshake},
                       {"bytes_sent", stats.bytes_sent},
                       {"bytes_received", stats.bytes_received},
                       {"estimated_latency_ms", stats.estimated_latency_ms},
                       {"estimated_loss", *wire.find("estimated_loss")},
                       {"protocol", to_text(stats.protocol)},
                       {"tls", stats.tls_info ? wire_form(*stats.tls_info) : nullptr},
                       {"edge", stats.edge_info ? wire_form(*stats.edge_info) : nullptr}}};
}

CliOutput dns_stats_output(const vayl_ipc::DnsStats& stats) {
  return {stats.to_text(), wire_form(stats)};
}

// "disabled" is in both forms, so a script can test it first and look for "fallbacks" when it is
// false.
CliOutput default_fallbacks_output(const vayl_ipc::DefaultDnsFallbacks& fallbacks) {
  const auto* in_use = std::get_if<vayl_ipc::Fallbacks>(&fallbacks);
  if (!in_use) return {"disabled", json::Object{{"disabled", true}}};
  std::string text = "Default Fallbacks:";
  for (const auto& resolver : in_use->resolvers) text += "\n" + resolver.to_text();
  return {text, json::Object{{"disabled", false}, {"fallbacks", json_of(in_use->resolvers)}}};
}

// Each of the three parts has its own words for being absent, so the text shows which one is
// missing. The JSON is the whole status and does not depend on these choices.
CliOutput global_acceleration_output(const vayl_ipc::GlobalAccelerationStatus& status) {
  const auto& chosen = status.global_acceleration_override;
  return {
      fmt::format("{}\n{}\n{}", status.vayl_stats ? tunnel_lines(*status.vayl_stats) : "No tunnel",
                  status.global_acceleration ? status.global_acceleration->to_text()
                                             : "No Global Acceleration configured",
                  chosen ? "Global Acceleration override: " + to_debug(*chosen)
                         : "No Global Acceleration override"),
      wire_form(status)};
}

// The JSON gives just the first interface of each address family, and a family without interfaces
// has no key. The test for emptiness has to come before front(), which is undefined on an empty
// list.
CliOutput network_output(const network_info::NetworkInfo& network,
                         const std::optional<network_info::VaylTunnelInterface>& tunnel) {
  std::string text = network.to_text() + '\n';
  json::Object form;
  if (!network.v4_ifaces.empty()) form["v4_iface"] = interface_form(network.v4_ifaces.front());
  if (!network.v6_ifaces.empty()) form["v6_iface"] = interface_form(network.v6_ifaces.front());
  form["dns_servers"] = json_of(network.all_dns_servers());
  form["captive_portal_detected"] = network.captive_network;
  // Without a tunnel both forms lack this section. The heading starts on its own line thanks to
  // the line break added after the network's text.
  if (tunnel) {
    text += "VAYL Tunnel Interface:\n" + tunnel->to_text();
    form["tunnel_iface"] = json::Object{{"index", tunnel->index}, {"name", tunnel->name}};
  }
  return {std::move(text), std::move(form)};
}

}  // namespace vayl_cli
