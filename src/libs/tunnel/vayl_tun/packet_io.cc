/*
 * Gathers packets for the tunnel device, writes them together and keeps a bounded copy of what the
 * device will not take. add() only notes where a packet lies, flush() writes or copies it, and
 * drain_backlog() writes the copies, oldest first. While a backlog exists flush() writes nothing
 * itself, so that newer packets do not overtake older ones.
 */
#include "vayl_tun/packet_io.h"

#include "error/try.h"

namespace vayl_tun {

platform::Result<PacketIo> PacketIo::open(tun_device::Offloads offloads) {
  return PacketIo(TRY(tun_device::open(offloads)));
}

platform::Result<> PacketIo::set_mtu(std::uint16_t mtu) {
  TRY(device_.set_mtu(mtu));
  narrow_mtu_ = mtu < least_ipv6_mtu ? std::optional(mtu) : std::nullopt;
  return {};
}

bool PacketIo::add(std::span<const std::uint8_t> packet) {
  if (packet.empty() || (packet[0] >> 4 != 4 && packet[0] >> 4 != 6)) return false;
  gathered_.push_back(packet);
  return true;
}

platform::Result<std::size_t> PacketIo::flush() {
  std::span rest = gathered_;
  while (!rest.empty() && backlog_.empty()) {
    auto written = device_.write(rest);
    if (!written && written.error() == std::errc::operation_would_block) break;
    // The gathered spans are forgotten on failure too, since their packets need not outlive the
    // flush.
    if (!written) return gathered_.clear(), written;
    rest = rest.subspan(*written);
  }

  std::size_t dropped = 0;
  for (auto packet : rest) {
    // Drops just this packet; a smaller one after it may still fit. With 524,000 bytes held, 1,000
    // more exceed 524,288, but 200 do not.
    if (backlog_bytes_ + packet.size() > most_backlog_bytes) {
      ++dropped;
      continue;
    }
    backlog_bytes_ += packet.size();
    backlog_.emplace_back(packet.begin(), packet.end());
  }
  if (!rest.empty()) has_backlog_->notify_one();
  gathered_.clear();
  return dropped;
}

async::Task<std::error_code> PacketIo::drain_backlog() {
  auto write_oldest = [this] {
    std::span<const std::uint8_t> packet = backlog_.front();
    auto written = device_.write({&packet, 1});
    // The packet leaves the queue only once written, so a write that would block can be tried
    // again with the same one.
    if (written) {
      backlog_bytes_ -= packet.size();
      backlog_.pop_front();
    }
    return written;
  };
  while (true) {
    while (backlog_.empty()) co_await has_backlog_->notified();
    auto written = co_await descriptor_.io(async::Direction::write, write_oldest);
    if (!written) co_return written.error();
  }
}

}  // namespace vayl_tun
