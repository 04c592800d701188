#pragma once

#include <cstdint>
#include <optional>

#include "corvel/vocabulary.h"
#include "ip/socket_address.h"

namespace corvel {

// The counters of each path and of the whole connection. Datagrams are DATAGRAM frames.
struct Traffic {
  std::uint64_t packets_sent = 0;
  std::uint64_t packets_received = 0;
  std::uint64_t packets_lost = 0;
  std::uint64_t bytes_sent = 0;
  std::uint64_t bytes_received = 0;
  std::uint64_t bytes_lost = 0;
  std::uint64_t frames_retransmitted = 0;  // STREAM and CRYPTO
  std::uint64_t stream_bytes_retransmitted = 0;
  std::uint64_t datagrams_sent = 0;
  std::uint64_t datagrams_received = 0;
  std::uint64_t datagrams_lost = 0;
};

// Since the connection began.
struct Statistics : Traffic {
  std::uint64_t bytes_acked = 0;
  std::uint64_t packets_lost_spurious = 0;
  std::uint64_t datagrams_purged = 0;     // queued, and then too large for the path
  std::uint64_t datagrams_displaced = 0;  // received, and pushed out of the full queue
  std::uint64_t reset_stream_count_local = 0;
  std::uint64_t reset_stream_count_remote = 0;
  std::uint64_t stopped_stream_count_local = 0;
  std::uint64_t stopped_stream_count_remote = 0;
  std::uint64_t data_blocked_sent = 0;
  std::uint64_t data_blocked_received = 0;
  std::uint64_t stream_data_blocked_sent = 0;
  std::uint64_t stream_data_blocked_received = 0;
  std::uint64_t streams_blocked_bidi_received = 0;
  std::uint64_t streams_blocked_uni_received = 0;
  std::uint64_t path_challenges_received = 0;
  std::uint64_t amplification_limited = 0;  // packets that used up a server's allowance
  std::uint64_t key_updates = 0;            // begun by either side
};

// Streams and their flow control at one moment.
struct FlowStatistics {
  std::uint64_t rx_data = 0;  // received, up to the highest offset of each stream
  std::uint64_t rx_data_consumed = 0;
  std::uint64_t max_rx_data = 0;
  std::uint64_t max_rx_data_next = 0;  // what MAX_DATA would announce now
  std::uint64_t flow_control_window = 0;
  std::uint64_t tx_data = 0;  // taken from the application
  std::uint64_t max_tx_data = 0;
  std::uint64_t tx_buffered = 0;  // waiting to be sent, or to be sent again
  std::uint64_t local_bidi_streams_opened = 0;
  std::uint64_t local_bidi_streams_left = 0;
  std::uint64_t peer_bidi_streams_opened = 0;
  std::uint64_t peer_bidi_streams_left = 0;
  std::uint64_t streams_collected = 0;
  std::uint64_t receive_buffer_sum = 0;      // bytes received and not read
  std::uint64_t receive_buffer_len_sum = 0;  // the highest offsets of the open streams
  std::uint64_t send_buffer_sum = 0;         // bytes written and not acknowledged
};

enum class PathValidationState : std::uint8_t {
  Failed,
  Untested,
  Validating,     // a challenge is on its way
  ValidatingMtu,  // answered, but none that travelled in 1200 bytes
  Validated,
};

struct PathStatistics : Traffic {
  ip::SocketAddress local_addr;
  ip::SocketAddress peer_addr;
  PathValidationState validation_state = PathValidationState::Untested;
  bool active = false;
  std::uint64_t pto_count = 0;  // expiries of the loss-detection timer
  Duration smoothed_rtt{};
  Duration rtt_variation{};
  std::optional<Duration> min_rtt;  // from the first sample on
  std::optional<Duration> max_rtt;
  std::size_t congestion_window = 0;
  Duration bytes_in_flight_duration{};
  std::size_t pmtu = 0;
  std::optional<std::size_t> settled_pmtu;     // once discovery has ended a search
  std::uint64_t delivery_rate = 0;             // bytes per second, as are the next two
  std::optional<std::uint64_t> max_bandwidth;  // BBRv2
  std::uint64_t pacing_rate = 0;               // BBRv2
  std::optional<StartupExit> startup_exit;
};

}  // namespace corvel
