// Identifiers that route a new connection to the same edge server as the last one.

#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <variant>

#include "ip/socket_address.h"
#include "record/record.h"

namespace edge_dialer {

struct QzCidError {
  enum Kind : std::uint8_t { BadVersion, InvalidLength } kind;
  std::size_t value;  // the first byte, or the length

  std::string to_debug() const;
};

// A server, as the edge names it in its QUIC connection ids:
//
//   0      0x01
//   1-4    colo_id and metal_number, big-endian, masked with bytes 9-12
//   5-19   random
struct QzConnectionId {
  std::uint16_t colo_id = 0;
  std::uint16_t metal_number = 0;
  RECORD(QzConnectionId);

  using Bytes = std::array<std::uint8_t, 20>;
  static std::expected<QzConnectionId, QzCidError> try_from(std::span<const std::uint8_t> bytes);
  Bytes into_connection_id() const;  // another each time
};

// WireGuard's session affinity tag.
struct RoutingTag {
  std::uint32_t tag = 0;
};
struct DcidMetadata {
  QzConnectionId metadata;
  ip::SocketAddress source_address;  // of the socket that the id was given to
  RECORD(DcidMetadata);
};
struct TunConnectionIdentifier : std::variant<RoutingTag, DcidMetadata> {
  using variant::variant;
  UNION(TunConnectionIdentifier);
};

struct EdgeConnectionTuple {
  ip::SocketAddress local;
  ip::SocketAddress peer;
  RECORD(EdgeConnectionTuple);
};

struct CachedConnectionId {
  TunConnectionIdentifier con_id;
  EdgeConnectionTuple last_edge_con;
  RECORD(CachedConnectionId);

  // Where to bind, so that this peer sees the same pair of addresses again.
  std::optional<ip::SocketAddress> local_addr_for_peer(const ip::SocketAddress& peer) const;
};

}  // namespace edge_dialer
