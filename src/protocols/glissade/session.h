// The result of one handshake: a key for each direction, and the counters that go with them.

#pragma once

#include <expected>

#include "glissade/primitives.h"

namespace glissade {

// Which of the last 1024 counters have been seen (RFC 6479).
class ReplayWindow {
 public:
  std::expected<void, WireGuardError> check(std::uint64_t counter) const;
  void record(std::uint64_t counter);  // one that has passed the check, and is authentic

  float loss() const;  // the share of the counters so far that never came

 private:
  static constexpr std::uint64_t width = 1024;

  std::array<std::uint64_t, width / 64> seen_{};
  std::uint64_t next_ = 0;
  std::uint64_t accepted_ = 0;
};

class Session {
 public:
  Session(std::uint32_t receiving_index, std::uint32_t sending_index, const Key& receiving_key,
          const Key& sending_key)
      : receiving_index_(receiving_index),
        sending_index_(sending_index),
        receiving_key_(receiving_key),
        sending_key_(sending_key) {}

  // Writes the whole message; `out` has room for transport_overhead bytes more than the packet.
  WritableBytes format_packet_data(Bytes packet, WritableBytes out);
  // Decrypts a transport message in place, and answers the plain text.
  std::expected<WritableBytes, WireGuardError> receive_packet_data(WritableBytes message);

  std::uint32_t receiving_index() const { return receiving_index_; }  // ours
  std::uint32_t sending_index() const { return sending_index_; }      // the peer's
  std::uint64_t next_sending_counter() const { return sending_counter_; }
  float loss() const { return window_.loss(); }

  bool responder_gone = false;  // it still receives, but is not sent with

 private:
  std::uint32_t receiving_index_, sending_index_;
  Key receiving_key_, sending_key_;
  std::uint64_t sending_counter_ = 0;
  ReplayWindow window_;
};

}  // namespace glissade
