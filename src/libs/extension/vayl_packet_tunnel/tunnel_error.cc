/*
 * Turns the way a run ended into a failure reason for the system and a text for people, both
 * chosen by the kind and, where there is one, the connection error behind it.
 */
#include "vayl_packet_tunnel/tunnel_error.h"

namespace vayl_packet_tunnel {

using Reason = packet_tunnel_types::PacketTunnelFailureReason;

std::optional<Reason> TunnelError::failure_reason() const {
  if (kind == Stopped) return std::nullopt;
  if (kind == ConfigError) return Reason::SetupFailed;
  // ConfigError and Stopped have returned above, so what is left must carry a cause; it is
  // dereferenced unchecked. A rejection comes first and wins over a timeout.
  if (cause->is_vnet_rejection()) return Reason::VnetRejected;
  if (kind == ConnectFailed) return cause->is_timeout() ? Reason::Timeout : Reason::ConnectFailed;
  if (cause->kind == tunnel_protocol::TunnelConnectionError::Ipv6PathMtuTooLow)
    return Reason::Ipv6PathMtuTooLow;
  return std::nullopt;
}

std::string TunnelError::to_text() const {
  switch (kind) {
    case ConnectFailed:
      return "Connect failed: " + cause->to_text();
    case SessionEnded:
      return "Session ended: " + cause->to_text();
    case ConfigError:
      return "Configuration error: " + text;
    case Stopped:
      break;
  }
  return "Stopped by user";
}

}  // namespace vayl_packet_tunnel
