/*
 * Converts a server's identity to and from a 20-byte QUIC connection id, and describes the
 * identifier types for the record library. The two numbers are XORed with random bytes of the same
 * id, so reading needs nothing but the id itself.
 */
#include "edge_dialer/connection_id.h"

#include "platform/random.h"
#include "record/describe.h"

namespace edge_dialer {

DESCRIBE_RECORD(QzConnectionId) {
  record.field("colo_id", colo_id);
  record.field("metal_number", metal_number);
}

DESCRIBE_RECORD(DcidMetadata) {
  record.field("metadata", metadata);
  record.field("source_address", source_address);
}

DESCRIBE_UNION(TunConnectionIdentifier) {
  choice.variant<RoutingTag>("RoutingTag", &RoutingTag::tag);
  choice.variant<DcidMetadata>("DcidMetadata");
}

DESCRIBE_RECORD(EdgeConnectionTuple) {
  record.field("local", local);
  record.field("peer", peer);
}

DESCRIBE_RECORD(CachedConnectionId) {
  record.field("con_id", con_id);
  record.field("last_edge_con", last_edge_con);
}

namespace {

constexpr std::uint8_t version = 0x01;
// Each masked byte has its mask 8 places further on: 1-2 use 9-10, and 3-4 use 11-12.
constexpr std::size_t colo_at = 1, metal_at = 3, mask_after = 8;

std::uint16_t read_masked(std::span<const std::uint8_t> bytes, std::size_t at) {
  return std::uint16_t((bytes[at] ^ bytes[at + mask_after]) << 8 |
                       (bytes[at + 1] ^ bytes[at + 1 + mask_after]));
}

void write_masked(std::span<std::uint8_t> bytes, std::size_t at, std::uint16_t value) {
  // XOR undoes itself, so read_masked gets the value back. For 0x1234 with mask bytes AB CD, the
  // id holds B9 F9.
  bytes[at] = std::uint8_t(value >> 8) ^ bytes[at + mask_after];
  bytes[at + 1] = std::uint8_t(value) ^ bytes[at + 1 + mask_after];
}

}  // namespace

std::string QzCidError::to_debug() const {
  return (kind == BadVersion ? "BadVersion(" : "InvalidLength(") + std::to_string(value) + ")";
}

std::expected<QzConnectionId, QzCidError> QzConnectionId::try_from(
    std::span<const std::uint8_t> bytes) {
  // Checked first, as the reads below index up to byte 12. Longer input is accepted and its tail
  // ignored; 5 bytes give InvalidLength(5).
  if (bytes.size() < Bytes().size())
    return std::unexpected(QzCidError{QzCidError::InvalidLength, bytes.size()});
  if (bytes[0] != version) return std::unexpected(QzCidError{QzCidError::BadVersion, bytes[0]});
  return QzConnectionId{read_masked(bytes, colo_at), read_masked(bytes, metal_at)};
}

QzConnectionId::Bytes QzConnectionId::into_connection_id() const {
  Bytes bytes;
  // Must come before the masked writes, which use the random bytes as their mask. Filling later
  // would overwrite the numbers.
  platform::fill_random(bytes);
  bytes[0] = version;
  write_masked(bytes, colo_at, colo_id);
  write_masked(bytes, metal_at, metal_number);
  return bytes;
}

std::optional<ip::SocketAddress> CachedConnectionId::local_addr_for_peer(
    const ip::SocketAddress& peer) const {
  // The whole socket address must match, so the same host on another port gives nothing.
  if (last_edge_con.peer != peer) return std::nullopt;
  return last_edge_con.local;
}

}  // namespace edge_dialer
