/*
 * Measures whether an IPv4 echo of an exact size comes back, and how fast. IcmpEcho::to opens the
 * socket and forbids fragmentation before a probe can be sent. Each probe then sends one request
 * and reads messages until its own payload returns or the time is up. The payload carries a random
 * identifier and a running count, so a late reply to an earlier probe is not taken for the current
 * one.
 */
#include "speedtracer/echo.h"

#include <netinet/in.h>

#include <algorithm>

#include "error/try.h"
#include "ip/sockaddr.h"
#include "platform/random.h"
#include "platform/socket_options.h"
#include "speedtracer/icmp_message.h"
#include "speedtracer/receive.h"

namespace speedtracer {

namespace {

using Clock = std::chrono::steady_clock;

// 20 bytes of IP header, 8 of ICMP header and 8 of payload: the identifier and the count need 4
// each.
constexpr std::size_t smallest = 36;
constexpr std::size_t largest = 65535;

// Ours carries the same payload back. Not every socket shows the IP header.
bool is_reply(std::span<const std::uint8_t> message, std::span<const std::uint8_t> payload) {
  // A high half of 4 in the first byte means an IPv4 header. An echo reply without one starts with
  // type 0, so the two cannot be confused.
  if (!message.empty() && message[0] >> 4 == 4) {
    auto header = size_before_icmp(message);
    if (!header) return false;
    message = message.subspan(*header);
  }
  auto answer = parse_answer(false, message);
  return answer && answer->kind == Answer::reply &&
         std::ranges::equal(message.subspan(icmp_header_size), payload);
}

}  // namespace

error::IoResult<IcmpEcho> IcmpEcho::to(const ip::Address& address) {
  platform::Descriptor socket(::socket(AF_INET, SOCK_DGRAM, IPPROTO_ICMP));
  if (!socket) socket = platform::Descriptor(::socket(AF_INET, SOCK_RAW, IPPROTO_ICMP));
  if (!socket) return platform::last_error();
  TRY(platform::set_dont_fragment(socket.get()));
  return IcmpEcho(std::move(socket), address);
}

IcmpEcho::IcmpEcho(platform::Descriptor socket, const ip::Address& address)
    : socket_(std::move(socket)), destination_{address} {
  platform::fill_random(identifier_);
}

error::IoResult<EchoOutcome> IcmpEcho::probe(std::size_t size, std::chrono::nanoseconds timeout) {
  if (size < smallest || size > largest) {
    return std::unexpected(
        error::IoError(error::IoKind::invalid_input,
                       "IPv4 ICMP echo wire length must be between 36 and 65535 bytes"));
  }
  std::vector<std::uint8_t> payload(size - ipv4_header_size - icmp_header_size);
  std::ranges::copy(identifier_, payload.begin());
  ++count_;
  // Big-endian, after the identifier: a count of 258 is stored as 0, 0, 1, 2.
  for (int i = 0; i < 4; ++i) payload[4 + i] = static_cast<std::uint8_t>(count_ >> (24 - 8 * i));
  auto request = echo_request(false, {}, payload);
  // An IPv4 header can grow from 20 to 60 bytes with options, hence the 40 spare bytes. The buffer
  // never shrinks between probes.
  buffer_.resize(std::max(buffer_.size(), std::min(size + 40, largest)));

  ip::Sockaddr to(destination_);
  auto sent = Clock::now();
  if (::sendto(socket_.get(), request.data(), request.size(), 0, to.get(), to.size) < 0) {
    if (errno == EMSGSIZE) return EchoOutcome{.kind = EchoOutcome::TooBig};
    return platform::last_error();
  }
  while (true) {
    // The deadline is fixed from the time of sending, so unrelated messages that arrive do not
    // prolong the wait.
    auto received = receive_until(socket_.get(), sent + timeout, buffer_);
    if (!received && received.error() == std::errc::timed_out) {
      return EchoOutcome{.kind = EchoOutcome::NoReply};
    }
    if (!received) return std::unexpected(received.error());
    if (is_reply(received->bytes, payload)) {
      return EchoOutcome{.kind = EchoOutcome::Reply, .rtt = Clock::now() - sent};
    }
  }
}

}  // namespace speedtracer
