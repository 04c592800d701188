/*
 * Turns each reported path MTU into a tunnel MTU by taking off the overhead, and decides three
 * things from it: whether the tunnel can go on, whether its published state has changed, and
 * whether the device needs a new MTU.
 */
#include "tunnel_loop/path_mtu.h"

#include "error/io_error.h"
#include "events/log.h"

namespace tunnel_loop {

using machine::TunMtuState;
using Failure = tunnel_protocol::TunnelConnectionError;

namespace {

constexpr std::size_t masque_overhead = 53;
constexpr std::size_t most_mtu = 1420;
constexpr std::size_t least_ipv6_mtu = vayl_tun::PacketIo::least_ipv6_mtu;

// These bounds differ from the range given to the device: a path of 1243 leaves 1190, which is
// BelowMinimum and yet set on the device.
TunMtuState state_of(std::size_t mtu) {
  if (mtu < 1200) return TunMtuState::BelowMinimum;
  if (mtu < least_ipv6_mtu) return TunMtuState::Degraded;
  return mtu <= most_mtu ? TunMtuState::Normal : TunMtuState::AboveMaximum;
}

}  // namespace

tunnel_protocol::Result<std::optional<TunMtuState>> MtuFollower::on_path_mtu(
    std::size_t path_mtu, LoopConnection& connection, vayl_tun::PacketIo& device) {
  // Taking the smaller value first makes a path below 53 bytes come out as 0 instead of wrapping.
  std::size_t mtu = path_mtu - std::min(path_mtu, masque_overhead);
  if (edge_.address.is_v6() && mtu < least_ipv6_mtu && !connection.accepts_low_ipv6_path_mtu()) {
    LOG_WARN("IPv6 path MTU to the edge is too low for a full-size tunnel, ending the tunnel")
        .with("peer_addr", edge_)
        .with("tunnel_mtu", mtu);
    return std::unexpected(Failure{Failure::Ipv6PathMtuTooLow});
  }

  bool is_supported = mtu >= least_mtu && mtu <= most_mtu;
  // Stores the new state and compares the old one with it. The first report counts as a change,
  // since an empty optional equals no state.
  bool has_changed = std::exchange(published_, state_of(mtu)) != state_of(mtu);
  if (has_changed && !is_supported) {
    LOG_WARN(
        "Tunnel MTU (raw PMTU minus MASQUE/H3 overhead) out of supported range [{}, {}], ignoring "
        "tunnel interface MTU",
        least_mtu, most_mtu)
        .with("raw_val", mtu);
  }
  // Does not depend on has_changed, because the MTU can move within one state, as from 1400 to
  // 1380.
  if (is_supported && mtu != device_mtu_) adjust(std::uint16_t(mtu), connection, device);
  return has_changed ? published_ : std::nullopt;
}

// A change that fails is tried again with the next report.
void MtuFollower::adjust(std::uint16_t mtu, LoopConnection& connection,
                         vayl_tun::PacketIo& device) {
  LOG_DEBUG("New tunnel MTU derived from PMTU, adjusting interface").with("mtu", mtu);
  if (auto set = device.set_mtu(mtu); !set) {
    LOG_ERROR("Failed to set tunnel mtu").with("err", error::IoError(set.error()));
    return;
  }
  // Only a success reaches this, so after a failure device_mtu_ still differs from the next
  // report.
  connection.record_mtu_change(std::exchange(device_mtu_, mtu), mtu);
}

}  // namespace tunnel_loop
