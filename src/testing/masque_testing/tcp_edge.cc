/*
 * Plays the server side of a tunnel over HTTP/2 and TLS for one accepted connection. receive()
 * accepts it, then runs a reading and a writing coroutine side by side until one of them ends or
 * close() is called. The reader hands tunnelled packets to the sink and lets other frames update
 * the windows or start the answer. Replies and outgoing packets are appended to frames_ and
 * capsules_, and has_output_ wakes the writer, which alone writes to the stream. Capsules wait
 * until both the connection and the tunnel stream have window left; has_sent_ then tells flush()
 * to look again.
 */
#include "async/notify.h"
#include "async/select.h"
#include "async/socket.h"
#include "async/yield.h"
#include "capsule/capsule.h"
#include "error/try.h"
#include "hpack/decoder.h"
#include "hpack/encoder.h"
#include "http2/frame.h"
#include "masque_testing/bare_edge.h"
#include "platform/socket_options.h"
#include "text/bytes.h"
#include "tls/stream.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

namespace masque_testing {
namespace {

using http2::FrameType;
using tunnel_protocol::Result;
using Failure = tunnel_protocol::TunnelConnectionError;

// The first stream that a client opens in HTTP/2; it doubles as the index into send_window_.
constexpr http2::StreamId tunnel = 1;
constexpr std::uint32_t window = 4 << 20;
constexpr std::size_t most_unsent = 128 * 1024;

// As much of a server of HTTP/2 as one well-behaved CONNECT needs.
class TcpEdge final : public BareEdge {
 public:
  TcpEdge(const ip::SocketAddress& local, const cert_utils::KeyPair& key)
      : listener_(async::TcpListener::bind(local).value()), context_(server_context(key)) {
    // Read back from the socket, so that a requested port of 0 shows as the one the system chose.
    address = async::local_address(listener_.descriptor()).value();
  }

  bool has_room() override { return capsules_.size() < most_unsent; }

  Result<Encapsulated> encapsulate(std::span<const std::uint8_t> packet) override {
    // Before the first request there is no stream to carry a packet, so it is dropped and still
    // reported as taken.
    if (requests.empty()) return Encapsulated::taken;
    std::array<std::uint8_t, capsule::Header::max_size> header;
    capsules_ += text::characters_of(capsule::Header{.length = packet.size()}.put_in_buf(header));
    capsules_ += text::characters_of(packet);
    has_output_.notify_one();
    return Encapsulated::taken;
  }

  // A wake means only that the writer has made a pass, perhaps with closed windows and nothing
  // sent, so the room is measured again each time.
  async::Task<Result<>> flush() override {
    while (!has_room()) co_await has_sent_.notified();
    co_return {};
  }

  void close(std::uint64_t) override { is_closed_.notify_one(); }

  async::Task<Failure> receive(tunnel_protocol::PacketSink* sink) override {
    auto tcp = std::make_unique<async::TcpStream>((co_await listener_.accept()).value());
    platform::set_option(tcp->descriptor().get(), IPPROTO_TCP, TCP_NODELAY, 1).value();
    if (auto stream = co_await tls::Stream::accept(bssl::UpRef(context_), std::move(tcp))) {
      // Queued before the writer starts, because HTTP/2 wants SETTINGS as the server's first
      // frame. They set the window of streams only; the connection's own needs the WINDOW_UPDATE
      // on stream 0.
      http2::write_settings(frames_, {.initial_window_size = window});
      http2::write_window_update(frames_, 0, window);
      // Both coroutines borrow the stream, which must outlive this select. A failed read or write
      // ends its coroutine and with it the connection.
      co_await async::select(async::on(read_frames(&*stream, sink), [](auto) {}),
                             async::on(write_frames(&*stream), [](auto) {}),
                             async::on(is_closed_.notified(), [] {}));
    }
    co_return Failure{Failure::ConnectionDriverStopped};
  }

 private:
  async::Task<platform::Result<>> read_frames(tls::Stream* stream,
                                              tunnel_protocol::PacketSink* sink) {
    std::vector<std::uint8_t> buffer(http2::default_frame_size);
    CO_TRY(co_await stream->read_exact(std::span(buffer).first(http2::preface.size())));
    for (int count = 1;; ++count) {
      while (is_stalled) co_await async::sleep(std::chrono::milliseconds(1));
      std::array<std::uint8_t, http2::frame_header_size> head;
      CO_TRY(co_await stream->read_exact(head));
      const http2::FrameHeader header{FrameType{head[3]}, head[4],
                                      http2::read_number(std::span(head).last(4))};
      const bool is_data = header.type == FrameType::data;
      // DATA is read straight into the capsule reader's own room, which on_data() then commits
      // with add(); other payloads use the scratch buffer.
      auto payload =
          (is_data ? reader_.room() : buffer).first(http2::read_number(std::span(head).first(3)));
      CO_TRY(co_await stream->read_exact(payload));
      is_data ? on_data(payload.size(), *sink) : on_frame(header, payload);
      // Gives the writer a turn after eight frames even when input is always ready.
      if (count % 8 == 0) co_await async::yield();
    }
  }

