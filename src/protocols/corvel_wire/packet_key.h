// Packet protection (RFC 9001 section 5). All of it happens in place and allocates nothing.

#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "corvel_wire/connection_id.h"
#include "corvel_wire/error.h"

namespace corvel_wire {

enum class Algorithm : std::uint8_t { AES128_GCM, AES256_GCM, ChaCha20_Poly1305 };
std::string_view to_text(Algorithm algorithm);

inline constexpr std::size_t tag_size = 16;
// With less the sample for the header's protection would reach beyond the packet.
inline constexpr std::size_t min_payload_size = 4;

// The fields that the protection of a header hides.
struct HiddenFields {
  std::uint64_t truncated_number = 0;
  std::size_t number_size = 0;
  bool key_phase = false;  // of a short header
};

// The keys of one level and one direction. `packet` is always a whole packet, with its tag.
class PacketKey {
 public:
  static Result<PacketKey> from_secret(Algorithm algorithm, Bytes secret);
  // For what the server, or else the client, sends in Initial packets.
  static Result<PacketKey> initial(Bytes first_dcid, bool of_server);
  // For the next key phase (RFC 9001 section 6).
  Result<PacketKey> derive_next() const;

  PacketKey(PacketKey&&) noexcept;
  PacketKey& operator=(PacketKey&&) noexcept;
  ~PacketKey();

  // The first byte tells the size of the number, which this writes at `number_offset`.
  Result<> protect(WritableBytes packet, std::size_t number_offset, std::uint64_t number) const;

  Result<HiddenFields> unprotect_header(WritableBytes packet, std::size_t number_offset) const;
  // Tells the payload. A failure spoils it, but not the tag.
  Result<WritableBytes> open(WritableBytes packet, std::size_t payload_offset,
                             std::uint64_t number) const;

 private:
  struct Material;
  explicit PacketKey(std::unique_ptr<Material> material);

  std::unique_ptr<Material> material_;
};

}  // namespace corvel_wire
