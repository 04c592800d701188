#pragma once

#include <optional>
#include <string>

#include "packet_tunnel_types/wire_values.h"
#include "tunnel_protocol/errors.h"

namespace vayl_packet_tunnel {

// How a run has ended.
struct TunnelError {
  enum Kind : std::uint8_t { ConnectFailed, SessionEnded, ConfigError, Stopped };

  Kind kind;
  std::optional<tunnel_protocol::TunnelConnectionError> cause = {};  // of the first two
  std::string text = {};                                             // of the third

  // Nothing when the tunnel has merely ended.
  std::optional<packet_tunnel_types::PacketTunnelFailureReason> failure_reason() const;
  std::string to_text() const;
};

}  // namespace vayl_packet_tunnel
