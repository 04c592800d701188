#pragma once

#include "corvel/connection.h"

namespace corvel_async {

// Decides which of the datagrams on a socket are for its one connection, and counts those that are
// no QUIC at all.
class InboundPacketRouter {
 public:
  InboundPacketRouter(const corvel::ConnectionId& scid, bool expensive_metrics)
      : scid_(scid), expensive_metrics_(expensive_metrics) {}

  bool admits(corvel::Bytes datagram, const ip::Address& sender) const {
    // Whatever its id: a stateless reset has a random one.
    if (datagram.size() > corvel::ConnectionId::max_size && datagram[0] < 0x80) return established_;
    return admits_by_header(datagram, sender);
  }

  bool is_established() const { return established_; }
  void on_established(const ip::Address& peer);

 private:
  bool admits_by_header(corvel::Bytes datagram, const ip::Address& sender) const;

  corvel::ConnectionId scid_;  // a client issues no other
  bool expensive_metrics_;
  bool established_ = false;
};

}  // namespace corvel_async
