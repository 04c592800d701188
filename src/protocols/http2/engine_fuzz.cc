// Whatever a server sends, the engine stays within its limits and writes whole frames.

#include <array>
#include <cstdlib>

#include "http2/engine.h"
#include "text/bytes.h"

namespace {

using namespace http2;

// Walks from header to header by the length in the first three bytes; a frame cut short, or bytes
// left over at the end, abort.
void check_frames(Bytes bytes) {
  while (!bytes.empty()) {
    if (bytes.size() < frame_header_size) std::abort();
    const std::size_t size = frame_header_size + read_number(bytes.first(3));
    if (size > bytes.size()) std::abort();
    bytes = bytes.subspan(size);
  }
}

}  // namespace

// The input is short frames: type, flags, stream, size, payload.
extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  const Config config{
      .initial_stream_window = 100, .adaptive_window = true, .max_header_list_size = 300};
  Engine engine(config, {});
  std::array<Stream, 4> streams;
  for (Stream& stream : streams) std::ignore = engine.open(stream, {});
  engine.end(streams[0]);
  // More than the 65,535 bytes a connection may send before the server's first WINDOW_UPDATE, so
  // data stays queued while the frames arrive.
  engine.write(streams[1], std::vector<std::uint8_t>(70'000));
  engine.end(streams[1]);
  std::string out;
  engine.send(out);

  std::string frames;
  // Engine::handle ends the connection unless SETTINGS comes first, and the input's frames would
  // hardly be tried.
  write_settings(frames, {});
  async::Instant now;
  for (std::string_view rest(data, size); rest.size() >= 4; frames.clear()) {
    const Bytes head = text::bytes_of(rest);
    // substr stops at the end of the input, so a size byte that promises too much just gives a
    // shorter payload.
    const std::string_view payload = rest.substr(4, head[3]);
    rest.remove_prefix(4 + payload.size());
    write_frame(frames, {static_cast<FrameType>(head[0] & 15), head[1], head[2] & 15u}, payload);
    Bytes input = text::bytes_of(frames);
    now += std::chrono::milliseconds(50);
    while (engine.receive(input, now)) continue;
    // After a false without an outcome no input may be left: a partial frame has to be taken in as
    // well.
    if (!input.empty() && !engine.outcome()) std::abort();

    Stream& stream = streams[head[2] >> 6];
    if (head[0] & 16) engine.read(stream, out);
    if (head[0] & 32) engine.reset(stream, Reason::cancel);
    while (engine.advance(now), engine.wants_to_send()) {
      out.clear();
      engine.send(out);
      check_frames(text::bytes_of(out));
    }
  }
  // The engine holds pointers to the streams, which are destroyed before it.
  for (Stream& stream : streams) engine.release(stream);
  return 0;
}
