#pragma once

#include "corvel_async/exchange.h"
#include "corvel_h3/connection.h"

namespace corvel_async {

// The driver's side of one request: moves its bodies and datagrams between the connection and the
// exchange, as far as each has room. The driver drops it once is_done().
//
//   direction  ends by
//   receiving  the end of the response, a reset, or STOP_SENDING when its reader has gone
//   sending    the end of the body, STOP_SENDING, or a reset when its writer has gone too early or
//              nobody awaits the response any more
//   both       abort(), a malformed response, the flow being dropped
class StreamCtx {
 public:
  StreamCtx(corvel::Connection& quic, corvel_h3::Connection& h3, DatagramDropStats& drops,
            std::uint64_t id, const Mailbox::NewClientRequest& request);

  bool is_done() const { return recv_done_ && send_done_; }
  const std::optional<std::uint64_t>& flow_id() const { return flow_id_; }

  void on_headers(corvel_h3::Headers headers);
  void on_data();
  void on_finished();
  void on_reset(std::uint64_t code);
  // True if it read, after which the connection may have new events.
  bool process_h3_data();
  void process_writable_stream();

  // Does what the owner has asked for, but for reading.
  void attend();

  // False when it is dropped. The owner hears of it by announce_datagrams().
  bool take_datagram(octets::WritableBytes payload);
  void announce_datagrams();
  // Datagrams that the connection refuses are counted.
  void send_datagram(octets::Bytes payload, bool with_context_id);
  bool has_room_for_datagrams() const;
  void announce_room();

  // Ends both directions with this code, and the response with this error.
  void shutdown_stream(std::uint64_t code, const SendRequestError& why);
  // Ends the request without telling the peer.
  void end(const SendRequestError& why);

 private:
  void stop_receiving(std::uint64_t code);
  void reset_sending(std::uint64_t code);
  void end_response(RequestResult<> how);
  void refuse_response(const char* why);
  void end_sending_locked();
  corvel_h3::Result<> send_queued();

  corvel::Connection& quic_;
  corvel_h3::Connection& h3_;
  DatagramDropStats& drops_;
  const std::uint64_t id_;
  const std::optional<std::uint64_t> flow_id_;
  const std::shared_ptr<Exchange> exchange_;
  DatagramBatch datagrams_;     // on their way out
  std::size_t chunk_sent_ = 0;  // of the first one to send
  enum class Response : std::uint8_t { awaited, begun, had_trailers } response_ = Response::awaited;
  bool body_waits_ = false;  // in the connection
  bool recv_done_ = false;
  bool send_done_;
};

}  // namespace corvel_async
