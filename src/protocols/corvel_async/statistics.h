// The statistics that the owner of a connection can read. All of these are snapshots.

#pragma once

#include <optional>

#include "corvel/connection.h"
#include "error/error.h"
#include "record/record.h"
#include "timing/date_time.h"

namespace corvel_async {

// `total` counts each datagram that was dropped, and one of the others says why.
struct DatagramDropStats {
  std::uint64_t total = 0;
  std::uint64_t queue_full = 0;
  std::uint64_t too_large = 0;
  std::uint64_t invalid_state = 0;
  std::uint64_t inbound_queue_full = 0;  // or there is no such flow
  std::uint64_t purged = 0;
  RECORD(DatagramDropStats);
};

enum class StartupExitReason : std::uint8_t {
  Loss,
  BandwidthPlateau,
  PersistentQueue,
  ConservativeSlowStartRounds
};
ENUMERATION(StartupExitReason);

struct StartupExit {
  std::uint64_t cwnd = 0;
  std::optional<std::uint64_t> bandwidth;
  StartupExitReason reason{};
  RECORD(StartupExit);
};

// The numbers of a connection and its path in one flat record. What is not known is 0.
struct SocketStats {
  std::uint16_t pmtu = 0;
  std::int64_t rtt_us = 0;
  std::int64_t min_rtt_us = 0;
  std::int64_t max_rtt_us = 0;
  std::int64_t rtt_var_us = 0;
  std::uint64_t cwnd = 0;
  std::uint64_t total_pto_count = 0;
  std::uint64_t packets_sent = 0;
  std::uint64_t packets_recvd = 0;
  std::uint64_t packets_lost = 0;
  std::uint64_t packets_lost_spurious = 0;
  std::uint64_t packets_retrans = 0;
  std::uint64_t bytes_sent = 0;
  std::uint64_t bytes_recvd = 0;
  std::uint64_t bytes_lost = 0;
  std::uint64_t bytes_retrans = 0;
  std::uint64_t rx_data = 0;
  std::uint64_t max_rx_data = 0;
  std::uint64_t tx_data = 0;
  std::uint64_t max_tx_data = 0;
  std::uint64_t tx_buffered = 0;
  std::uint64_t bytes_unsent = 0;
  std::uint64_t delivery_rate = 0;
  std::uint64_t pacing_rate_bytes_per_sec = 0;
  std::optional<std::uint64_t> max_bandwidth;
  std::optional<StartupExit> startup_exit;
  std::uint64_t bytes_in_flight_duration_us = 0;
  std::uint64_t flow_control_recv_win_bytes = 0;
  std::uint64_t flow_control_send_win_bytes = 0;
  std::uint64_t local_bidi_streams_opened = 0;
  std::uint64_t local_bidi_streams_left = 0;
  std::uint64_t peer_bidi_streams_opened = 0;
  std::uint64_t peer_bidi_streams_left = 0;
  std::uint64_t streams_collected = 0;
  std::uint64_t receive_buffer_sum = 0;
  std::uint64_t receive_buffer_len_sum = 0;
  std::uint64_t send_buffer_sum = 0;
  std::uint64_t rx_data_unconsumed = 0;
  std::uint64_t max_rx_data_unconsumed = 0;
  std::uint64_t max_rx_data_next = 0;
  std::uint64_t flow_control_window = 0;
  DatagramDropStats dgram_drops;
  RECORD(SocketStats);
};

struct QuicConnectionStats {
  static QuicConnectionStats from_conn(const corvel::Connection& connection,
                                       const DatagramDropStats& drops);
  SocketStats as_socket_stats() const;
  std::string to_debug() const { return record::to_debug(as_socket_stats()); }

  corvel::Statistics stats;
  corvel::FlowStatistics flow;
  corvel::Duration bytes_in_flight_duration{};       // of all paths
  std::optional<corvel::PathStatistics> path_stats;  // of the first
  DatagramDropStats dgram_drops;
};

// How a connection began and ended. Codes are -1 where there was no such close.
struct QuicAuditStats {
  std::int64_t recvd_conn_close_transport_error_code = -1;
  std::int64_t sent_conn_close_transport_error_code = -1;
  std::int64_t recvd_conn_close_application_error_code = -1;
  std::int64_t sent_conn_close_application_error_code = -1;
  std::int64_t transport_handshake_duration_us = -1;
  timing::DateTime transport_handshake_start;
  std::optional<std::string> connection_close_reason;  // if the worker ended by a failure
  std::uint64_t max_bandwidth = 0;                     // bit/s
  std::uint8_t max_loss_pct = 0;
  std::string quic_connection_id;
  RECORD(QuicAuditStats);
};

}  // namespace corvel_async
