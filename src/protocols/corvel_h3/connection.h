#pragma once

#include <deque>
#include <unordered_map>

#include "corvel/connection.h"
#include "corvel_h3/header.h"
#include "corvel_h3/stream.h"

namespace corvel_h3 {

struct Config {
  // The settings to announce. HTTP datagrams are added if QUIC takes DATAGRAM frames.
  ConnectionSettings settings;
  std::uint64_t max_priority_update_size = 256;
};

// RFC 9218.
struct Priority {
  std::uint8_t urgency = 3;  // 0 goes first, 7 last
  bool incremental = true;
};

struct Event {
  enum Kind : std::uint8_t {
    Headers,
    Data,  // a body can be read; told again only after recv_body() has run dry
    Finished,
    Reset,
    PriorityUpdate,  // take_last_priority_update() has it
    GoAway,          // `id` is the one in the frame
  };

  Kind kind;
  std::uint64_t id;
  corvel_h3::Headers headers{};
  bool more_frames = false;      // of Headers: the stream does not end with them
  std::uint64_t error_code = 0;  // of Reset
};

// One end of HTTP/3 (RFC 9114) with extended CONNECT (RFC 9220) and the setting for HTTP datagrams
// (RFC 9297), without server push. It borrows the QUIC connection for each call; whoever owns both
// uses them from one thread at a time.
//
//   while (auto event = h3.poll(quic)) ...    // after each batch of packets, until `Done`
//
// A peer that breaks the protocol has the QUIC connection closed with the matching code. The call
// that noticed fails, and later polls are `Done`.
class Connection {
 public:
  using Quic = corvel::Connection;

  // Opens the control and QPACK streams. A client needs the handshake done, or early data.
  static Result<Connection> with_transport(Quic& quic, const Config& config);

  // ---- Sending. A field section goes out whole or, with `StreamBlocked`, not at all. ----

  // Tells the id of the new stream.
  Result<std::uint64_t> send_request(Quic& quic, std::span<const Header> headers, bool fin);
  // How many more the peer's limit on streams allows.
  std::uint64_t requests_left(const Quic& quic) const;

  Result<> send_response_with_priority(Quic& quic, std::uint64_t id,
                                       std::span<const Header> headers, Priority priority,
                                       bool fin);
  // Trailers, or from a server what follows an informational response.
  Result<> send_additional_headers_with_priority(Quic& quic, std::uint64_t id,
                                                 std::span<const Header> headers, Priority priority,
                                                 bool is_trailer_section, bool fin);

  // One DATA frame with as much as fits, and `fin` only if that is all. `Done` if nothing fits.
  Result<std::size_t> send_body(Quic& quic, std::uint64_t id, octets::Bytes body, bool fin);

  // A client, which takes no pushes, sends 0 whatever `id` is.
  Result<> send_goaway(Quic& quic, std::uint64_t id);

  // Stops or resets a direction of a request, if it has not ended. Nothing more is told of it.
  void shutdown_stream(Quic& quic, std::uint64_t id, corvel::Shutdown direction,
                       std::uint64_t error_code);

  // ---- Receiving ----

  Result<Event> poll(Quic& quic);
  // Reads on through DATA frames. `Done` if there is no byte. What follows the body is for poll().
  Result<std::size_t> recv_body(Quic& quic, std::uint64_t id, octets::WritableBytes out);
  std::optional<std::string> take_last_priority_update(std::uint64_t id);

  const std::optional<ConnectionSettings>& peer_settings() const { return peer_settings_; }
  // The error for which this end has closed the connection.
  const std::optional<Error>& error() const { return error_; }
  std::size_t stream_count() const { return streams_.size(); }

 private:
  using Outcome = Result<std::optional<Event>>;  // of a step: failed, go on, or report this

  Connection(const Quic& quic, const Config& config);

  // sending.cc
  Result<std::uint64_t> open_uni_stream(Quic& quic, std::uint64_t type);
  Result<> open_control_stream(Quic& quic);
  void open_grease_stream(Quic& quic);
  Result<> send_grease_frames(Quic& quic, std::uint64_t id);
  Result<> send_headers(Quic& quic, std::uint64_t id, std::span<const Header> headers, bool fin);
  std::unexpected<Error> sending_failed(std::uint64_t id, corvel::Error error);
  void finish_local_stream(std::uint64_t id);

  // receiving.cc
  Result<Event> poll_critical_stream(Quic& quic, std::uint64_t id);
  Result<Event> poll_readable_stream(Quic& quic, std::uint64_t id);
  Event pop_finished_stream();
  Result<Event> process_readable_stream(Quic& quic, std::uint64_t id, bool polling);
  Outcome step(Quic& quic, std::uint64_t id, Stream& stream, bool polling);
  Result<> on_stream_type(Quic& quic, std::uint64_t id, Stream& stream);
  Result<> process_finished_stream(Quic& quic, std::uint64_t id);
  void finish_remote_stream(std::uint64_t id);

  // received_frames.cc
  Outcome process_frame(Quic& quic, std::uint64_t id, Stream& stream);
  Outcome on_settings(Quic& quic, const Frame& frame);
  Outcome on_headers(Quic& quic, std::uint64_t id, Stream& stream, const Frame& frame);
  Outcome on_goaway(Quic& quic, std::uint64_t id);
  Outcome on_max_push_id(Quic& quic, std::uint64_t push_id);
  Outcome on_priority_update(Quic& quic, const Frame& frame);

  // Closes the connection and gives the error to return.
  std::unexpected<Error> close(Quic& quic, Error error, std::string_view reason);
  Stream* find(std::uint64_t id);
  Stream& find_or_add(std::uint64_t id);

  bool is_server_;
  ConnectionSettings local_settings_;
  std::optional<ConnectionSettings> peer_settings_;
  FrameLimits limits_;
  std::optional<Error> error_;

  // The peer's critical streams, and requests until both of their directions have ended.
  std::unordered_map<std::uint64_t, Stream> streams_;
  std::deque<std::uint64_t> finished_streams_;  // not yet reported
  // poll() goes on in this list where it left off, so that it visits each stream once or twice and
  // not once for each event.
  std::vector<std::uint64_t> readable_;
  std::size_t next_readable_ = 0;

  std::uint64_t next_request_stream_id_ = 0;
  bool next_request_stream_open_ = false;  // by a request whose headers did not fit
  std::uint64_t next_uni_stream_id_;
  std::uint64_t control_stream_id_ = 0;
  std::optional<std::uint64_t> peer_control_stream_id_;
  std::optional<std::uint64_t> peer_qpack_encoder_stream_id_;
  std::optional<std::uint64_t> peer_qpack_decoder_stream_id_;

  std::optional<std::uint64_t> local_goaway_id_;
  std::optional<std::uint64_t> peer_goaway_id_;
  std::uint64_t max_push_id_ = 0;
  bool grease_frames_due_;
};

}  // namespace corvel_h3
