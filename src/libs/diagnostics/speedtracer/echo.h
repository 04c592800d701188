// Echo requests of a chosen size, which no router may split: they tell whether the path lets
// packets of that size through. Each probe blocks its thread.

#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <vector>

#include "error/io_error.h"
#include "ip/socket_address.h"
#include "platform/descriptor.h"

namespace speedtracer {

struct EchoOutcome {
  enum Kind { Reply, NoReply, TooBig };  // TooBig: this computer's interface takes no such packet

  Kind kind;
  std::chrono::nanoseconds rtt{};  // of a Reply
};

class EchoProbe {
 public:
  virtual ~EchoProbe() = default;
  // `size` includes the IP header.
  virtual error::IoResult<EchoOutcome> probe(std::size_t size,
                                             std::chrono::nanoseconds timeout) = 0;
};

// For one thread at a time.
class IcmpEcho final : public EchoProbe {
 public:
  static error::IoResult<IcmpEcho> to(const ip::Address& address);  // an IPv4 one

  error::IoResult<EchoOutcome> probe(std::size_t size, std::chrono::nanoseconds timeout) override;

 private:
  IcmpEcho(platform::Descriptor socket, const ip::Address& address);

  platform::Descriptor socket_;
  ip::SocketAddress destination_;
  std::array<std::uint8_t, 4> identifier_;  // tells these requests from those of others
  std::uint32_t count_ = 0;
  std::vector<std::uint8_t> buffer_;
};

}  // namespace speedtracer
