#pragma once

#include <functional>

#include "async/udp_batch.h"
#include "tunnel_protocol/tunnel_protocol.h"
#include "wireguard_tun/handshake_race.h"

namespace wireguard_tun {

// WireGuard as the edge speaks it: the engine, its socket, and the tag on every datagram. A packet
// is sealed from where the device left it into the batch that is sent, and opened where it was
// received.
class WireguardTunnel final : public tunnel_protocol::TunnelProtocol {
 public:
  template <class T = void>
  using Result = tunnel_protocol::Result<T>;

  // Told the tag of each later handshake, and whether it leads to another server than the last.
  using TagListener = std::function<void(std::uint32_t tag, bool has_changed)>;

  WireguardTunnel(WireguardHappyEyeballsData won, TagListener listener);

  bool has_room() override { return !room().empty(); }
  Result<Encapsulated> encapsulate(std::span<const std::uint8_t> packet) override;
  async::Task<Result<>> flush() override;
  async::Task<tunnel_protocol::TunnelConnectionError> receive(
      tunnel_protocol::PacketSink* sink) override;

  std::optional<async::Duration> tick_period() const override {
    return std::chrono::milliseconds(300);
  }
  async::Task<Result<>> tick() override;

  std::string_view name() const override { return "wireguard"; }
  Result<ip::SocketAddress> local_address() override;
  async::Task<Result<vayl_stats::TunnelConnectionStats>> stats() override;

 private:
  // The engine writes each datagram where it will be sent from: into room(), which is empty while
  // the batch is full. Then gather() counts the datagram in.
  std::span<std::uint8_t> room();
  void gather(const glissade::EngineOutcome& outcome);
  void decapsulate(std::span<std::uint8_t> datagram, tunnel_protocol::PacketSink& sink);
  void adopt_tag(std::uint32_t tag);
  void heed(std::error_code complaint);

  glissade::PeerEngine engine_;
  async::UdpSocket socket_;
  std::uint32_t affinity_tag_;
  TagListener listener_;
  async::Instant next_handshake_at_;  // beside those of the engine
  async::SendBatch outgoing_;
  async::ReceiveBatch incoming_;
  std::size_t last_size_ = 0;       // of a datagram that was gathered
  bool has_replies_ = false;        // gathered while receiving
  std::error_code last_complaint_;  // of the network; each is logged when it differs from the last

  // The time in which a handshake has to refute the network's complaint that the edge is out of
  // reach. Further complaints change nothing until it is over, so a forger costs us a handshake.
  struct Doubt {
    async::Instant until;
    bool is_refuted = false;
  };
  std::optional<Doubt> doubt_;
};

}  // namespace wireguard_tun
