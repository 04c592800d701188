/*
 * Chooses and writes the frames of one packet, in an order that gives acknowledgements and path
 * validation precedence over control frames, CRYPTO data and application data. Writing goes
 * through place() for whole frames, or straight into the room with note_written() for data; both
 * advance size_ and note what recovery must remember in state.sent_frames. limit_ first spans the
 * whole room and is then cut to the congestion allowance. The constructor clears sent_frames, so
 * the notes of one payload must be used before the next is made.
 */
#include "corvel/payload.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "text/bytes.h"

namespace corvel {
namespace {

// Notes what a loss or an acknowledgement will need, and counts.
struct Remember {
  void operator()(const frame::Ack& ack) { add(sent::Ack{ack.largest()}); }
  void operator()(const frame::NewConnectionId& id) { add(sent::NewConnectionId{id.sequence}); }
  void operator()(const frame::DataBlocked&) { ++state.stats.data_blocked_sent; }
  void operator()(const frame::StreamDataBlocked&) { ++state.stats.stream_data_blocked_sent; }
  // The overloads above win for their own types. Any other frame is noted if SentFrame can hold
  // it, and otherwise leaves no trace, so its loss goes unnoticed.
  template <class Other>
  void operator()(const Other& other) {
    if constexpr (std::is_constructible_v<corvel_recovery::SentFrame, Other>) add(other);
  }

  void add(const corvel_recovery::SentFrame& frame) { state.sent_frames.push_back(frame); }

