/*
 * Declares the ICMP form of SystemPing. open() makes the socket and ties it to one destination;
 * each ping() then sends a request and blocks for its answer. Calls change the socket's time to
 * live and sequence_ without a lock, so one object serves one thread at a time.
 */
#pragma once

#include "ip/socket_address.h"
#include "platform/descriptor.h"
#include "speedtracer/trace_probe.h"

namespace speedtracer {

// Probes by ICMP echo requests, over a socket that sees all answers to this computer.
class NixPing final : public SystemPing {
 public:
  static platform::Result<NixPing> open(const ip::Address& destination,
                                        std::chrono::nanoseconds timeout);

  std::expected<TraceResult, std::error_code> ping(std::uint16_t ttl, std::uint16_t packet_size,
                                                   std::uint16_t identifier) override;

 private:
  NixPing(platform::Descriptor socket, const ip::Address& destination,
          std::chrono::nanoseconds timeout)
      : socket_(std::move(socket)), destination_{destination}, timeout_(timeout) {}

  platform::Descriptor socket_;
  ip::SocketAddress destination_;
  std::chrono::nanoseconds timeout_;
  std::uint16_t sequence_ = 0;
};

}  // namespace speedtracer
