#pragma once

#include <variant>
#include <vector>

#include "http2/frame.h"
#include "http2/header_block.h"

namespace http2 {

// Received frames. Their bytes stand in the reader's input.
namespace frame {
struct Ignored {};  // also the parts of a header block before its last
struct Data {
  StreamId stream;
  Bytes data;
  std::size_t flow_size;  // with the padding, as the windows count it
  bool ends_stream;
};
struct Headers {
  StreamId stream;
  bool ends_stream;
  HeaderBlock block;
};
struct BadPriority {  // a stream that depends on itself
  StreamId stream;
};
struct Reset {
  StreamId stream;
  Reason reason;
};
struct SettingsAck {};
struct Ping {
  Bytes payload;
  bool is_ack;
};
struct GoAway {
  StreamId last_stream;
  Reason reason;
  Bytes debug_data;
};
struct WindowUpdate {
  StreamId stream;
  std::uint32_t increment;
};
}  // namespace frame

using Frame =
    std::variant<frame::Ignored, frame::Data, frame::Headers, frame::BadPriority, frame::Reset,
                 Settings, frame::SettingsAck, frame::Ping, frame::GoAway, frame::WindowUpdate>;

// Cuts what a server sends into frames, checks each by itself, and decodes header blocks. Keeps no
// more of a block than its limit and a few frames.
class FrameReader {
 public:
  FrameReader(std::uint32_t max_frame_size, std::uint32_t max_header_list_size);

  // Takes the frame that `input` begins with; none while it is not whole. Every failure is a
  // connection error.
  Result<std::optional<Frame>> next(Bytes& input);

  hpack::Decoder& decoder() { return decoder_; }

 private:
  Result<Frame> load(FrameHeader header, Bytes payload);
  Result<Frame> load_headers(FrameHeader header, Bytes payload);
  Result<Frame> load_continuation(FrameHeader header, Bytes payload);
  Result<Frame> decode_fragment(Bytes fragment, bool is_last);

  const std::size_t max_frame_size_;
  const std::size_t max_header_list_size_;
  const std::size_t max_continuations_;
  hpack::Decoder decoder_;

  // The header block that waits for its CONTINUATIONs.
  std::optional<frame::Headers> open_;
  std::vector<std::uint8_t> undecoded_;  // the beginning of a field
  std::size_t continuations_ = 0;
};

}  // namespace http2
