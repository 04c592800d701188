/*
 * Sends each DNS query over UDP from a socket opened just for it, and repeats the datagram at
 * growing intervals until a fitting answer comes or the deadline passes. The random port, the
 * random id and the connected socket together decide which datagrams are looked at, and
 * response_in decides which of those count. Queries share only constant members, so they can run
 * side by side without a lock.
 */
#include "async/udp.h"
#include "dns_resolver/transports.h"
#include "error/try.h"
#include "text/bytes.h"

namespace dns_resolver {
namespace {

using namespace std::chrono_literals;
using async::Task;
using dns::Message;

constexpr async::Duration first_resend_after = 333ms;  // then twice as long each time
constexpr std::uint16_t dynamic_ports = 0xc000;        // RFC 6335, 6
constexpr int port_tries = 10;
constexpr std::size_t least_buffer = 4096;  // some servers send more than they were allowed

platform::Result<> bind_random_port(async::UdpSocket& socket, ip::SocketAddress local) {
  // A port that the caller has fixed skips the loop. After ten ports in use, the bind below leaves
  // the choice to the system.
  for (int tried = 0; local.port == 0 && tried < port_tries; ++tried) {
    ip::SocketAddress candidate = local;
    // Sets the two highest bits and leaves 14 random ones, which gives 49152 to 65535: 0x1234
    // becomes 0xd234, port 53812.
    candidate.port = dynamic_ports | random_u16();
    auto bound = socket.bind(candidate);
    if (bound || bound.error() != std::errc::address_in_use) return bound;
  }
  return socket.bind(local);
}

// Empty for what anybody may have sent: that must not end the wait for the server's answer.
std::optional<Message> response_in(std::string_view datagram, const Message& query) {
  if (auto response = decode_response(query, datagram)) return *std::move(response);
  // Some servers truncate in the middle of a record.
  auto header = dns::Header::decode(datagram);
  // The question may be unreadable in a cut datagram, so here only the header can be matched with
  // the query.
  if (!header || !header->is_response || !header->truncated || header->id != query.header.id)
    return std::nullopt;
  // Takes no records from the cut datagram, but keeps the server's header, so that the caller
  // still sees the truncated flag.
  Message response = query.reply();
  response.header = *header;
  return response;
}

class UdpConnection final : public Connection {
 public:
  UdpConnection(NameServer server, ConnectionSettings settings)
      : server_(std::move(server)), settings_(std::move(settings)) {}

  Task<Result<Message>> send(Message query, async::Instant deadline) override {
    // The exchange has no end of its own when nobody answers; the deadline is what stops its
    // resending.
    return until(deadline, exchange(std::move(query)));
  }
  bool is_closed() const override { return false; }

 private:
  platform::Result<async::UdpSocket> open() const {
    const ip::Address& remote = server_.address.address;
    ip::Address any = remote.is_v4() ? ip::Address() : ip::Address(0, 0, 0, 0, 0, 0, 0, 0);
    auto socket = TRY(async::UdpSocket::open(remote));
    TRY(bind_random_port(socket, server_.bind_address.value_or(ip::SocketAddress{any})));
    // Must come before connect and the first send: when it fails, the socket is dropped unused.
    if (settings_.protect) TRY(settings_.protect(socket.descriptor().get(), server_.address));
    // From here on the system passes on only datagrams from the server's address and port.
    TRY(socket.connect(server_.address));
    return socket;
  }

  Task<Result<Message>> exchange(Message query) {
    query.header.id = random_u16();
    const std::string datagram = CO_TRY(encode_query(query));
    auto socket = CO_TRY(open());
    std::vector<std::uint8_t> buffer(std::max(least_buffer, query.max_payload()));

    // Without an answer the datagram leaves after 0, 333, 999 and 2331 ms, and so on. Its id stays
    // the same, so a late answer to an earlier one still counts.
    for (auto patience = first_resend_after;; patience *= 2) {
      CO_TRY(co_await socket.send(text::bytes_of(datagram)));
      // Fixed once for each round, so that a stream of unfitting datagrams cannot put off the next
      // resend.
      auto resend_at = async::after(patience);
      while (auto size = co_await async::timeout_at(resend_at, socket.receive(buffer))) {
        auto received = text::characters_of(std::span(buffer).first(CO_TRY(*size)));
        if (auto response = response_in(received, query)) co_return *std::move(response);
      }
    }
  }

  const NameServer server_;
  const ConnectionSettings settings_;
};

}  // namespace

std::shared_ptr<Connection> udp_connection(NameServer server, ConnectionSettings settings) {
  return std::make_shared<UdpConnection>(std::move(server), std::move(settings));
}

}  // namespace dns_resolver
