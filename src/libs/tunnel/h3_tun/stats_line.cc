/*
 * Writes one round of tunnel statistics as a single debug event under the target
 * "vayl-connection-stats". It keeps no state and takes four inputs: the edge's last known figures,
 * the client's socket figures, the tunnel's packet counts and whatever further fields the edge
 * sent. Prefixes keep the two ends of the connection apart: `edge_` for what the edge measured,
 * `client_` for what was measured here. The caller decides how fresh the edge's part is; nothing
 * in the line itself tells a fresh value from an old one.
 */
#include "h3_tun/stats_line.h"

#include "events/log.h"
#include "record/describe.h"

namespace h3_tun {

// Tools read these names, the misspelt one too.
void log_stats(const exolane_vayl_client::StatsFields& edge,
               const corvel_async::SocketStats& client, const MasqueTunnelPacketStats& packets,
               const json::Object& extra_fields) {
  // Empty while the socket has recorded no exit from startup. The three fields derived from it
  // below are still written then, each as an empty optional, so the set of names in the line stays
  // the same. It is a reference into `client` and copies nothing.
  const auto& exit = client.startup_exit;
  // The edge's figures sit on two levels: those in `edge.common` are the ones that are also
  // published for both directions, the rest belong to the edge's report alone. `cwnd` and `reason`
  // are wrapped in an optional here, whereas `bandwidth` is already one, so it can be missing even
  // when there was a startup exit. The extra fields go in as one JSON text under a single name,
  // which keeps a key chosen by the edge from clashing with a name in this list. For a round
  // without an answer the caller leaves that object empty.
  LOG_DEBUG_TO("vayl-connection-stats", "Reported tunnel stats")
      .with("stats_type", "quic")
      .with("edge_rtt_us", edge.common.rtt_us)
      .with("edge_min_rtt_us", edge.common.min_rtt_us)
      .with("edge_rtt_var_us", edge.common.rtt_var_us)
      .with("edge_packets_sent", edge.common.packets_sent)
      .with("edge_packets_recvd", edge.common.packets_recvd)
      .with("edge_packets_lost", edge.common.packets_lost)
      .with("edge_packets_lost_spurious", edge.packets_lost_spurious)
      .with("edge_packets_retrans", edge.common.packets_retrans)
      .with("edge_bytes_sent", edge.common.bytes_sent)
      .with("edge_bytes_recvd", edge.common.bytes_recvd)
      .with("edge_bytes_lost", edge.common.bytes_lost)
      .with("edge_bytes_retrans", edge.common.bytes_retrans)
      .with("edge_pmtu", edge.pmtu)
      .with("edge_max_rtt_us", edge.max_rtt_us)
      .with("edge_cwnd", edge.cwnd)
      .with("edge_delivery_rate", edge.delivery_rate)
      .with("edge_path_migration_count", edge.path_migration_count)
      .with("client_pmtu", client.pmtu)
      .with("client_rtt_us", client.rtt_us)
      .with("client_min_rtt_us", client.min_rtt_us)
      .with("client_max_rtt_us", client.max_rtt_us)
      .with("client_rtt_var_us", client.rtt_var_us)
      .with("client_cwnd", client.cwnd)
      .with("client_total_pto_count", client.total_pto_count)
      .with("client_packets_sent", client.packets_sent)
      .with("client_packets_recvd", client.packets_recvd)
      .with("client_packets_lost", client.packets_lost)
      .with("client_packets_lost_spurious", client.packets_lost_spurious)
      .with("client_packets_retrans", client.packets_retrans)
      .with("client_bytes_sent", client.bytes_sent)
      .with("client_bytes_recvd", client.bytes_recvd)
      .with("client_bytes_lost", client.bytes_lost)
      .with("client_bytes_retrans", client.bytes_retrans)
      .with("client_rx_data", client.rx_data)
      .with("client_max_rx_data", client.max_rx_data)
      .with("client_tx_data", client.tx_data)
      .with("client_max_tx_data", client.max_tx_data)
      .with("client_tx_buffered", client.tx_buffered)
      .with("client_bytes_unsent", client.bytes_unsent)
      .with("client_delivery_rate", client.delivery_rate)
      .with("client_pacing_rate_bytes_per_sec", client.pacing_rate_bytes_per_sec)
      .with("client_max_bandwidth", record::to_debug(client.max_bandwidth))
      .with("client_startup_exit_cwnd",
            record::to_debug(exit ? std::optional(exit->cwnd) : std::nullopt))
      .with("client_startup_exit_bandwith", record::to_debug(exit ? exit->bandwidth : std::nullopt))
      .with("client_startup_exit_reason",
            record::to_debug(exit ? std::optional(exit->reason) : std::nullopt))
      .with("client_bytes_in_flight_duration_us", client.bytes_in_flight_duration_us)
      .with("client_flow_control_recv_win_bytes", client.flow_control_recv_win_bytes)
      .with("client_flow_control_send_win_bytes", client.flow_control_send_win_bytes)
      .with("client_local_bidi_streams_opened", client.local_bidi_streams_opened)
      .with("client_local_bidi_streams_left", client.local_bidi_streams_left)
      .with("client_peer_bidi_streams_opened", client.peer_bidi_streams_opened)
      .with("client_peer_bidi_streams_left", client.peer_bidi_streams_left)
      .with("client_streams_collected", client.streams_collected)
      .with("client_receive_buffer_sum", client.receive_buffer_sum)
      .with("client_receive_buffer_len_sum", client.receive_buffer_len_sum)
      .with("client_send_buffer_sum", client.send_buffer_sum)
      .with("client_rx_data_unconsumed", client.rx_data_unconsumed)
      .with("client_max_rx_data_unconsumed", client.max_rx_data_unconsumed)
      .with("client_max_rx_data_next", client.max_rx_data_next)
      .with("client_flow_control_window", client.flow_control_window)
      .with("client_dgram_drops", client.dgram_drops)
      .with("client_tunnel_packets_sent", packets.sent)
      .with("client_tunnel_packets_recvd", packets.received)
      .with("extra_fields", json::Value(extra_fields).to_json());
}

}  // namespace h3_tun
