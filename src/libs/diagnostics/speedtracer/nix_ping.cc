/*
 * Sends an ICMP echo request with a chosen time to live and turns what comes back into a
 * TraceResult. open() makes the socket; ping() then sets the time to live, builds and sends the
 * request, and reads datagrams until one matches by identifier, sequence and destination or the
 * time is up. Errors before the request has left are returned as error codes, later ones as
 * results.
 */
#include "speedtracer/nix_ping.h"

#include <netinet/in.h>

#include <algorithm>
#include <array>

#include "error/io_error.h"
#include "error/try.h"
#include "ip/sockaddr.h"
#include "platform/icmp.h"
#include "platform/socket_options.h"
#include "speedtracer/icmp_message.h"
#include "speedtracer/receive.h"

namespace speedtracer {

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds longest_wait{1};

platform::Result<> set_ttl(int socket, bool ipv6, int ttl) {
  return ipv6 ? platform::set_option(socket, IPPROTO_IPV6, IPV6_UNICAST_HOPS, ttl)
              : platform::set_option(socket, IPPROTO_IP, IP_TTL, ttl);
}

}  // namespace

platform::Result<NixPing> NixPing::open(const ip::Address& destination,
                                        std::chrono::nanoseconds timeout) {
  auto socket = TRY(platform::open_icmp_socket(destination.is_v6()));
  // A timeout of 5 s is cut to 1 s here, while 300 ms stays as it is.
  return NixPing(std::move(socket), destination,
                 std::min<std::chrono::nanoseconds>(timeout, longest_wait));
}

std::expected<TraceResult, std::error_code> NixPing::ping(std::uint16_t ttl,
                                                          std::uint16_t packet_size,
                                                          std::uint16_t identifier) {
  bool ipv6 = destination_.address.is_v6();
  TRY(set_ttl(socket_.get(), ipv6, ttl));

  // A new number for each request keeps a late answer to the one before from matching; it wraps to
  // 0 after 65535.
  EchoId id = {.identifier = identifier, .sequence = sequence_++};
  std::size_t headers = (ipv6 ? ipv6_header_size : ipv4_header_size) + icmp_header_size;
  // For 72 bytes over IPv4 this leaves 72 - (20 + 8) = 44 bytes of payload. A size below the
  // headers gives none, as the unsigned subtraction would wrap.
  std::vector<std::uint8_t> payload(packet_size > headers ? packet_size - headers : 0);
  for (std::size_t i = 0; i < payload.size(); ++i) payload[i] = static_cast<std::uint8_t>(i);
  auto request = echo_request(ipv6, id, payload);
  ip::Sockaddr to(destination_);
  auto sent = Clock::now();
  if (::sendto(socket_.get(), request.data(), request.size(), 0, to.get(), to.size) < 0) {
    return platform::last_error();
  }

  std::array<std::uint8_t, 1024> buffer;
  while (true) {
    // The deadline stays fixed to the time of sending, so datagrams that are passed over do not
    // prolong the wait.
    auto received = receive_until(socket_.get(), sent + timeout_, buffer);
    if (!received && received.error() == std::errc::timed_out) return NoReply{};
    if (!received) {
      return IcmpError{.kind = "Error while receiving packet: " +
                               error::IoError(received.error()).to_debug()};
    }
    auto rtt = Clock::now() - sent;
    const ip::Address& from = received->sender.address;
    auto message = received->bytes;
    // Over IPv4 the IP header comes first. If its size cannot be told, the message becomes empty
    // and fails the length check below.
    if (!ipv6) message = message.subspan(size_before_icmp(message).value_or(message.size()));
    if (message.size() < icmp_header_size) {
      return IcmpError{.kind = "Received ICMP packet did not follow ICMP header spec. " +
                               std::to_string(received->bytes.size()) + " bytes are too few",
                       .rtt = rtt,
                       .from = from};
    }

    // Other probes of this process count their requests alike, but to other destinations.
    auto answer = parse_answer(ipv6, message);
    // An answer that names no destination is judged by its sender, which must then be the
    // destination itself.
    if (!answer || answer->request != id ||
        answer->destination.value_or(from) != destination_.address) {
      continue;
    }
    if (answer->kind == Answer::unreachable) {
      auto rest = message.subspan(icmp_header_size);
      return IcmpError{.payload = {rest.begin(), rest.end()},
                       .kind = "DESTINATION_UNREACHABLE",
                       .rtt = rtt,
                       .from = from};
    }
    return Reply{.rtt = rtt, .destination_reached = answer->kind == Answer::reply, .from = from};
  }
}

}  // namespace speedtracer
