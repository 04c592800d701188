// For tests and measurements: the device's side of a connection to a bare edge.

#pragma once

#include "async/channel.h"
#include "edge_dialer/dialer.h"
#include "masque_testing/bare_edge.h"

namespace masque_testing {

// The registration of a consumer's device with a new key.
edge_dialer::EdgeTunnelRegistration registration_pinned_to(const cert_utils::KeyPair& edge_key);

// All steps of a dialer, for one address.
async::Task<tunnel_protocol::EstablishmentResult<edge_dialer::FinishedConnection>> dial(
    const edge_dialer::Dialer* dialer, edge_dialer::Attempt attempt);

// Takes what a protocol receives, as texts. They come out when their batch ends.
class Inlet final : public tunnel_protocol::PacketSink {
 public:
  explicit Inlet(tunnel_protocol::TunnelProtocol& protocol)
      : receiving_(async::spawn("inlet", protocol.receive(this))) {}

  async::Task<std::string> next() { co_return (co_await packets_.receiver.receive()).value(); }
  async::Task<std::string> failure() { co_return (co_await receiving_.wait()).value().to_text(); }

 private:
  void deliver(std::span<std::uint8_t> packet) override { batch_.push_back(packet); }
  void end_batch() override;
  bool admits_size(std::size_t) override { return true; }

  std::vector<std::span<std::uint8_t>> batch_;
  decltype(async::unbounded_channel<std::string>()) packets_ =
      async::unbounded_channel<std::string>();
  async::TaskHandle<tunnel_protocol::TunnelConnectionError> receiving_;
};

// As the packet loop does.
async::Task<tunnel_protocol::Result<>> send_packets(tunnel_protocol::TunnelProtocol* protocol,
                                                    std::vector<std::string> packets);

// A serving edge on loopback, and what it takes to connect to it. For a runtime of one thread.
struct Link {
  explicit Link(const edge_dialer::Dialer& protocol);

  // The failure as a text, or "connected".
  async::Task<std::string> connect();
  tunnel_protocol::TunnelProtocol& tunnel() { return *connection.protocol; }

  const edge_dialer::Dialer& dialer;
  const cert_utils::KeyPair edge_key = cert_utils::KeyPair::generate().value();
  std::unique_ptr<BareEdge> edge;
  Inlet at_edge{*edge};
  edge_dialer::Attempt attempt;
  edge_dialer::FinishedConnection connection;
};

}  // namespace masque_testing
