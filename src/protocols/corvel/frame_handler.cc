/*
 * Reads a packet's payload frame by frame and hands each one to the overload for its type, which
 * updates the connection state or passes the frame on to streams, paths, connection IDs or TLS.
 * The first error ends the packet, but what earlier frames changed stays changed. Datagram frames
 * refer to bytes of the payload, so it has to stay in place for the whole pass. Flags gathered on
 * the way tell the caller whether the packet asks for an acknowledgement and whether it did
 * nothing but probe a path.
 */
#include "corvel/frame_handler.h"

#include <algorithm>

#include "corvel/outcome.h"
#include "error/try.h"
#include "events/log.h"
#include "text/bytes.h"
#include "timing/duration.h"

namespace corvel {
namespace {

// One function for each kind of frame.
class FrameHandler {
 public:
  FrameHandler(ConnectionState& state, Path& path, const Header& header, WritableBytes payload)
      : state_(state),
        path_(path),
        header_(header),
        payload_(payload),
        epoch_(epoch_of(header.type)) {}

  Result<> operator()(const frame::Padding&) { return {}; }
  Result<> operator()(const frame::Ping&) { return {}; }
  Result<> operator()(const frame::Ack& ack);
  Result<> operator()(const frame::Crypto& crypto);
  Result<> operator()(const frame::NewToken&) { return only_from_servers(); }
  Result<> operator()(const frame::HandshakeDone&);
  Result<> operator()(const frame::ConnectionClose& close);
  Result<> operator()(const frame::Datagram& datagram);

  Result<> operator()(const frame::Stream& stream) { return state_.streams.on_frame(stream); }
  Result<> operator()(const frame::MaxData& max) { return state_.streams.on_frame(max); }
  Result<> operator()(const frame::MaxStreamData& max) { return state_.streams.on_frame(max); }
  Result<> operator()(const frame::MaxStreams& max) { return state_.streams.on_frame(max); }
  Result<> operator()(const frame::ResetStream& reset) {
    state_.stats.reset_stream_count_remote += TRY(state_.streams.on_frame(reset));
    return {};
  }
  Result<> operator()(const frame::StopSending& stop) {
    // One stopped stream counts twice: as the peer's stop, and as the reset that answers it from
    // this side.
    const bool stopped = TRY(state_.streams.on_frame(stop));
    state_.stats.stopped_stream_count_remote += stopped;
    state_.stats.reset_stream_count_local += stopped;
    return {};
  }
  Result<> operator()(const frame::DataBlocked& blocked) {
    ++state_.stats.data_blocked_received;
    state_.streams.on_frame(blocked, state_.now);
    return {};
  }
  Result<> operator()(const frame::StreamDataBlocked&) {
    ++state_.stats.stream_data_blocked_received;
    return {};
  }
  Result<> operator()(const frame::StreamsBlocked& blocked) {
    if (blocked.limit > corvel_wire::max_stream_count) return fail(Error::InvalidFrame);
    ++(blocked.kind == corvel_wire::StreamKind::bidi ? state_.stats.streams_blocked_bidi_received
                                                     : state_.stats.streams_blocked_uni_received);
    return {};
  }

  Result<> operator()(const frame::NewConnectionId& id);
  Result<> operator()(const frame::RetireConnectionId& id);
  Result<> operator()(const frame::PathChallenge& challenge) {
    ++state_.stats.path_challenges_received;
    // Challenges over the limit are counted and dropped without an error, so a peer cannot make
    // the list grow: with a limit of 3, a fourth pending one gets no answer.
    if (path_.challenges_to_answer.size() < state_.config.max_pending_path_challenges) {
      path_.challenges_to_answer.push_back(challenge.data);
    }
    return {};
  }
  Result<> operator()(const frame::PathResponse& response) {
    state_.paths.on_response_received(response.data);
    return {};
  }

 private:
  Result<> only_from_servers() const {
    return state_.is_server ? fail(Error::InvalidPacket) : Result<>();
  }
  Result<Duration> scaled_delay(const frame::Ack& ack) const;

