#pragma once

#include <optional>

#include "corvel/state.h"

namespace corvel {

// The frames of one packet that is to leave on a path: which, and in which order. They are written
// straight into `room`, and what must be remembered of them into `state.sent_frames`.
class Payload final : public corvel_wire::FrameSink {
 public:
  // `cwnd_allowance` is how much of the room the congestion window allows.
  Payload(ConnectionState& state, Path& path, PacketType type, WritableBytes room,
          std::size_t cwnd_allowance);

  // Fill the payload with one of the next three functions.
  void fill();
  void fill_with_close();
  void fill_with_mtu_probe(std::size_t probe_size);

  void pad_to(std::size_t size);

  Bytes bytes() const { return room_.first(size_); }
  std::size_t size() const { return size_; }
  bool is_ack_eliciting() const { return ack_eliciting_; }
  bool has_stream_data() const { return has_stream_data_; }  // or CRYPTO
  bool has_datagram() const { return has_datagram_; }
  bool has_path_response() const { return has_path_response_; }
  const std::optional<ChallengeData>& challenge() const { return challenge_; }

 private:
  bool place(const Frame& frame) override;
  WritableBytes left() const { return room_.subspan(size_, limit_ - size_); }
  void note_written(std::size_t size, const corvel_recovery::SentFrame& frame);

  void place_ack(bool ack_required);
  void place_path_frames();
  void place_control_frames();
  void place_crypto();
  void place_application_data();
  void place_datagrams();

  ConnectionState& state_;
  Path& path_;
  PacketType type_;
  PacketSpace& space_;
  WritableBytes room_;
  std::size_t cwnd_allowance_;
  std::size_t limit_;  // of the frames that are placed now
  std::size_t size_ = 0;

  bool ack_eliciting_ = false;
  bool has_stream_data_ = false;
  bool has_datagram_ = false;
  bool has_path_response_ = false;
  std::optional<ChallengeData> challenge_;
};

// Whether fill() may find something. It may not fit.
bool has_frames_to_send(const ConnectionState& state, const Path& path, Epoch epoch);

}  // namespace corvel
