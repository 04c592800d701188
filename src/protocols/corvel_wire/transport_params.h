#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "corvel_wire/connection_id.h"
#include "corvel_wire/error.h"

namespace corvel_wire {

// No endpoint opens more streams of one kind (RFC 9000 section 4.6).
inline constexpr std::uint64_t max_stream_count = std::uint64_t{1} << 60;

struct UnknownTransportParameter {
  std::uint64_t id = 0;
  std::vector<std::uint8_t> value;

  bool operator==(const UnknownTransportParameter&) const = default;
};

// Parameters that are announced in the handshake (RFC 9000 section 18, RFC 9221 section 3).
struct TransportParams {
  std::optional<ConnectionId> original_destination_connection_id;
  std::uint64_t max_idle_timeout = 0;  // milliseconds; 0 is none
  std::optional<ResetToken> stateless_reset_token;
  std::uint64_t max_udp_payload_size = 65527;
  std::uint64_t initial_max_data = 0;
  std::uint64_t initial_max_stream_data_bidi_local = 0;
  std::uint64_t initial_max_stream_data_bidi_remote = 0;
  std::uint64_t initial_max_stream_data_uni = 0;
  std::uint64_t initial_max_streams_bidi = 0;
  std::uint64_t initial_max_streams_uni = 0;
  std::uint64_t ack_delay_exponent = 3;
  std::uint64_t max_ack_delay = 25;  // milliseconds
  bool disable_active_migration = false;
  std::uint64_t active_conn_id_limit = 2;
  std::optional<ConnectionId> initial_source_connection_id;
  std::optional<ConnectionId> retry_source_connection_id;
  std::optional<std::uint64_t> max_datagram_frame_size;
  std::vector<UnknownTransportParameter> unknown_params;  // read, never written

  // `is_server` is the role of who reads or writes. Unknown parameters are kept as long as they fit
  // `unknown_budget`, each costing its size and 8.
  static Result<TransportParams> decode(Bytes bytes, bool is_server,
                                        std::optional<std::size_t> unknown_budget = {});
  Result<std::size_t> encode(bool is_server, WritableBytes out) const;

  std::string to_debug() const;
  bool operator==(const TransportParams&) const = default;
};

}  // namespace corvel_wire