  void on_data(std::size_t size, tunnel_protocol::PacketSink& sink) {
    reader_.add(size);
    // One DATA frame may complete several capsules or none; capsules need not line up with frames.
    while (auto next = reader_.next())
      sink.deliver({const_cast<std::uint8_t*>(next->value.value().data()), next->value->size()});
    sink.end_batch();
    // Credit is given back in bulk: with a window of 4194304 bytes, nothing is sent until 2097152
    // have come in. DATA uses up the connection's window and the stream's alike, so both get the
    // same amount.
    if ((unacknowledged_ += size) < window / 2) return;
    for (http2::StreamId id : {0u, tunnel})
      http2::write_window_update(frames_, id, unacknowledged_);
    unacknowledged_ = 0;
    has_output_.notify_one();
  }

  void on_frame(http2::FrameHeader header, http2::Bytes payload) {
    if (header.type == FrameType::settings && !(header.flags & http2::flag::ack)) {
      send_window_[tunnel] =
          http2::Settings::from_payload(payload).value().initial_window_size.value();
      http2::write_frame(frames_, {FrameType::settings, http2::flag::ack});
    }
    if (header.type == FrameType::window_update)
      send_window_.at(header.stream) += http2::read_number(payload);
    if (header.type == FrameType::headers) respond(payload);
    has_output_.notify_one();
  }

  void respond(http2::Bytes block) {
    Request& request = requests.emplace_back();
    hpack::Decoder decoder;
    decoder.begin_fragment();
    while (auto field = decoder.next(block).value())
      request.fields.push_back(std::string(field->name) + ": " + std::string(field->value));

    const Answer given = answer(request);
    // A status of 0 leaves the request recorded but unanswered.
    if (given.status == 0) return;
    http::HeaderMap headers;
    for (const auto& [field, value] : given.headers) headers.append(field, value).value();
    const std::string status = std::to_string(given.status);
    std::string encoded;
    hpack::Encoder().encode(std::array{hpack::Field{":status", status}}, headers, encoded);
    http2::write_header_block(frames_, tunnel, encoded, false, http2::default_frame_size);
    // The body goes out as DATA behind the header block, which already stands in frames_.
    capsules_ = given.body;
  }

  async::Task<platform::Result<>> write_frames(tls::Stream* stream) {
    for (std::string writing;; writing.clear()) {
      std::string_view rest = capsules_;
      // Cuts frames until the data or a window runs out. With 40000 bytes waiting and both windows
      // at 65535, the frames are 16384, 16384 and 7232 bytes, and 25535 remains in each window.
      // Nothing may suspend before the erase below, since rest points into capsules_.
      while (std::size_t size = std::min({rest.size(), send_window_[0], send_window_[tunnel],
                                          std::size_t{http2::default_frame_size}})) {
        http2::write_frame(frames_, {.stream = tunnel}, rest.substr(0, size));
        rest.remove_prefix(size);
        for (std::size_t& left : send_window_) left -= size;
      }
      capsules_.erase(0, capsules_.size() - rest.size());
      has_sent_.notify_one();
      // Emptied before the write suspends, so that frames queued meanwhile collect in frames_ for
      // the next pass.
      writing.swap(frames_);
      CO_TRY(co_await stream->write_all(writing));
      co_await has_output_.notified();
    }
  }

  async::TcpListener listener_;
  bssl::UniquePtr<SSL_CTX> context_;
  capsule::Reader reader_{tunnel_protocol::largest_packet};
  std::string capsules_;  // that wait for the windows
  std::string frames_;
  // The tunnel's entry stays 0 until the client's SETTINGS arrive, which holds back all DATA until
  // then.
  std::array<std::size_t, 2> send_window_ = {http2::default_window, 0};  // by stream
  std::uint32_t unacknowledged_ = 0;
  async::Notify has_output_;
  async::Notify has_sent_;
  async::Notify is_closed_;
};

}  // namespace

std::unique_ptr<BareEdge> tcp_edge(const ip::SocketAddress& address,
                                   const cert_utils::KeyPair& key) {
  return std::make_unique<TcpEdge>(address, key);
}

}  // namespace masque_testing