  ConnectionState& state_;
  Path& path_;
  const Header& header_;
  WritableBytes payload_;
  Epoch epoch_;
};

Result<Duration> FrameHandler::scaled_delay(const frame::Ack& ack) const {
  const std::uint64_t exponent = state_.peer_params.ack_delay_exponent;
  // The bound keeps the shift from losing high bits. With an exponent of 3, a delay of 1000
  // becomes 8000 microseconds, and the largest delay let through is UINT64_MAX >> 3.
  if (ack.delay > UINT64_MAX >> exponent) return fail(Error::InvalidFrame);
  return timing::duration_of<std::chrono::microseconds>(ack.delay << exponent);
}

Result<> FrameHandler::operator()(const frame::Ack& ack) {
  // The checks come first, so a bad frame touches neither key phases nor recovery.
  const Duration delay = TRY(scaled_delay(ack));
  if (ack.largest() > state_.spaces[epoch_].largest_sent) return fail(Error::InvalidAckRange);
  TRY(state_.packet_numbers.check(ack));

  if (epoch_ == Epoch::Application) state_.key_phases.on_ack(ack.largest());
  if (epoch_ == Epoch::Handshake || (epoch_ == Epoch::Application && state_.established)) {
    state_.address_validated_by_peer = true;
  }
  // Packets of one number space may have left on several paths, so the recovery of each path sees
  // the ranges. They all write to the same outcome object, so it is applied before the next path
  // has its turn.
  for (Path& path : state_.paths.all()) {
    if (state_.is_app_limited(path)) path.recovery.controller().on_little_queued();
    path.recovery.on_ack_received(epoch_, ack.ranges, delay, state_.handshake_status(), state_.now,
                                  state_.outcome);
    apply_outcome(state_, path);
  }
  return {};
}

Result<> FrameHandler::operator()(const frame::Crypto& crypto) {
  if (crypto.offset + crypto.data.size() > CryptoStream::max_offset)
    return fail(Error::CryptoBufferExceeded);
  PacketSpace& space = state_.spaces[epoch_];
  if (!space.open) return {};  // an earlier frame of this packet has ended the epoch
  TRY(space.crypto.recv.write(crypto.offset, crypto.data, false));
  // Bytes behind a gap wait in the stream; TLS can take only what continues it.
  if (!space.crypto.recv.is_ready()) return {};

  std::array<std::uint8_t, 512> piece;
  // TLS gets at most 512 bytes at a time, so 1200 ready bytes take at least three rounds. The
  // handshake advances once, after the last.
  while (const auto read = space.crypto.recv.read(piece.data(), piece.size())) {
    TRY(state_.tls.provide_data(epoch_, Bytes(piece).first(read->size)));
  }
  return state_.advance_handshake();
}

Result<> FrameHandler::operator()(const frame::HandshakeDone&) {
  TRY(only_from_servers());
  state_.address_validated_by_peer = state_.handshake_confirmed = true;
  state_.drop_epoch(Epoch::Handshake);
  return {};
}

Result<> FrameHandler::operator()(const frame::ConnectionClose& close) {
  state_.peer_error = {close.is_app, close.error_code,
                       std::string(text::characters_of(close.reason))};
  state_.start_draining();
  return {};
}

Result<> FrameHandler::operator()(const frame::Datagram& datagram) {
  if (!state_.local_params.max_datagram_frame_size) return fail(Error::InvalidState);
  state_.count(path_, &Traffic::datagrams_received);
  if (state_.datagram_receiver) {
    // The frame's view is read-only, so the same range is cut from the writable payload by its
    // offset.
    const auto offset = static_cast<std::size_t>(datagram.data.data() - payload_.data());
    state_.datagram_receiver->on_datagram(payload_.subspan(offset, datagram.data.size()));
    return {};
  }

  DatagramQueue& queue = state_.datagrams_in;
  // The oldest datagram gives way to the new one. A queue of capacity 0 is full and empty at once;
  // then the new one is dropped, and still counted as displaced.
  if (queue.is_full()) {
    ++state_.stats.datagrams_displaced;
    if (queue.empty()) return {};
    queue.pop();
  }
  queue.push(datagram.data, {});
  return {};
}

Result<> FrameHandler::operator()(const frame::NewConnectionId& id) {
  // An error is held back until the end, so that paths whose ID has been retired are still looked
  // after.
  const auto added = state_.destination_ids.on_frame(id);
  // The active path has the first pick.
  for (const bool active : {true, false}) {
    for (Path& path : state_.paths.all()) {
      if (path.active != active || !path.dcid_seq || state_.destination_ids.get(path.dcid_seq))
        continue;
      // The old number is cleared before a replacement is sought, so a path that gets none does
      // not go on with a retired ID.
      const std::uint64_t retired = *std::exchange(path.dcid_seq, std::nullopt);
      if (state_.give_destination_id(path)) {
        LOG_TRACE_TO(log_target, "{} path ID {} changed DCID: old seq num {} new seq num {}",
                     state_.trace_id, path.id, retired, *path.dcid_seq);
      } else {
        LOG_TRACE_TO(log_target, "{} path ID {} cannot be used; DCID seq num {} has been retired",
                     state_.trace_id, path.id, retired);
      }
    }
  }
  return added;
}

Result<> FrameHandler::operator()(const frame::RetireConnectionId& id) {
  // RFC 9000 forbids a peer to retire the ID that its own packet was addressed to, hence the
  // header's ID goes along.
  TRY(state_.source_ids.retire(id.sequence, header_.dcid));
  for (Path& path : state_.paths.all()) {
    if (path.scid_seq == id.sequence) path.scid_seq.reset();
  }
  return {};
}

}  // namespace

Result<FrameSummary> process_frames(ConnectionState& state, Path& path, const Header& header,
                                    WritableBytes payload) {
  FrameHandler handler(state, path, header, payload);
  FrameSummary summary;
  for (Bytes rest = payload; !rest.empty();) {
    const auto frame = corvel_wire::read_frame(rest, header.type, state.ack_ranges);
    if (!frame) return std::unexpected(frame.error());
    LOG_TRACE_TO(log_target, "{} rx frm {}", state.trace_id, corvel_wire::frame_text(*frame));
    // The flags start from opposite ends: one ack-eliciting frame sets the first for good, one
    // non-probing frame clears the second. An empty payload leaves both as they started.
    summary.ack_eliciting |= corvel_wire::is_ack_eliciting(*frame);
    summary.probing &= corvel_wire::is_probing(*frame);
    TRY(std::visit(handler, *frame));
  }
  return summary;
}

}  // namespace corvel
