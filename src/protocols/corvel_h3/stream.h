#pragma once

#include <optional>
#include <string>
#include <vector>

#include "corvel_h3/frame.h"

namespace corvel_h3 {

enum class StreamKind : std::uint8_t {
  Control,
  Push,
  QpackEncoder,
  QpackDecoder,
  Request,
  Unknown
};

// The largest payloads that are held in memory.
struct FrameLimits {
  std::uint64_t headers = 0;
  std::uint64_t priority_update = 0;
};

// The parser of what arrives on one stream. It never asks for a byte beyond the item that it is
// reading, so that bodies stay in the QUIC stream, under its flow control.
//
//   state             reads                         then
//   StreamType        a number: set_kind()          FrameType, QpackInstruction or Drain
//   FrameType         a number: set_frame_type()    FramePayloadLen
//   FramePayloadLen   a number: set_payload_len()   one of the next three
//   FramePayload      the payload: take_frame()     FrameType
//   Data              nothing: the caller reads     FrameType, once all is passed()
//   SkipFramePayload  nothing: the caller discards  the same
//   QpackInstruction  nothing: the caller discards
//   Drain             nothing: the stream is stopped
//   Finished          nothing: the peer ended or reset the request, or it was stopped
class Stream {
 public:
  enum class State : std::uint8_t {
    StreamType,
    FrameType,
    FramePayloadLen,
    FramePayload,
    Data,
    QpackInstruction,
    SkipFramePayload,
    Drain,
    Finished
  };

  Stream(std::uint64_t id, bool is_local, FrameLimits limits);

  State state() const { return state_; }
  StreamKind kind() const { return kind_; }
  FrameType frame_type() const { return frame_type_; }
  bool is_critical() const;
  bool is_between_frames() const { return state_ == State::FrameType && filled_ == 0; }

  // Where the next bytes of a number or a payload go; empty once it is complete. It grows as the
  // bytes come, so a length alone costs no memory.
  octets::WritableBytes spare_state_buf();
  void fill(std::size_t size);
  std::uint64_t number() const;

  void set_kind(std::uint64_t type);
  Result<> set_frame_type(FrameType type);
  Result<> set_payload_len(std::uint64_t size);
  // The frame is valid until spare_state_buf() is called.
  Result<Frame> take_frame();

  std::uint64_t payload_size() const { return expected_; }
  std::uint64_t payload_left() const { return expected_ - filled_; }
  void passed(std::size_t size);

  void finish();

  // The state that the connection keeps of the stream.
  std::uint8_t headers_received = 0;  // saturates
  bool data_event_triggered = false;
  std::optional<std::string> last_priority_update;
  bool local_initialized = false;  // the first HEADERS were sent
  bool trailers_sent = false;
  bool local_finished = false;

 private:
  void enter(State state, std::uint64_t expected = 1);
  Result<> check_on_control_stream(FrameType type);
  Result<> check_on_request_stream(FrameType type);

  FrameLimits limits_;
  std::vector<std::uint8_t> buffer_;
  std::uint64_t expected_ = 1;
  std::uint64_t filled_ = 0;
  FrameType frame_type_{};
  State state_;
  StreamKind kind_;
  bool is_local_;
  bool first_frame_seen_ = false;  // SETTINGS, or the HEADERS of a request
  bool data_seen_ = false;
  bool trailers_seen_ = false;
};

}  // namespace corvel_h3
