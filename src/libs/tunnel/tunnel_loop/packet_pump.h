#pragma once

#include "async/oneshot.h"
#include "record/record.h"
#include "tunnel_loop/context.h"
#include "tunnel_protocol/tunnel_protocol.h"
#include "vayl_tun/packet_io.h"

namespace l3forge {
class Packet;
}

namespace tunnel_loop {

// Counts of dropped and changed packets.
struct TunnelLoopStats {
  std::uint64_t tun_packet_too_large = 0;
  std::uint64_t edge_packet_too_large = 0;
  std::uint64_t tun_packet_too_small = 0;
  std::uint64_t edge_packet_too_small = 0;
  std::uint64_t tun_packet_martian = 0;
  std::uint64_t tun_packet_unhandled = 0;
  std::uint64_t dropped_edge_packet = 0;
  std::uint64_t dropped_tun_packet = 0;
  std::uint64_t dropped_dns_packet = 0;
  std::uint64_t successfully_retried_tun_packet = 0;
  std::uint64_t clamped_doh_mss_on_egress = 0;
  std::uint64_t clamped_doh_mss_on_ingress = 0;
  RECORD(TunnelLoopStats);
};

// An answer of the DNS proxy, for a program on this computer.
struct DnsChannelResponse {
  std::vector<std::uint8_t> message;
  ip::SocketAddress source, destination;
};

// Moves packets in both directions, drops those that must not pass, and changes some on the way. It
// owns the device. Nothing here allocates or copies for a packet.
class PacketPump final : public tunnel_protocol::PacketSink {
 public:
  using Failure = tunnel_protocol::TunnelConnectionError;

  PacketPump(vayl_tun::PacketIo device, TunnelLoopContext context)
      : device_(std::move(device)), context_(std::move(context)) {}

  // While the size of the path is unknown, TCP connections that open keep to what the smallest path
  // carries. One over IPv6 would go on sending 1280 bytes, whatever it is told later.
  void set_path_known(bool known) { is_path_known_ = known; }

  // These run side by side, each until it fails.
  async::Task<Failure> device_to_edge(tunnel_protocol::TunnelProtocol* protocol);
  async::Task<Failure> writing_failed();

  bool admits_size(std::size_t size) override;
  void deliver(std::span<std::uint8_t> packet) override;
  void end_batch() override { stats_.dropped_edge_packet += write_gathered(); }
  void inject(const DnsChannelResponse& answer);

  vayl_tun::PacketIo& device() { return device_; }
  const TunnelLoopContext& context() const { return context_; }
  const TunnelLoopStats& stats() const { return stats_; }

 private:
  bool prepare_for_edge(std::span<std::uint8_t> packet);
  tunnel_protocol::Result<> encapsulate(tunnel_protocol::TunnelProtocol& protocol,
                                        std::span<const std::uint8_t> packet);
  bool clamps(std::size_t packet_size) const;
  void fit_segment_size(std::span<std::uint8_t> packet) const;
  bool is_doh_resolver(const ip::Address& address) const;
  std::size_t write_gathered();

  vayl_tun::PacketIo device_;
  const TunnelLoopContext context_;
  bool is_path_known_ = true;
  TunnelLoopStats stats_;
  async::OneshotChannel<std::error_code> write_failure_ = async::oneshot<std::error_code>();
};

}  // namespace tunnel_loop
