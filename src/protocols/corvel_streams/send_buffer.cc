/*
 * Tracks what was written through sending, loss and acknowledgement. emit() takes lost ranges
 * before new bytes, on_acked() and on_lost() move ranges between the sets, and lost_size_ changes
 * with each of these steps so that pending() need not add up ranges. The FIN has flags of its own,
 * as it may travel without bytes.
 */
#include "corvel_streams/send_buffer.h"

#include <algorithm>

namespace corvel_streams {

Result<std::size_t> SendBuffer::write(Bytes data, bool fin) {
  if (stop_code_) return fail(Error::StreamStopped, *stop_code_);
  if (finished_) {
    if (!data.empty() || !fin) return fail(Error::FinalSize);
    return 0;
  }
  if (data.size() > capacity()) {
    data = data.first(capacity());
    fin = false;
  }
  bytes_.write(end_off_, data);
  end_off_ += data.size();
  finished_ = fin_pending_ = fin;
  return data.size();
}

Piece SendBuffer::emit(WritableBytes out) {
  const Range next = lost_.empty() ? Range{emitted_off_, end_off_} : lost_.ranges()[0];
  Piece piece{next.start, std::min<std::size_t>(next.size(), out.size())};
  bytes_.read(piece.offset, out.first(piece.size));
  if (lost_.empty()) {
    emitted_off_ += piece.size;
  } else {
    lost_size_ -= lost_.erase(piece.range());
  }
  // A lost tail that is sent again carries the FIN again, and with no bytes left an empty piece at
  // end_off_ carries it alone.
  piece.fin = finished_ && piece.range().end == end_off_;
  if (piece.fin) fin_pending_ = false;
  return piece;
}

void SendBuffer::on_acked(Piece piece) {
  if (is_abandoned()) return;
  acked_.insert(piece.range());
  if (!lost_.empty()) lost_size_ -= lost_.erase(piece.range());
  if (piece.fin) {
    fin_acked_ = true;
    fin_pending_ = false;
  }
  bytes_.keep(acked_.prefix_end(), end_off_);
}

void SendBuffer::on_lost(Piece piece) {
  // abandon() has released the bytes, so a late loss must not queue them again.
  if (is_abandoned()) return;
  if (piece.fin && !fin_acked_) fin_pending_ = true;
  // Another copy may have arrived.
  Range rest = piece.range();
  // With 150 to 200 acknowledged, a loss of 100 to 300 inserts 100 to 150 here and leaves 200 to
  // 300 for the insert below.
  for (const Range& acked : acked_.ranges_above(rest.start)) {
    if (acked.start >= rest.end) break;
    lost_size_ += lost_.insert({rest.start, acked.start});
    rest.start = acked.end;
  }
  lost_size_ += lost_.insert(rest);
}

Result<std::uint64_t> SendBuffer::stop(std::uint64_t error_code) {
  if (stop_code_) return fail(Error::Done);
  stop_code_ = error_code;
  return abandon();
}

Result<std::uint64_t> SendBuffer::shutdown() {
  if (shut_down_) return fail(Error::Done);
  shut_down_ = true;
  return abandon();
}

std::uint64_t SendBuffer::abandon() {
  const std::uint64_t unsent = end_off_ - emitted_off_;
  end_off_ = emitted_off_;
  finished_ = true;
  fin_pending_ = false;
  lost_.clear();
  lost_size_ = 0;
  bytes_.keep(end_off_, end_off_);
  return unsent;
}

}  // namespace corvel_streams
