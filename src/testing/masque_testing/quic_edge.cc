/*
 * Serves one QUIC connection with HTTP/3 on it and carries packets in DATAGRAM frames. receive()
 * drives everything: it waits for a timer or for datagrams, feeds them to the connection, handles
 * the HTTP/3 events and sends what is due. Incoming packets reach the sink through the
 * on_datagram() callback, while encapsulate() only queues outgoing ones until send_all() runs. The
 * QUIC connection exists from the first datagram on, and the HTTP/3 one from the end of the
 * handshake.
 */
#include <openssl/ssl.h>

#include <map>

#include "async/notify.h"
#include "async/select.h"
#include "async/socket.h"
#include "async/udp_batch.h"
#include "async/yield.h"
#include "corvel_h3/connection.h"
#include "edge_dialer/connection_id.h"
#include "masque_testing/bare_edge.h"
#include "platform/socket_options.h"
#include "text/bytes.h"

namespace masque_testing {
namespace {

using corvel::ConnectionId;
using corvel_h3::Event;
using tunnel_protocol::Result;
using Failure = tunnel_protocol::TunnelConnectionError;

// The tunnel is the first request, so its flow is 0; and so is the context.
constexpr std::array<std::uint8_t, 2> datagram_prefix = {0, 0};

corvel::Config config_with(const cert_utils::KeyPair& key) {
  auto config = corvel::Config::with_boring_ssl_ctx_builder(corvel::protocol_version,
                                                            server_context(key).get())
                    .value();
  config.set_application_protos({"h3"}).value();
  config.set_cc_algorithm_name("cwnd_max").value();
  config.set_max_send_udp_payload_size(1350);
  config.set_initial_max_data(1'000'000);
  config.set_initial_max_stream_data_bidi_remote(100'000);
  config.set_initial_max_stream_data_uni(100'000);
  config.set_initial_max_streams_bidi(8);
  config.set_initial_max_streams_uni(8);
  config.enable_dgram(true, 4096, 4096);
  return config;
}

class QuicEdge final : public BareEdge, corvel::DatagramReceiver {
 public:
  QuicEdge(const ip::SocketAddress& local, const cert_utils::KeyPair& key)
      : socket_(async::UdpSocket::open(local.address).value()), config_(config_with(key)) {
    socket_.bind(local).value();
    // Replaces a port of 0 by the one that the system chose, which clients need.
    address = async::local_address(socket_.descriptor()).value();
    std::ignore = platform::set_option(socket_.descriptor().get(), SOL_SOCKET, SO_RCVBUF, 7 << 20);
    async::ReceiveBatch::coalesce(socket_);
  }

  bool has_room() override { return true; }

  // Never holds the sender back: a packet that comes before HTTP/3 is up, or that the connection
  // refuses, is dropped and still reported as taken.
  Result<Encapsulated> encapsulate(std::span<const std::uint8_t> packet) override {
    if (h3_) std::ignore = quic_->dgram_send(datagram_prefix, packet);
    return Encapsulated::taken;
  }

  async::Task<Result<>> flush() override {
    send_all();
    co_return {};
  }

  // Needs a client that has connected. It sends at once, without waiting for the loop in receive()
  // to turn.
  void close(std::uint64_t code) override {
    std::ignore = quic_->close(true, code, "");
    send_all();
  }

  async::Task<Failure> receive(tunnel_protocol::PacketSink* sink) override {
    sink_ = sink;
    // Without a client the loop just waits for one; with a client it runs until the connection
    // drains.
    while (!quic_ || !quic_->is_draining()) {
      co_await async::select(async::on(timer_, [this] { on_timer(); }),
                             async::on(async::receive_batch(socket_, incoming_),
                                       [this](auto got) {
                                         if (got) on_batch();
                                       }),
                             async::on(timer_advanced_.notified(), [] {}));
      // An immediate answer of the device leaves with the acknowledgement: first the reactor finds
      // it, then the other arm of the loop sends it.
      co_await async::yield();
      co_await async::yield();
      send_all();
    }
    // Stays empty if the client gave no error of its own.
    if (const auto& end = quic_->peer_error())
      farewell = (end->is_app ? "app " : "transport ") + std::to_string(end->error_code) + " " +
                 end->reason;
    co_return Failure{Failure::ConnectionDriverStopped};
  }

 private:
  void on_timer() {
    // Must come first, as send_all() only ever moves the deadline forward in time: with the old
    // one left in place, a later one would never be set.
    timer_.reset(async::never);
    quic_->on_timeout_at(async::now());
  }

  void on_batch() {
    const async::Instant now = async::now();
    for (auto& [bytes, sender] : incoming_.datagrams()) {
      // Only the first datagram opens a connection, so it has to be an Initial. The same datagram
      // then goes to recv() like all others.
      if (!quic_) accept(bytes, sender);
      std::ignore = quic_->recv(bytes, {sender, address}, now);
    }
    // The sink holds spans into the buffers of this batch, so it has to be told before the next
    // batch overwrites them.
    sink_->end_batch();
    if (!h3_ && quic_->is_established()) {
      h3_ = corvel_h3::Connection::with_transport(*quic_,
                                                  {.settings = {.connect_protocol_enabled = 1}})
                .value();
    }
    while (h3_) {
      auto event = h3_->poll(*quic_);
      if (!event) break;
      on_event(*event);
    }
  }

  void accept(corvel::Bytes initial, const ip::SocketAddress& client) {
    auto dcid = corvel::Header::from_bytes(initial, ConnectionId::max_size).value().dcid;
    first_dcid.assign(dcid.begin(), dcid.end());
    // From now on the socket takes datagrams from this client only, and sending needs no address.
    socket_.connect(client).value();
    auto id = edge_dialer::QzConnectionId{.colo_id = 7, .metal_number = 9}.into_connection_id();
    quic_ =
        corvel::Connection::accept(config_, *ConnectionId::from_bytes(id), address, client).value();
    quic_->set_datagram_receiver(this);
  }

  void on_datagram(corvel::WritableBytes payload) override {
    // A payload shorter than the prefix compares unequal and is dropped, so subspan(2) is always
    // in range. {0, 0, 69} delivers {69}, while {0} and {0, 1, 69} deliver nothing.
    if (std::ranges::equal(payload.first(std::min<std::size_t>(payload.size(), 2)),
                           datagram_prefix))
      sink_->deliver(payload.subspan(2));
  }

  void on_event(const Event& event) {
    if (event.kind == Event::Headers) {
      Request& request = open_[event.id];
      for (const auto& [field, value] : event.headers)
        request.fields.push_back(field + ": " + value);
      // A CONNECT stays open, so it is answered on its headers; other requests wait for their end,
      // to have the whole body. The check relies on the method being the first field.
      if (request.fields.front() == ":method: CONNECT") respond(event.id, false);
    } else if (event.kind == Event::Data && open_.contains(event.id)) {
      std::array<std::uint8_t, 4096> piece;
      while (auto size = h3_->recv_body(*quic_, event.id, piece))
        open_[event.id].body += text::characters_of(std::span(piece).first(*size));
    } else if (event.kind == Event::Finished && open_.contains(event.id)) {
      respond(event.id, true);
    }
  }

  // A body is cut to what the windows take at once.
  void respond(std::uint64_t id, bool ends_stream) {
    // Taking the request out of the map makes on_event() skip whatever follows on this stream,
    // such as capsules after a CONNECT. It is recorded before the answer is made, so a request
    // that gets none still counts.
    const Answer given = answer(requests.emplace_back(std::move(open_.extract(id).mapped())));
    if (given.status == 0) return;
    corvel_h3::Headers head = {{":status", std::to_string(given.status)}};
    for (const auto& [field, value] : given.headers) head.push_back({field, value});
    // The headers never end the stream; the body after them does if it should, even when it is
    // empty.
    std::ignore = h3_->send_response_with_priority(*quic_, id, head, {}, false);
    std::ignore = h3_->send_body(*quic_, id, text::bytes_of(given.body), ends_stream);
  }

  // Datagrams that the socket will not take are lost.
  void send_all() {
    if (!quic_) return;
    const async::Instant now = async::now();
    while (auto run = quic_->send_batch(outgoing_.room(65'507), now)) {
      // Cuts the run back into datagrams: 4000 bytes in segments of 1350 become 1350, 1350 and
      // 1300.
      for (std::size_t at = 0; at < run->size; at += run->segment_size)
        outgoing_.add(std::min(run->segment_size, run->size - at));
      std::ignore = outgoing_.try_send(socket_);
      outgoing_.clear();
    }
    // Only an earlier deadline is taken over, and the waiting loop is woken because flush() and
    // close() may run outside it. If the deadline moves from 10 to 30 ms, the timer still fires at
    // 10, on_timer() clears it, and the next call here sets 30.
    if (auto due = quic_->timeout_instant().value_or(async::never); due < timer_.deadline()) {
      timer_.reset(due);
      timer_advanced_.notify_one();
    }
  }

  async::UdpSocket socket_;
  corvel::Config config_;
  std::optional<corvel::Connection> quic_;
  std::optional<corvel_h3::Connection> h3_;
  // Requests by stream id, from their headers until they are answered.
  std::map<std::uint64_t, Request> open_;
  tunnel_protocol::PacketSink* sink_ = nullptr;
  async::ReceiveBatch incoming_;
  async::SendBatch outgoing_;
  async::Sleep timer_{async::never};
  async::Notify timer_advanced_;
};

}  // namespace

std::unique_ptr<BareEdge> quic_edge(const ip::SocketAddress& address,
                                    const cert_utils::KeyPair& key) {
  return std::make_unique<QuicEdge>(address, key);
}

}  // namespace masque_testing
