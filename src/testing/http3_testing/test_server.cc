/*
 * Runs an HTTP/3 server as one spawned task over a single loopback UDP socket that all connections
 * share. Each turn of the loop takes a batch of datagrams, leads each by its destination
 * connection id to a known connection or accepts a new one, then lets every connection answer,
 * send and name its next timeout. The loop holds a mutex while it works, so the counters can be
 * read from another thread between two turns.
 */
#include "http3_testing/test_server.h"

#include <list>

#include "async/socket.h"
#include "async/time.h"
#include "async/udp_batch.h"
#include "http3_testing/served_connection.h"

namespace http3_testing {
namespace {

using corvel::ConnectionId;

corvel::Config config_for(const tls::TestAuthority& authority, const TestServer::Options& options) {
  corvel::Config config = corvel::Config::create().value();
  config.load_cert_chain_from_pem_file(authority.file("server.crt")).value();
  config.load_priv_key_from_pem_file(authority.file("server.key")).value();
  config.set_application_protos({"h3"}).value();
  config.set_max_idle_timeout(120'000);
  config.set_max_send_udp_payload_size(1350);
  config.set_initial_max_data(4'000'000);
  config.set_initial_max_stream_data_bidi_remote(1'000'000);
  config.set_initial_max_stream_data_uni(100'000);
  config.set_initial_max_streams_bidi(100);
  config.set_initial_max_streams_uni(10);
  config.set_active_connection_id_limit(4);
  config.enable_dgram(true, 4096, 4096);
  // Comes last, so that a test can replace any of the values above.
  if (options.configure) options.configure(config);
  return config;
}

}  // namespace

class TestServer::Loop {
 public:
  Loop(async::UdpSocket socket, const ip::SocketAddress& address, corvel::Config config, bool retry)
      : socket_(std::move(socket)), address_(address), config_(std::move(config)), retry_(retry) {
    async::ReceiveBatch::coalesce(socket_);
  }

  async::Task<> run() {
    for (async::Instant wake_at = async::never;;) {
      // Ends with a batch or at the earliest timeout of any connection. Both lead to the same pass
      // over all connections, so a timeout needs no branch of its own.
      auto received = co_await async::timeout_at(wake_at, async::receive_batch(socket_, incoming_));
      // Taken after the wait and released at the end of the turn, so it is never held while the
      // task is suspended.
      std::lock_guard lock(mutex);
      if (received && *received) {
        for (auto& [bytes, sender] : incoming_.datagrams()) on_datagram(bytes, sender);
      }
      wake_at = async::never;
      for (ServedConnection& connection : connections_) {
        advance(connection);
        wake_at = std::min(wake_at, connection.quic.timeout_instant().value_or(async::never));
      }
    }
  }

  std::mutex mutex;
  Seen seen;  // guarded by it

 private:
  void on_datagram(corvel::WritableBytes bytes, const ip::SocketAddress& sender) {
    // A short header does not tell how long its connection id is, so the length is given here; ids
    // that the server hands out are found again only if they have it.
    auto header = corvel::Header::from_bytes(bytes, ConnectionId::max_size);
    auto id = header ? ConnectionId::from_bytes(header->dcid) : std::nullopt;
    if (!id) return;
    if (!routes_.contains(*id) && header->type != corvel::PacketType::Short)
      accept(*header, *id, sender);
    // Looked up again because accept() may have added the route. After a version negotiation or a
    // retry there is still none, and the packet ends here.
    if (auto route = routes_.find(*id); route != routes_.end())
      std::ignore = route->second->quic.recv(bytes, {sender, address_}, async::now());
  }

  void accept(const corvel::Header& header, const ConnectionId& id,
              const ip::SocketAddress& sender) {
    std::array<std::uint8_t, 1200> room;
    auto answer = [&](corvel::Result<std::size_t> size) {
      std::ignore = socket_.try_send_to(std::span(room).first(size.value()), sender);
    };
    if (header.version != corvel::protocol_version) {
      ++seen.version_negotiations;
      return answer(corvel::negotiate_version(header, room));
    }
    if (header.type != corvel::PacketType::Initial) return;
    // The token is the first id and proves nothing, which will do for a test.
    if (retry_ && header.token.empty()) {
      ++seen.retries;
      return answer(corvel::retry(header, ConnectionId::random(), id.bytes(), room));
    }
    std::optional<corvel::RetryIds> retry;
    // If the client first wrote to id A, the retry named a random id B and had A as its token. The
    // client comes back to B with token A, so the pair is {A, B}, and B stays the server's id.
    if (retry_) retry = {ConnectionId::from_bytes(header.token).value(), id};
    ConnectionId own = retry_ ? id : ConnectionId::random();
    auto& connection = connections_.emplace_back(
        corvel::Connection::accept(config_, own, address_, sender, retry).value(), seen);
    // The client goes on using the id it chose until it has seen the server's, so both lead to the
    // connection. The pointers hold because a std::list does not move its elements.
    routes_[id] = routes_[own] = &connection;
  }

  void advance(ServedConnection& connection) {
    corvel::Connection& quic = connection.quic;
    quic.on_timeout_at(async::now());
    // Spare ids let a client change its path. Each gets its route at once, before the client can
    // have heard of it.
    while (quic.is_established() && quic.scids_left() > 0) {
      ConnectionId spare = ConnectionId::random();
      if (!quic.new_scid(spare, corvel::StatelessResetKey().derive_token(spare), false)) break;
      routes_[spare] = &connection;
    }
    connection.serve();
    while (auto run = quic.send_batch(outgoing_.room(65'507), async::now())) {
      // A run is several datagrams of equal size, of which the last may be shorter: 3000 bytes in
      // segments of 1350 are added as 1350, 1350 and 300.
      for (std::size_t at = 0; at < run->size; at += run->segment_size)
        outgoing_.add(std::min(run->segment_size, run->size - at));
      std::ignore = outgoing_.try_send(socket_, run->to);
      outgoing_.clear();
    }
  }

  async::UdpSocket socket_;
  ip::SocketAddress address_;
  corvel::Config config_;
  bool retry_;
  async::ReceiveBatch incoming_;
  async::SendBatch outgoing_;
  std::list<ServedConnection> connections_;
  std::map<ConnectionId, ServedConnection*> routes_;
};

TestServer::TestServer(const tls::TestAuthority& authority, const Options& options) {
  async::UdpSocket socket = loopback_socket();
  // The socket was bound to port 0, so the real port has to be asked for.
  address_ = async::local_address(socket.descriptor()).value();
  loop_ = std::make_unique<Loop>(std::move(socket), address_, config_for(authority, options),
                                 options.retry);
  task_ = async::spawn("HTTP/3 test server", loop_->run());
}

// Defaulted here, where Loop is complete, as std::unique_ptr needs. The task handle is declared
// after the loop and so is destroyed before it.
TestServer::~TestServer() = default;

TestServer::Seen TestServer::seen() const {
  std::lock_guard lock(loop_->mutex);
  return loop_->seen;
}

// Looks at a fresh copy every 2 ms and has no time limit of its own.
async::Task<> TestServer::wait_until(std::function<bool(const Seen&)> condition) const {
  while (!condition(seen())) co_await async::sleep(std::chrono::milliseconds(2));
}

async::UdpSocket loopback_socket(const std::optional<ip::SocketAddress>& peer) {
  auto any_port = ip::SocketAddress::from_text("127.0.0.1:0").value();
  async::UdpSocket socket = async::UdpSocket::open(any_port.address).value();
  socket.bind(any_port).value();
  if (peer) socket.connect(*peer).value();
  return socket;
}

std::string pattern(std::size_t size, std::size_t offset) {
  std::string bytes(size, 0);
  // Takes the top byte of a product that wraps at 64 bits: offsets 0, 1 and 2 give 0x00, 0x9e and
  // 0x3c. The byte depends on the offset alone, so a piece can be checked without what precedes
  // it.
  for (char& byte : bytes) byte = static_cast<char>(offset++ * 0x9e3779b97f4a7c15 >> 56);
  return bytes;
}

}  // namespace http3_testing
