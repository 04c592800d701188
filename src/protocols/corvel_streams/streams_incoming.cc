// Applies the peer's frames to the streams.

#include <algorithm>

#include "corvel_streams/streams.h"

namespace corvel_streams {

// Null for a stream that is over.
Result<Stream*> Streams::stream_for_frame(std::uint64_t id, bool direction_exists) {
  if (!direction_exists) return fail(Error::InvalidStreamState, id);
  const auto stream = map_.get_or_create(id, false);
  if (!stream && stream.error() == Error::Done) return nullptr;
  return stream;
}

// Makes a change to the receiving side that reaches up to `end`, and books it for the connection.
template <class Change>
Result<> Streams::receive(Stream& stream, std::uint64_t end, Change change) {
  ReceiveBuffer& buffer = stream.recv;
  // Only bytes beyond the highest offset so far count, so a repeated frame costs nothing. After
  // 100 bytes, a frame for 500 to 1000 adds 900, gap included.
  const std::uint64_t growth = end - std::min(end, buffer.highest_off());
  // rx_data_ stays within max_data(), so the subtraction cannot wrap, while adding growth to
  // rx_data_ could.
  if (growth > flow_.max_data() - rx_data_) return fail(Error::FlowControl);

  const std::uint64_t read_before = buffer.read_off();
  if (auto changed = change(buffer); !changed) return changed;
  // Booked only after the change was accepted; a refused one leaves the counters as they were.
  rx_data_ += growth;
  // The read offset can move without recv(), for instance when a reset discards what is missing.
  flow_.consume(buffer.read_off() - read_before);

  if (buffer.is_ready()) map_.readable.insert(stream);
  // No recv() will come to collect a stream whose reading side has been shut down. The stream may
  // be gone after this.
  if (buffer.is_draining()) map_.collect_if_over(stream);
  return {};
}

Result<> Streams::on_frame(const frame::Stream& frame) {
  const auto stream = stream_for_frame(frame.stream_id, map_.can_receive(frame.stream_id));
  if (!stream) return std::unexpected(stream.error());
  if (!*stream) return {};
  return receive(**stream, frame.offset + frame.data.size(), [&](ReceiveBuffer& buffer) {
    return buffer.write(frame.offset, frame.data, frame.fin);
  });
}

Result<bool> Streams::on_frame(const frame::ResetStream& frame) {
  const auto stream = stream_for_frame(frame.stream_id, map_.can_receive(frame.stream_id));
  if (!stream) return std::unexpected(stream.error());
  if (!*stream) return false;
  // The final size is booked as if all of it had arrived, so both ends agree on the credit used.
  const auto received = receive(**stream, frame.final_size, [&](ReceiveBuffer& buffer) {
    return buffer.reset(frame.error_code, frame.final_size);
  });
  if (!received) return std::unexpected(received.error());
  return true;
}

Result<bool> Streams::on_frame(const frame::StopSending& frame) {
  const auto found = stream_for_frame(frame.stream_id, map_.can_send(frame.stream_id));
  if (!found) return std::unexpected(found.error());
  if (!*found) return false;

  Stream& stream = **found;
  const std::uint64_t was_pending = stream.send.pending();
  const auto unsent = stream.send.stop(frame.error_code);
  if (!unsent) return false;  // a repetition
  reset(stream, frame.error_code, was_pending, *unsent);
  // The application hears of the STOP_SENDING because the stream becomes writable.
  map_.writable.insert(stream);
  // Lets writable_next() look through the queue even while tx_cap_ is zero.
  stop_untold_ = true;
  return true;
}

Result<> Streams::on_frame(const frame::MaxData& frame) {
  // Frames may arrive out of order, and an older one must not lower the limit.
  max_tx_data_ = std::max(max_tx_data_, frame.max);
  return {};
}

Result<> Streams::on_frame(const frame::MaxStreamData& frame) {
  const auto stream = stream_for_frame(frame.stream_id, map_.can_send(frame.stream_id));
  if (!stream) return std::unexpected(stream.error());
  if (!*stream) return {};
  (*stream)->send.raise_limit(frame.max);
  // The stream left the queue when its window was full, so it has to be offered anew.
  if ((*stream)->is_writable()) map_.writable.insert(**stream);
  return {};
}

Result<> Streams::on_frame(const frame::MaxStreams& frame) {
  if (frame.max > corvel_wire::max_stream_count) return fail(Error::InvalidFrame);
  std::uint64_t& limit = map_.counts(frame.kind).peer_limit;
  limit = std::max(limit, frame.max);
  return {};
}

void Streams::on_frame(const frame::DataBlocked& frame, Instant now) {
  if (!settings_.respond_to_data_blocked || frame.limit >= flow_.max_data()) return;
  if (max_data_repeated_at_ && now - *max_data_repeated_at_ < std::chrono::seconds(1)) return;
  // Only a limit below the current one gets here: the peer had not seen the newest MAX_DATA, so
  // the same value is repeated.
  max_data_repeat_wanted_ = true;
}

}  // namespace corvel_streams
