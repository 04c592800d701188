/*
 * Copies a connection's counters into a snapshot, flattens that into one record, and lists the
 * fields of the records by name. from_conn is the only step that touches the connection;
 * as_socket_stats works on the copy alone, so it can run later and gives the same answer each
 * time. The descriptions at the end hand each member to the record library, and they have to be
 * kept in step with the structs in the header.
 */
#include "corvel_async/statistics.h"

#include "record/describe.h"

namespace corvel_async {
namespace {

// The cast goes by number and not by name, so both enumerations must keep the same order: Loss is
// 0 and ConservativeSlowStartRounds is 3 on this side. The braces fill StartupExit by position, so
// the order of its members matters too.
StartupExit as_record(const corvel::StartupExit& exit) {
  return {exit.cwnd, exit.bandwidth, static_cast<StartupExitReason>(exit.reason)};
}

}  // namespace

// The drops are passed in because they are counted outside the connection, for example by
// StreamCtx::send_datagram.
QuicConnectionStats QuicConnectionStats::from_conn(const corvel::Connection& connection,
                                                   const DatagramDropStats& drops) {
  QuicConnectionStats snapshot{
      .stats = connection.stats(), .flow = connection.flow_stats(), .dgram_drops = drops};
  for (const corvel::PathStatistics& path : connection.path_stats()) {
    // Time in flight is summed over the paths, while the other path numbers come from the first
    // one only. With paths of 30 ms and 20 ms the sum is 50 ms, and path_stats holds the first
    // path. Without paths the sum stays zero and path_stats empty.
    snapshot.bytes_in_flight_duration += path.bytes_in_flight_duration;
    if (!snapshot.path_stats) snapshot.path_stats = path;
  }
  return snapshot;
}

SocketStats QuicConnectionStats::as_socket_stats() const {
  using namespace std::chrono_literals;
  // Before there is a path, a default PathStatistics stands in, so that the fields below need no
  // check of their own.
  corvel::PathStatistics path = path_stats.value_or(corvel::PathStatistics());
  // Designated initializers must follow the order in which SocketStats declares its members, so a
  // member that moves there has to move here. Dividing by 1us makes a plain count: a smoothed
  // round trip of 25 ms becomes 25000. The windows are unsigned differences and rely on the limit
  // being no smaller than the count. With max_rx_data 10000000, rx_data 4000000 and 3000000
  // consumed, flow_control_recv_win_bytes is 6000000, rx_data_unconsumed 1000000 and
  // max_rx_data_unconsumed 7000000.
  return {
      .pmtu = static_cast<std::uint16_t>(path.pmtu),
      .rtt_us = path.smoothed_rtt / 1us,
      .min_rtt_us = path.min_rtt.value_or(0us) / 1us,
      .max_rtt_us = path.max_rtt.value_or(0us) / 1us,
      .rtt_var_us = path.rtt_variation / 1us,
      .cwnd = path.congestion_window,
      .total_pto_count = path.pto_count,
      .packets_sent = stats.packets_sent,
      .packets_recvd = stats.packets_received,
      .packets_lost = stats.packets_lost,
      .packets_lost_spurious = stats.packets_lost_spurious,
      .packets_retrans = stats.frames_retransmitted,
      .bytes_sent = stats.bytes_sent,
      .bytes_recvd = stats.bytes_received,
      .bytes_lost = stats.bytes_lost,
      .bytes_retrans = stats.stream_bytes_retransmitted,
      .rx_data = flow.rx_data,
      .max_rx_data = flow.max_rx_data,
      .tx_data = flow.tx_data,
      .max_tx_data = flow.max_tx_data,
      .tx_buffered = flow.tx_buffered,
      .bytes_unsent = flow.tx_buffered,
      .delivery_rate = path.delivery_rate,
      .pacing_rate_bytes_per_sec = path.pacing_rate,
      .max_bandwidth = path.max_bandwidth,
      .startup_exit = path.startup_exit.transform(as_record),
      .bytes_in_flight_duration_us = static_cast<std::uint64_t>(bytes_in_flight_duration / 1us),
      .flow_control_recv_win_bytes = flow.max_rx_data - flow.rx_data,
      .flow_control_send_win_bytes = flow.max_tx_data - flow.tx_data,
      .local_bidi_streams_opened = flow.local_bidi_streams_opened,
      .local_bidi_streams_left = flow.local_bidi_streams_left,
      .peer_bidi_streams_opened = flow.peer_bidi_streams_opened,
      .peer_bidi_streams_left = flow.peer_bidi_streams_left,
      .streams_collected = flow.streams_collected,
      .receive_buffer_sum = flow.receive_buffer_sum,
      .receive_buffer_len_sum = flow.receive_buffer_len_sum,
      .send_buffer_sum = flow.send_buffer_sum,
      .rx_data_unconsumed = flow.rx_data - flow.rx_data_consumed,
      .max_rx_data_unconsumed = flow.max_rx_data - flow.rx_data_consumed,
      .max_rx_data_next = flow.max_rx_data_next,
      .flow_control_window = flow.flow_control_window,
      .dgram_drops = dgram_drops,
  };
}

// The total goes out beside its parts, so adding up all the fields would count each drop twice.
DESCRIBE_RECORD(DatagramDropStats) {
  record.field("total", total);
  record.field("queue_full", queue_full);
  record.field("too_large", too_large);
  record.field("invalid_state", invalid_state);
  record.field("inbound_queue_full", inbound_queue_full);
  record.field("purged", purged);
}

// as_record passes on whatever number the library gives, so a reason added there needs an
// enumerator in the header and a line here.
DESCRIBE_ENUMERATION(StartupExitReason) {
  enumeration.value<StartupExitReason::Loss>("Loss", "Loss");
  enumeration.value<StartupExitReason::BandwidthPlateau>("BandwidthPlateau", "BandwidthPlateau");
  enumeration.value<StartupExitReason::PersistentQueue>("PersistentQueue", "PersistentQueue");
  enumeration.value<StartupExitReason::ConservativeSlowStartRounds>("ConservativeSlowStartRounds",
                                                                    "ConservativeSlowStartRounds");
}

DESCRIBE_RECORD(StartupExit) {
  record.field("cwnd", cwnd);
  record.field("bandwidth", bandwidth);
  record.field("reason", reason);
}

// The quoted name and the member are written separately: whoever renames a member must decide
// whether the name that readers see changes as well.
DESCRIBE_RECORD(SocketStats) {
  record.field("pmtu", pmtu);
  record.field("rtt_us", rtt_us);
  record.field("min_rtt_us", min_rtt_us);
  record.field("max_rtt_us", max_rtt_us);
  record.field("rtt_var_us", rtt_var_us);
  record.field("cwnd", cwnd);
  record.field("total_pto_count", total_pto_count);
  record.field("packets_sent", packets_sent);
  record.field("packets_recvd", packets_recvd);
  record.field("packets_lost", packets_lost);
  record.field("packets_lost_spurious", packets_lost_spurious);
  record.field("packets_retrans", packets_retrans);
  record.field("bytes_sent", bytes_sent);
  record.field("bytes_recvd", bytes_recvd);
  record.field("bytes_lost", bytes_lost);
  record.field("bytes_retrans", bytes_retrans);
  record.field("rx_data", rx_data);
  record.field("max_rx_data", max_rx_data);
  record.field("tx_data", tx_data);
  record.field("max_tx_data", max_tx_data);
  record.field("tx_buffered", tx_buffered);
  record.field("bytes_unsent", bytes_unsent);
  record.field("delivery_rate", delivery_rate);
  record.field("pacing_rate_bytes_per_sec", pacing_rate_bytes_per_sec);
  record.field("max_bandwidth", max_bandwidth);
  // A record within the record, described by its own block above, and empty while the path has
  // reported no exit from startup.
  record.field("startup_exit", startup_exit);
  record.field("bytes_in_flight_duration_us", bytes_in_flight_duration_us);
  record.field("flow_control_recv_win_bytes", flow_control_recv_win_bytes);
  record.field("flow_control_send_win_bytes", flow_control_send_win_bytes);
  record.field("local_bidi_streams_opened", local_bidi_streams_opened);
  record.field("local_bidi_streams_left", local_bidi_streams_left);
  record.field("peer_bidi_streams_opened", peer_bidi_streams_opened);
  record.field("peer_bidi_streams_left", peer_bidi_streams_left);
  record.field("streams_collected", streams_collected);
  record.field("receive_buffer_sum", receive_buffer_sum);
  record.field("receive_buffer_len_sum", receive_buffer_len_sum);
  record.field("send_buffer_sum", send_buffer_sum);
  record.field("rx_data_unconsumed", rx_data_unconsumed);
  record.field("max_rx_data_unconsumed", max_rx_data_unconsumed);
  record.field("max_rx_data_next", max_rx_data_next);
  record.field("flow_control_window", flow_control_window);
  record.field("dgram_drops", dgram_drops);
}

// The codes use -1 for none because 0 is a real code: it is NO_ERROR in QUIC. Codes have at most
// 62 bits, so they fit the signed type.
DESCRIBE_RECORD(QuicAuditStats) {
  record.field("recvd_conn_close_transport_error_code", recvd_conn_close_transport_error_code);
  record.field("sent_conn_close_transport_error_code", sent_conn_close_transport_error_code);
  record.field("recvd_conn_close_application_error_code", recvd_conn_close_application_error_code);
  record.field("sent_conn_close_application_error_code", sent_conn_close_application_error_code);
  record.field("transport_handshake_duration_us", transport_handshake_duration_us);
  record.field("transport_handshake_start", transport_handshake_start);
  record.field("connection_close_reason", connection_close_reason);
  record.field("max_bandwidth", max_bandwidth);
  record.field("max_loss_pct", max_loss_pct);
  record.field("quic_connection_id", quic_connection_id);
}

}  // namespace corvel_async
