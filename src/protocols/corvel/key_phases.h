#pragma once

#include <cstdint>
#include <optional>

#include "corvel/packet_space.h"

namespace corvel {

// Updates of the 1-RTT keys (RFC 9001 section 6). Both directions change together, whoever begins.
//
//   settled     the peer's packet opens with the next key    -> lingering
//               initiate()                                   -> waiting
//   waiting     a packet of the new phase arrives            -> lingering
//   lingering   three probe timeouts: the old key is dropped -> settled
class KeyPhases {
 public:
  // No AES key may protect more (RFC 9001 section 6.6).
  static constexpr std::uint64_t confidentiality_limit = std::uint64_t{1} << 23;

  enum class Generation : std::uint8_t { previous, current, next };

  explicit KeyPhases(PacketSpace& space) : space_(space) {}

  bool phase() const { return phase_; }
  std::uint64_t packets_sealed() const { return packets_sealed_; }

  Generation generation_of(bool key_phase, std::uint64_t number) const;
  Result<const PacketKey*> open_key(Generation generation);
  // The packet has proved authentic. If it is of the next generation, that becomes the current one.
  Result<> on_packet_opened(Generation generation, std::uint64_t number, Instant discard_at);

  void on_packet_sealed(std::uint64_t number) {
    if (packets_sealed_++ == 0) first_sent_ = number;
  }
  void on_ack(std::uint64_t largest) { acked_ |= packets_sealed_ > 0 && largest >= first_sent_; }

  // `Done` unless settled, with a packet of this phase acknowledged.
  Result<> initiate();

  Instant timer() const { return discard_at_; }
  void on_timeout(Instant now);

 private:
  Result<> advance();

  PacketSpace& space_;
  bool phase_ = false;
  std::optional<PacketKey> previous_open_;
  std::optional<PacketKey> next_open_;  // kept, or each forged packet would cost a derivation
  Instant discard_at_ = corvel_recovery::never;

  // The state of the current phase.
  std::optional<std::uint64_t> first_received_;
  std::uint64_t first_sent_ = 0;
  std::uint64_t packets_sealed_ = 0;
  bool acked_ = false;
};

}  // namespace corvel
