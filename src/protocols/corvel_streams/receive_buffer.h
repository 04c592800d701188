#pragma once

#include <cstdint>
#include <optional>

#include "corvel_streams/byte_window.h"
#include "corvel_streams/flow_control.h"
#include "corvel_wire/error.h"
#include "corvel_wire/range_set.h"

namespace corvel_streams {

struct Read {
  std::size_t size = 0;
  bool fin = false;

  bool operator==(const Read&) const = default;
};

// The receiving half of a stream, or of the CRYPTO data of an epoch: puts what arrives in order,
// and holds the peer to its credit and to the final size.
//
//   0 ... read ... | ready | holes and what lies between them |
//               read_off                                 highest_off
//
// Whatever lies below read_off counts as consumed, also when a reset or a shutdown has skipped it.
class ReceiveBuffer {
 public:
  ReceiveBuffer(BlockPool& pool, std::uint64_t max_data, std::uint64_t max_window)
      : bytes_(pool), flow_(max_data, max_window) {}

  corvel_wire::Result<> write(std::uint64_t offset, Bytes data, bool fin);
  corvel_wire::Result<> reset(std::uint64_t error_code, std::uint64_t final_size);
  // Drops what is there and all that comes. `Done` the second time.
  corvel_wire::Result<> shutdown();

  // Whether bytes, the end or a reset wait to be read. The last two are told once.
  bool is_ready() const { return ready_size() > 0 || (is_finished() && !end_told_ && !draining_); }
  std::size_t ready_size() const;
  // With a null `out` the bytes are dropped. `Done` unless ready, or `StreamReset`.
  corvel_wire::Result<Read> read(std::uint8_t* out, std::size_t size);

  std::uint64_t read_off() const { return flow_.consumed(); }
  std::uint64_t highest_off() const { return highest_off_; }
  std::uint64_t held() const;  // bytes that have arrived and are not read
  bool has_final_size() const { return has_final_size_; }
  bool is_finished() const { return has_final_size_ && read_off() == highest_off_; }
  bool is_draining() const { return draining_; }
  FlowControl& flow() { return flow_; }

 private:
  corvel_wire::Result<> extend(std::uint64_t end, bool is_final);
  void skip_all();

  ByteWindow bytes_;
  corvel_wire::RangeSet received_;  // from 0 on
  FlowControl flow_;
  std::uint64_t highest_off_ = 0;
  std::optional<std::uint64_t> reset_code_;
  bool has_final_size_ = false;  // it is highest_off_
  bool end_told_ = false;
  bool draining_ = false;
};

}  // namespace corvel_streams