  ConnectionState& state;
};

}  // namespace

bool has_frames_to_send(const ConnectionState& state, const Path& path, Epoch epoch) {
  if (epoch == Epoch::Application && path.needs_probing()) return true;
  // An inactive path carries nothing but path validation frames, as in fill().
  if (!path.active) return false;
  const PacketSpace& space = state.spaces[epoch];
  if (space.has_ack_to_send() || space.crypto.send.is_flushable() ||
      path.recovery.owes_probe(epoch)) {
    return true;
  }
  return epoch == Epoch::Application &&
         (!state.datagrams_out.empty() || state.streams.has_data() || state.handshake_done_owed ||
          path.ack_eliciting_requested || state.streams.has_control_frames(state.now) ||
          state.source_ids.has_frames() || state.destination_ids.has_frames());
}

Payload::Payload(ConnectionState& state, Path& path, PacketType type, WritableBytes room,
                 std::size_t cwnd_allowance)
    : state_(state),
      path_(path),
      type_(type),
      space_(state.spaces[epoch_of(type)]),
      room_(room),
      cwnd_allowance_(cwnd_allowance),
      limit_(room.size()) {
  state_.sent_frames.clear();
}

void Payload::fill() {
  const bool ack_required = path_.recovery.should_elicit_ack(epoch_of(type_));
  if (path_.active && type_ != PacketType::ZeroRTT) place_ack(ack_required);

  // Only acknowledgements pass a full congestion window.
  limit_ = std::clamp(cwnd_allowance_, size_, room_.size());
  if (type_ == PacketType::Short && path_.needs_probing()) place_path_frames();
  if (!path_.active) return;
  if (type_ == PacketType::Short) place_control_frames();
  if (type_ != PacketType::ZeroRTT && space_.crypto.send.is_flushable()) place_crypto();
  if (epoch_of(type_) == Epoch::Application) place_application_data();
  // A packet that would draw no acknowledgement gets a PING if recovery or the path wants one.
  if (!ack_eliciting_ && (ack_required || path_.ack_eliciting_requested)) place(frame::Ping{});
}

// Whatever the congestion window: a closing connection takes no acknowledgement that would open it.
void Payload::fill_with_close() {
  const ConnectionError& error = *state_.local_error;
  frame::ConnectionClose close{error.is_app, error.error_code, 0, text::bytes_of(error.reason)};
  // Application errors may not show before 1-RTT packets, so other types carry a generic transport
  // error without the reason.
  if (error.is_app && type_ != PacketType::Short) close = {false, application_error, 0, {}};
  // Cuts the reason by what the frame is too long: at 1300 bytes with a limit of 1250 it loses 50,
  // or all of it if it is shorter. The inner std::min keeps the difference from wrapping when the
  // frame fits.
  const std::size_t excess =
      corvel_wire::wire_len(close) - std::min(corvel_wire::wire_len(close), limit_);
  close.reason = close.reason.first(close.reason.size() - std::min(close.reason.size(), excess));
  if (place(close)) state_.start_draining();
}

void Payload::fill_with_mtu_probe(std::size_t probe_size) {
  // Zero bytes are PADDING frames. They leave the last byte for the PING, which makes the probe
  // fill its room exactly and elicit an acknowledgement.
  pad_to(room_.size() - 1);
  place(frame::Ping{});
  state_.sent_frames.push_back(sent::MtuProbe{probe_size});
}

void Payload::pad_to(std::size_t size) {
  if (size <= size_) return;
  // Measured against room_ and not limit_, so padding may exceed the congestion allowance.
  std::ranges::fill(room_.subspan(size_, size - size_), 0);
  size_ = size;
}

// Writes a frame whole or not at all. On false nothing has changed, so callers keep the frame
// pending.
bool Payload::place(const Frame& frame) {
  const auto written = corvel_wire::write_frame(frame, left());
  if (!written) return false;
  size_ += *written;
  ack_eliciting_ |= corvel_wire::is_ack_eliciting(frame);
  std::visit(Remember{state_}, frame);
  return true;
}

void Payload::note_written(std::size_t size, const corvel_recovery::SentFrame& frame) {
  size_ += size;
  ack_eliciting_ = true;
  state_.sent_frames.push_back(frame);
}

void Payload::place_ack(bool ack_required) {
  if (space_.to_acknowledge.empty() || !(space_.ack_owed || ack_required)) return;
  const auto waited = std::max(state_.now - space_.largest_received_time, Duration::zero());
  const auto microseconds = static_cast<std::uint64_t>(waited / std::chrono::microseconds(1));
  // The delay is sent in units of 2^exponent microseconds: 8000 with an exponent of 3 becomes
  // 1000.
  const frame::Ack ack{microseconds >> state_.local_params.ack_delay_exponent,
                       space_.to_acknowledge.ranges()};
  // An ACK frame that is not owed only rides along.
  if (!space_.ack_owed && corvel_wire::wire_len(ack) >= cwnd_allowance_) return;
  if (place(ack)) space_.ack_owed = false;
}

void Payload::place_path_frames() {
  // An answer that finds no room stays for a later packet.
  std::erase_if(path_.challenges_to_answer, [&](const ChallengeData& data) {
    const bool placed = place(frame::PathResponse{data});
    has_path_response_ |= placed;
    return placed;
  });
  if (!path_.validation.is_requested()) return;
  const auto data = std::bit_cast<ChallengeData>(random_number());
  // The request is not cleared here: PathValidation::on_challenge_sent does that, and needs the
  // packet's size as well.
  if (place(frame::PathChallenge{data})) challenge_ = data;
}

void Payload::place_control_frames() {
  if (state_.source_ids.has_frames()) state_.source_ids.place_frames(*this);
  if (state_.handshake_done_owed && place(frame::HandshakeDone{}))
    state_.handshake_done_owed = false;
  if (state_.streams.has_control_frames(state_.now)) {
    state_.streams.place_control_frames(*this, state_.now, path_.recovery.rtt().smoothed_rtt);
  }
  if (state_.destination_ids.has_frames()) state_.destination_ids.place_frames(*this);
}

void Payload::place_crypto() {
  corvel_streams::SendBuffer& buffer = space_.crypto.send;
  const WritableBytes out = left();
  const std::size_t header = corvel_wire::crypto_header_len(buffer.off_front());
  if (out.size() <= std::max<std::size_t>(header, 7)) return;
  // The data goes in behind the space for the header, which is written afterwards because emit()
  // decides the size of the piece.
  const auto piece = buffer.emit(out.subspan(header));
  corvel_wire::encode_crypto_header(piece.offset, piece.size, out);
  note_written(header + piece.size, sent::Crypto{piece});
  has_stream_data_ = true;
}

// A packet has datagrams or one stream's data, and while both wait they take turns.
void Payload::place_application_data() {
  // On the datagrams' turn with nothing queued, or with a first one that does not fit,
  // has_datagram_ stays false and the stream gets the packet.
  if (state_.is_datagrams_turn || !state_.streams.has_data()) place_datagrams();
  if (!has_datagram_) {
    WritableBytes rest = left();
    if (const auto piece = state_.streams.write_stream_frame(rest)) {
      // write_stream_frame shortens rest, so the difference is the length of the frame.
      note_written(left().size() - rest.size(), *piece);
      has_stream_data_ = true;
    }
  }
  // The turn passes to the kind that was not sent. CRYPTO data counts as stream data here.
  if (has_datagram_ || has_stream_data_) state_.is_datagrams_turn = !has_datagram_;
}

void Payload::place_datagrams() {
  using corvel_wire::dgram_header_len;
  DatagramQueue& queue = state_.datagrams_out;
  if (queue.empty()) return;
  // The limit may have shrunk since the datagrams were queued.
  const auto max_size = state_.dgram_max_writable_len();
  while (!queue.empty()) {
    if (queue.front_size() > max_size) {
      // Such a datagram would never fit, and would block those behind it.
      queue.pop();
      ++state_.stats.datagrams_purged;
      continue;
    }
    const WritableBytes out = left();
    // It stays at the front of the queue, so the order is kept and smaller ones do not overtake
    // it.
    if (dgram_header_len + queue.front_size() > out.size()) return;
    const Bytes data = queue.pop();
    corvel_wire::encode_dgram_header(data.size(), out);
    std::ranges::copy(data, out.begin() + dgram_header_len);
    note_written(dgram_header_len + data.size(), sent::Datagram{});
    state_.count(path_, &Traffic::datagrams_sent);
    has_datagram_ = true;
  }
}

}  // namespace corvel
