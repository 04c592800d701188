/*
 * Turns the facts gathered during a start into labelled counters, and keeps the number of edge
 * addresses tried in a gauge. Counters and the gauge's reset go straight to the recorder, while
 * the transfer of the gauge into a histogram is requested over the bus. The reset and the transfer
 * have to name the same gauge and component.
 */
#include "vayl_connection/start_stats.h"

#include <array>

#include "bus/send.h"
#include "settings/queries.h"
#include "stats/recorder.h"
#include "text/enum_table.h"
#include "vayl_stats/messages.h"

namespace vayl_connection {
namespace {

using connect_attempt::ConnectAttemptStage;
using stats::StatisticsRecorder;

constexpr std::string_view component = "connection_status";

// The kind is used as an index without a bounds check, so the eight labels must stand in the order
// of the enumerators: kind 7 gives "tunnel_only". A new mode needs its label at the matching
// place.
std::string label_of(settings::OperationMode mode) {
  return std::array{"doh",      "dot",   "vayl",         "vayl+doh",
                    "vayl+dot", "proxy", "posture_only", "tunnel_only"}[mode.kind()];
}

std::string label_of(vayl_stats::TunnelConnectionProtocol protocol) {
  constexpr text::EnumTable<vayl_stats::TunnelConnectionProtocol> labels{
      {"wireguard", "http3", "http2", "none"}};
  return labels[protocol];
}

}  // namespace

void record_stats(const connect_attempt::AttemptFacts& facts, settings::OperationMode mode,
                  bool failed) {
  // A start that recorded no stage is judged by the default one.
  ConnectAttemptStage stage = facts.last_stage.value_or(ConnectAttemptStage());
  bool behind_portal = stage.kind == ConnectAttemptStage::DetectedCaptivePortal;
  if (!behind_portal && !stage.has_passed_portal()) return;

  std::vector<stats::Label> labels = {{"mode", label_of(mode)}};
  if (facts.captive_portal_ssid) labels.push_back({"ssid", *facts.captive_portal_ssid});
  // Both are needed: a protocol known from the facts is left out if the mode has no tunnel.
  if (has_tunnel(mode) && facts.last_tunnel_protocol)
    labels.push_back({"protocol", label_of(*facts.last_tunnel_protocol)});
  labels.push_back({"captive-portal", behind_portal ? "detected" : "authenticated"});
  // A successful start may also know its last component, but gets no such label. A component other
  // than the tunnel counts as "dns_proxy".
  if (auto last = facts.last_attempted_component; failed && last) {
    bool is_tunnel = last == connect_attempt::AttemptedComponent::Tunnel;
    labels.push_back({"failed-component", is_tunnel ? "tunnel" : "dns_proxy"});
  }
  StatisticsRecorder::counter_with_labels(failed ? "conn_failure" : "conn_success", component,
                                          labels)
      .increment();
}

void record_data_plane_connect(bool use_network_extension) {
  StatisticsRecorder::counter_with_label(
      "data_plane_connect", component,
      {"data_plane", use_network_extension ? "network_extension" : "daemon"})
      .increment();
}

void reset_edge_attempts() {
  StatisticsRecorder::gauge("conn_attempts_current", "happy_eyeballs").set(0);
}

async::Task<> record_edge_attempts() {
  co_await bus::send(vayl_stats::RecordIntoHistogramInfo{.gauge_key = "conn_attempts_current",
                                                         .histogram_key = "conn_attempts_all",
                                                         .component = "happy_eyeballs"});
}

}  // namespace vayl_connection
