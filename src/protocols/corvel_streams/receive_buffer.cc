/*
 * Puts the bytes of one stream in order. extend() checks the claimed end against the credit and
 * the final size before write() or reset() changes anything; write() then stores the bytes and
 * records their range, and read() hands out the unbroken prefix. The read offset is the consumed
 * count of flow_, so reading and skipping both move it by consuming.
 */
#include "corvel_streams/receive_buffer.h"

#include <algorithm>

namespace corvel_streams {

using corvel_wire::Error;
using corvel_wire::fail;
using corvel_wire::Result;

namespace {

// A peer that sends every other byte would make the list of holes many times as large as the data.
// Losing every other packet stays below this.
std::size_t max_ranges(std::uint64_t span) { return 1024 + span / 1024; }

}  // namespace

Result<> ReceiveBuffer::extend(std::uint64_t end, bool is_final) {
  if (end > flow_.max_data()) return fail(Error::FlowControl);
  if (has_final_size_ && end > highest_off_) return fail(Error::FinalSize);
  if (is_final && end < highest_off_) return fail(Error::FinalSize);
  highest_off_ = std::max(highest_off_, end);
  has_final_size_ |= is_final;
  return {};
}

Result<> ReceiveBuffer::write(std::uint64_t offset, Bytes data, bool fin) {
  const std::uint64_t end = offset + data.size();
  if (auto extended = extend(end, fin); !extended) return extended;
  if (draining_) skip_all();
  if (end <= read_off()) return {};

  const std::uint64_t start = std::max(offset, read_off());
  bytes_.write(start, data.last(end - start));
  received_.insert({start, end});
  if (received_.ranges().size() > max_ranges(highest_off_ - read_off())) {
    return fail(Error::InvalidState);
  }
  return {};
}

Result<> ReceiveBuffer::reset(std::uint64_t error_code, std::uint64_t final_size) {
  if (has_final_size_ && final_size != highest_off_) return fail(Error::FinalSize);
  if (auto extended = extend(final_size, true); !extended) return extended;
  // A repeated reset keeps the first code.
  if (!reset_code_) reset_code_ = error_code;
  skip_all();
  return {};
}

Result<> ReceiveBuffer::shutdown() {
  if (draining_) return fail(Error::Done);
  draining_ = true;
  skip_all();
  return {};
}

void ReceiveBuffer::skip_all() {
  flow_.consume(highest_off_ - read_off());
  // Filling the holes keeps prefix_end() level with the new read offset; otherwise ready_size()
  // would wrap below zero.
  received_.insert({0, highest_off_});
  bytes_.keep(highest_off_, highest_off_);
}

std::size_t ReceiveBuffer::ready_size() const { return received_.prefix_end() - read_off(); }

Result<Read> ReceiveBuffer::read(std::uint8_t* out, std::size_t size) {
  if (!is_ready()) return fail(Error::Done);
  size = std::min(size, ready_size());
  if (out) bytes_.read(read_off(), {out, size});
  // Consuming moves read_off(), so the copy has to come before it, and keep() after it to let go
  // of what was just read.
  flow_.consume(size);
  bytes_.keep(read_off(), highest_off_);
  // Set before a reset is reported, so that the reset, like a FIN, is told once.
  end_told_ = is_finished();
  if (reset_code_) return fail(Error::StreamReset, *reset_code_);
  return Read{size, end_told_};
}

std::uint64_t ReceiveBuffer::held() const {
  std::uint64_t size = 0;
  for (const auto& range : received_.ranges()) size += range.size();
  return size - read_off();
}

}  // namespace corvel_streams
