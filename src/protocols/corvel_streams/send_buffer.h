#pragma once

#include <cstdint>
#include <optional>

#include "corvel_streams/byte_window.h"
#include "corvel_wire/error.h"
#include "corvel_wire/range_set.h"

namespace corvel_streams {

using corvel_wire::Error;
using corvel_wire::fail;
using corvel_wire::Range;
using corvel_wire::Result;

// The part of a stream that one frame has carried.
struct Piece {
  std::uint64_t offset = 0;
  std::size_t size = 0;
  bool fin = false;

  Range range() const { return {offset, offset + size}; }
  bool operator==(const Piece&) const = default;
};

// The sending half of a stream, or of the CRYPTO data of an epoch: keeps what was written until the
// peer has acknowledged it.
//
//   0 ... acknowledged ... | sent, of which some is lost or acknowledged | not sent yet |
//                                                                   emitted_off      end_off
class SendBuffer {
 public:
  SendBuffer(BlockPool& pool, std::uint64_t send_limit) : bytes_(pool), send_limit_(send_limit) {}

  // Takes as much as the peer's limit allows, and `fin` only with the last byte.
  Result<std::size_t> write(Bytes data, bool fin);

  // Whether emit() has something, be it only the FIN.
  bool is_flushable() const { return pending() > 0 || fin_pending_; }
  // Where emit() will begin: what was lost goes first.
  std::uint64_t off_front() const { return lost_.empty() ? emitted_off_ : lost_.ranges()[0].start; }
  bool empty_fin_next() const { return fin_pending_ && pending() == 0; }
  Piece emit(WritableBytes out);

  void on_acked(Piece piece);
  void on_lost(Piece piece);

  // The stream ends early, with what has been emitted: the peer has asked for it, or the
  // application. Both tell how many bytes were never sent, and are `Done` the second time.
  Result<std::uint64_t> stop(std::uint64_t error_code);
  Result<std::uint64_t> shutdown();

  void raise_limit(std::uint64_t limit) { send_limit_ = std::max(send_limit_, limit); }
  std::uint64_t send_limit() const { return send_limit_; }
  std::uint64_t capacity() const { return send_limit_ - end_off_; }
  std::uint64_t end_off() const { return end_off_; }
  // Bytes that wait to be sent, for the first time or again.
  std::uint64_t pending() const { return end_off_ - emitted_off_ + lost_size_; }
  // Bytes that are kept.
  std::uint64_t held() const { return is_abandoned() ? 0 : end_off_ - acked_.prefix_end(); }

  const std::optional<std::uint64_t>& stop_code() const { return stop_code_; }
  bool is_abandoned() const { return shut_down_ || stop_code_; }
  bool is_finished() const { return finished_; }
  // Whether nothing will ever have to be sent again.
  bool is_complete() const { return is_abandoned() || (fin_acked_ && held() == 0); }

 private:
  std::uint64_t abandon();

  ByteWindow bytes_;
  corvel_wire::RangeSet acked_;
  corvel_wire::RangeSet lost_;  // below emitted_off_, and not acknowledged
  std::uint64_t lost_size_ = 0;
  std::uint64_t emitted_off_ = 0;
  std::uint64_t end_off_ = 0;
  std::uint64_t send_limit_;
  std::optional<std::uint64_t> stop_code_;
  bool shut_down_ = false;
  bool finished_ = false;  // end_off_ is the final size
  bool fin_pending_ = false;
  bool fin_acked_ = false;
};

}  // namespace corvel_streams
