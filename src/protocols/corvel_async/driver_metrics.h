#pragma once

#include <string>
#include <string_view>

#include "corvel/connection.h"
#include "ip/address.h"
#include "metrics/registry.h"

namespace corvel_async {

// The metrics of all connections of the process, in the order of the exposition. A few concern only
// servers and stay at zero; those who collect the metrics expect them all.
struct Metrics {
  using Counters = metrics::Family<metrics::Counter>;

  static Metrics& get();

  // Counts a close by who closed the connection, and with which code.
  void count_close(const corvel::Connection& connection);

  metrics::Gauge& connections_in_memory;
  metrics::Histogram& maximum_writable_streams;
  metrics::Family<metrics::Histogram>& handshake_time_seconds;
  Counters& write_errors;
  metrics::Histogram& send_to_wouldblock_duration_s;
  metrics::Counter& skipped_mid_handshake_flush_count;
  Counters& invalid_cid_packet_count;
  metrics::Counter& accepted_initial_packet_count;
  Counters& expensive_accepted_initial_packet_count;
  Counters& rejected_initial_packet_count;
  Counters& expensive_rejected_initial_packet_count;
  metrics::Gauge& utilized_bandwidth;
  metrics::Histogram& max_bandwidth_mbps;
  metrics::Histogram& max_loss_pct;
  metrics::Counter& udp_drop_count;
  metrics::Counter& stateless_reset_sent_count;
  metrics::Counter& stateless_reset_dropped_count;
  Counters& failed_handshakes;
  Counters& local_h3_conn_close_error_count;
  Counters& local_quic_conn_close_error_count;
  Counters& peer_h3_conn_close_error_count;
  Counters& peer_quic_conn_close_error_count;
};

// The names that the standards give to codes, from a set that a peer cannot make grow.
std::string_view h3_error_label(std::uint64_t code);
std::string_view quic_error_label(std::uint64_t code);

// The peer's network in place of its address, which bounds the number of labels.
ip::Address quic_expensive_metrics_ip_reduce(const ip::Address& peer);

}  // namespace corvel_async
