#pragma once

#include <deque>
#include <unordered_map>

#include "http2/config.h"
#include "http2/frame_reader.h"
#include "http2/pinger.h"
#include "http2/stream.h"

namespace http2 {

// The client's side of an HTTP/2 connection (RFC 9113), without I/O, clock or lock: bytes and the
// time go in, bytes come out. One caller at a time.
//
//   engine.receive(input, now);     // takes the whole frames
//   engine.advance(now);            // after every event, and at timeout()
//   engine.send(output);
//
//   open      streams are opened, as many at a time as the server allows; the others wait
//   draining  after the server's GOAWAY, or close_when_idle(): the streams that exist go on
//   closed    outcome() is there; send() may still have a GOAWAY
//
// Memory is bounded whatever the server does: data by the windows, header blocks by the reader, and
// answers to its frames by wants_input(). Frames that bring nothing forward are limited in number.
class Engine {
 public:
  Engine(const Config& config, async::Instant now);

  // ---- For whoever has the transport ----

  // Takes the frame at the front of `input`. False when no whole one is there, or it has closed.
  bool receive(Bytes& input, async::Instant now);
  void receive_end();
  // Closes without a word to the server.
  void abort(Error error);

  void advance(async::Instant now);
  async::Instant timeout() const { return pinger_.timeout(is_idle()); }

  // Appends frames, until `out` is about as large as one write should be.
  void send(std::string& out);
  bool wants_to_send() const;
  // False while the server does not read the answers that its frames have asked for.
  bool wants_input() const;

  // ---- The connection ----

  bool accepts_streams() const { return !refusal_; }
  // Says GOAWAY when the last stream has closed.
  void close_when_idle() { closes_when_idle_ = true; }
  // Closes the connection unless the server answers a ping within `patience`.
  void demand_answer(async::Instant now, async::Duration patience) {
    pinger_.demand_answer(now, patience);
  }
  const std::optional<Result<>>& outcome() const { return outcome_; }

  // ---- Streams ----

  // Fails with what has ended the connection.
  Result<> open(Stream& stream, http::RequestHead request);
  // Cancels it unless it is closed. Every stream that was opened is released before it goes.
  void release(Stream& stream);
  void reset(Stream& stream, Reason reason);

  // How much the windows and the buffer's limit let the stream take beyond what it holds.
  std::size_t room(const Stream& stream) const;
  // Only while the stream sends its body and has not failed. Takes all data, also without room.
  void write(Stream& stream, Bytes data);
  void end(Stream& stream);

  // Exchanges `data` for all that has arrived, and lets the server send as much again.
  void read(Stream& stream, std::string& data);

 private:
  // engine_receive.cc
  Result<> handle(Frame& frame);
  Result<> count_idle_frame();
  Result<> on_frame(frame::Ignored);
  Result<> on_frame(const frame::Data& data);
  Result<> on_frame(frame::Headers& headers);
  Result<> on_frame(frame::BadPriority priority);
  Result<> on_frame(frame::Reset reset);
  Result<> on_frame(const Settings& settings);
  Result<> on_frame(frame::SettingsAck);
  Result<> on_frame(frame::Ping ping);
  Result<> on_frame(const frame::GoAway& go_away);
  Result<> on_frame(frame::WindowUpdate update);
  Result<> on_data(Stream& stream, const frame::Data& data);
  Result<> on_response(Stream& stream, frame::Headers& headers);
  Result<> on_trailers(Stream& stream, frame::Headers& headers);
  Result<> on_frame_for_absent(StreamId id);
  Result<> stream_error(Stream& stream, std::string_view what,
                        Reason reason = Reason::protocol_error);
  void end_receiving(Stream& stream);
  void grow_windows(std::uint32_t size);

  // engine_send.cc
  bool can_start_stream() const;
  void start_stream(Stream& stream, std::string& out);
  void send_data(Stream& stream, std::string& out);
  void schedule(Stream& stream);
  void on_more_window(Stream& stream);
  void end_sending(Stream& stream);

  // engine.cc
  Stream* find(StreamId id) const;
  bool is_idle_id(StreamId id) const { return id % 2 == 0 || id >= next_id_; }
  bool is_idle() const { return streams_.empty() && waiting_.empty(); }
  bool is_finished() const { return (closes_when_idle_ || refusal_) && is_idle(); }
  void give_back(Stream& stream, std::size_t size);
  void send_reset(StreamId id, Reason reason);
  void fail(Stream& stream, Error error);
  void fail_streams_above(StreamId last, const Error& error);
  void close(const Error& for_streams, Result<> outcome);
  void go_away(Error error);

  static constexpr std::string_view ping_payload = "liveness";

  struct ResetStream {
    StreamId id;
    async::Instant at;
  };

  const Config config_;
  async::Instant now_;
  FrameReader reader_;
  hpack::Encoder encoder_;
  Pinger pinger_;
  std::string control_;  // frames that go before all others
  std::string block_;    // the header block in the making

  std::unordered_map<StreamId, Stream*> streams_;  // started and not closed
  std::deque<Stream*> waiting_;                    // for the server's limit, or for send()
  std::deque<StreamId> scheduled_;                 // have data and a window; take turns
  std::deque<ResetStream> recently_reset_;
  StreamId next_id_ = 1;
  std::size_t stream_errors_ = 0;
  std::size_t idle_frames_ = 0;  // since then
  async::Instant idle_frames_since_;
  bool has_had_stray_pong_ = false;

  // The server's settings.
  bool has_server_settings_ = false;
  std::size_t max_streams_;
  std::size_t max_send_frame_size_ = default_frame_size;
  std::int64_t initial_send_window_ = default_window;
  std::int64_t send_window_ = default_window;

  // Ours.
  std::deque<Settings> unacknowledged_;
  std::int64_t initial_receive_window_ = default_window;
  std::int64_t receive_target_ = default_window;
  ReceiveWindow receive_window_{default_window};

  bool closes_when_idle_ = false;
  StreamId go_away_limit_ = largest_stream_id;
  std::optional<Error> received_go_away_;
  std::optional<Error> refusal_;  // why no stream is opened any more
  std::optional<Result<>> outcome_;
};

}  // namespace http2
