/*
 * Measures how far a server's clock is ahead with a single UDP exchange. The server's name is
 * parsed and looked up, a socket is connected, and a request with a random mark goes out. A reply
 * that passes the checks gives two timestamps, which are set against the local times of sending
 * and receiving. Each call has its own socket and keeps nothing for the next; each failure ends it
 * with an error, and repeating is left to the caller.
 */
#include "qz_ntp_client/sntp.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "async/lookup.h"
#include "async/time.h"
#include "async/udp.h"
#include "error/try.h"
#include "platform/random.h"
#include "text/number.h"

namespace qz_ntp_client {

namespace {

using std::chrono::nanoseconds;

constexpr std::uint16_t usual_port = 123;
constexpr async::Duration longest_wait = std::chrono::seconds(3);

// Seconds since 1900 with 32 binary places. The count starts anew in 2036; differences are right as
// long as they are shorter than 68 years.
using Timestamp = std::uint64_t;

Timestamp to_timestamp(timing::WallTime time) {
  constexpr std::int64_t seconds_from_1900_to_1970 = 2'208'988'800;
  auto seconds = std::chrono::floor<std::chrono::seconds>(time);
  auto fraction = static_cast<std::uint64_t>((time - seconds).count());
  auto since_1900 = seconds.time_since_epoch().count() + seconds_from_1900_to_1970;
  // The fraction is below 10^9 and so below 2^30, which leaves room for the shift by 32. Half a
  // second, 500'000'000, becomes 0x8000'0000. The shift of the seconds drops what exceeds 32 bits,
  // which is the new start in 2036.
  return (static_cast<std::uint64_t>(since_1900) << 32) + (fraction << 32) / 1'000'000'000;
}

nanoseconds difference(Timestamp later, Timestamp earlier) {
  // The subtraction wraps, and read as signed it gives the short way round, also across the new
  // start of the count.
  auto units = static_cast<std::int64_t>(later - earlier);
  auto fraction = static_cast<std::int64_t>(units & 0xffff'ffff);
  // The shift rounds down and the fraction adds to that: -1.5 s is -2 whole seconds and
  // 500'000'000 ns.
  return std::chrono::seconds(units >> 32) + nanoseconds((fraction * 1'000'000'000) >> 32);
}

struct Packet {
  Timestamp timestamp(std::size_t at) const {
    Timestamp value = 0;
    // High byte first, whatever the byte order of this machine.
    for (std::size_t i = 0; i < 8; ++i) value = value << 8 | bytes[at + i];
    return value;
  }
  unsigned leap() const { return bytes[0] >> 6; }
  unsigned mode() const { return bytes[0] & 7; }
  unsigned stratum() const { return bytes[1]; }

  static constexpr std::size_t originate = 24;
  static constexpr std::size_t receive = 32;
  static constexpr std::size_t transmit = 40;

  std::array<std::uint8_t, 48> bytes{};
};

// The server sends the transmit timestamp back without looking at it. A random one tells nothing
// of this clock, and nobody can answer who has not seen it.
Packet make_request() {
  Packet request;
  request.bytes[0] = 4 << 3 | 3;  // version 4, client
  platform::fill_random(std::span(request.bytes).subspan(Packet::transmit));
  return request;
}

error::Result<> check(const Packet& reply, std::size_t size, const Packet& request) {
  constexpr unsigned server = 4;
  constexpr unsigned not_synchronized = 3;
  constexpr unsigned highest_stratum = 15;
  // Must come first: bytes that did not arrive are still zero in `reply` and would be judged as if
  // sent.
  if (size < reply.bytes.size()) return std::unexpected("the reply is too short");
  if (reply.mode() != server) return std::unexpected("the reply is not that of a server");
  // Comes before the server's state is looked at, so a refusal counts only if it answers this
  // request.
  if (reply.timestamp(Packet::originate) != request.timestamp(Packet::transmit))
    return std::unexpected("the reply answers another request");
  if (reply.stratum() == 0) return std::unexpected("the server refuses to serve");
  if (reply.leap() == not_synchronized || reply.stratum() > highest_stratum ||
      reply.timestamp(Packet::transmit) == 0) {
    return std::unexpected("the server does not know the time");
  }
  return {};
}

struct Server {
  std::string host;
  std::uint16_t port;
};

error::Result<Server> parse(const std::string& server) {
  auto colon = server.rfind(':');
  if (colon == server.npos) return Server{.host = server, .port = usual_port};
  auto port = text::parse_natural(std::string_view(server).substr(colon + 1));
  // The bound keeps the cast below from cutting the number: 65536 would turn into port 0.
  if (!port || *port > 0xffff) return std::unexpected("no port number in " + server);
  return Server{.host = server.substr(0, colon), .port = static_cast<std::uint16_t>(*port)};
}

platform::Result<async::UdpSocket> connect(const ip::SocketAddress& address) {
  auto socket = TRY(async::UdpSocket::open(address.address));
  // Connecting a UDP socket sends nothing. It fails when there is no route, and afterwards the
  // socket takes datagrams from this address only.
  TRY(socket.connect(address));
  return socket;
}

// To the first address that can be reached from here.
platform::Result<async::UdpSocket> connect(const std::vector<ip::SocketAddress>& addresses) {
  // The list must not be empty. Without any success, the error of the last address is returned.
  auto socket = connect(addresses.front());
  for (auto next = addresses.begin() + 1; !socket && next != addresses.end(); ++next)
    socket = connect(*next);
  return socket;
}

}  // namespace

async::Task<error::Result<nanoseconds>> measure_offset(std::string server) {
  auto [host, port] = CO_TRY(parse(server));
  auto addresses = CO_TRY(co_await async::lookup_host(host, port), "failed to resolve " + host);
  auto socket = CO_TRY(connect(addresses), "failed to connect");

  auto request = make_request();
  // Read just before sending, because any time spent in between would count as travel.
  auto sent_at = to_timestamp(async::wall_now());
  CO_TRY(co_await socket.send(request.bytes), "failed to send the request");
  Packet reply;
  auto received = co_await async::timeout(longest_wait, socket.receive(reply.bytes));
  // Read before the result is looked at, for the same reason.
  auto received_at = to_timestamp(async::wall_now());
  if (!received) co_return std::unexpected("no reply came");
  // `received` has two layers: the outer one tells whether the wait ran out, the inner one whether
  // receiving failed.
  CO_TRY(check(reply, CO_TRY(*received, "failed to receive the reply"), request));

  // The way there adds its delay to the offset and the way back subtracts it, so equal delays
  // cancel. With a server 10 s ahead and 0.1 s each way, it is 10.1 and 9.9, and the mean is 10.
  // Unequal delays leave half their difference as an error.
  auto there = difference(reply.timestamp(Packet::receive), sent_at);
  auto back = difference(reply.timestamp(Packet::transmit), received_at);
  co_return there / 2 + back / 2;
}

}  // namespace qz_ntp_client
