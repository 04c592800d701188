/*
 * Seals and opens the transport messages of one session. The counter in each header serves both as
 * the nonce and as the number that the replay window judges. On receipt the order is fixed: index,
 * window check, decryption, and only then the record in the window.
 */
#include "glissade/session.h"

#include <algorithm>
#include <stdexcept>

namespace glissade {

namespace {

std::array<std::uint8_t, 12> nonce_of(std::uint64_t counter) {
  std::array<std::uint8_t, 12> nonce{};
  std::ranges::copy(bytes_of(counter), nonce.begin() + 4);
  return nonce;
}

}  // namespace

std::expected<void, WireGuardError> ReplayWindow::check(std::uint64_t counter) const {
  // The last counter would wrap `next_`, and open the window to all that came before.
  if (counter == UINT64_MAX) return std::unexpected(WireGuardError::InvalidCounter);
  if (counter >= next_) return {};
  // With `next_` at 2000, counter 976 is the oldest still judged. 975 is refused, since its bit
  // now stands for 1999.
  if (next_ - counter > width) return std::unexpected(WireGuardError::InvalidCounter);
  if (seen_[counter % width / 64] >> counter % 64 & 1)
    return std::unexpected(WireGuardError::DuplicateCounter);
  return {};
}

void ReplayWindow::record(std::uint64_t counter) {
  if (counter >= next_) {
    if (counter - next_ >= width) {
      seen_ = {};
    } else {
      // If 8 comes when 5 was next, the bits of 5 to 7 still tell of counters 1024 earlier, and
      // would make latecomers look like duplicates.
      for (auto lost = next_; lost < counter; ++lost)
        seen_[lost % width / 64] &= ~(1ull << lost % 64);
    }
    next_ = counter + 1;
  }
  seen_[counter % width / 64] |= 1ull << counter % 64;
  ++accepted_;
}

float ReplayWindow::loss() const { return next_ == 0 ? 0 : 1 - float(accepted_) / float(next_); }

WritableBytes Session::format_packet_data(Bytes packet, WritableBytes out) {
  if (out.size() < packet.size() + transport_overhead)
    throw std::length_error("The scratch buffer is too small");
  out = out.first(packet.size() + transport_overhead);
  // Stands after the length check, so that a throw uses up no counter. Each message advances it,
  // as a nonce must not repeat under one key.
  TransportHeader header = {.receiver = sending_index_, .counter = sending_counter_++};
  std::ranges::copy(bytes_of(header), out.begin());
  aead_seal(sending_key_.bytes, nonce_of(header.counter), packet, {}, out.subspan(sizeof header));
  return out;
}

std::expected<WritableBytes, WireGuardError> Session::receive_packet_data(WritableBytes message) {
  auto header = load_le<TransportHeader>(message.data());
  if (header.receiver != receiving_index_) return std::unexpected(WireGuardError::WrongIndex);
  if (auto is_new = window_.check(header.counter); !is_new) return std::unexpected(is_new.error());

  auto sealed = message.subspan(sizeof header);
  auto plain = sealed.first(sealed.size() - tag_size);
  if (!aead_open(receiving_key_.bytes, nonce_of(header.counter), sealed, {}, plain)) {
    return std::unexpected(WireGuardError::InvalidAeadTag);
  }
  // Not before the tag has been verified: a message that fails must neither move the window nor
  // mark a counter as seen.
  window_.record(header.counter);
  return plain;
}

}  // namespace glissade
