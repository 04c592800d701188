#pragma once

#include <deque>
#include <optional>
#include <vector>

#include "async/descriptor.h"
#include "async/notify.h"
#include "async/task.h"
#include "ip/address.h"
#include "tun_device/device.h"

namespace vayl_tun {

// The tunnel device, as the packet loop uses it. Dropping it closes the device.
//
// Nothing is buffered on the way in: who does not read holds the system's senders back. On the way
// out packets are gathered where they lie and written together; only what the device will not take
// now is copied, to wait for drain_backlog().
//
// One thread at a time calls it. It may be set up in one runtime and then carry packets in another,
// and does not move while something waits on it.
class PacketIo {
 public:
  static constexpr std::size_t most_backlog_bytes = 512 * 1024;
  static constexpr std::uint16_t least_ipv6_mtu = 1280;  // RFC 8200 section 5

  static platform::Result<PacketIo> open(tun_device::Offloads offloads = tun_device::Offloads::on);
  static PacketIo from_owned_fd(platform::Descriptor device) { return PacketIo(std::move(device)); }

  // ---- The interface ----

  platform::Result<std::string> name() const { return device_.name(); }
  platform::Result<> set_addr(const ip::Address& address) {
    return device_.add_address(address.bytes());
  }
  platform::Result<> set_mtu(std::uint16_t mtu);
  // The MTU, while it is less than IPv6 asks of a link.
  std::optional<std::uint16_t> narrow_mtu() const { return narrow_mtu_; }
  platform::Result<> start() { return device_.start(); }

  // ---- Reading: a packet is the caller's until it reads again. An empty one is the end. ----

  auto read() {
    return descriptor_.io(async::Direction::read, [this] { return try_read(); });
  }
  platform::Result<std::span<std::uint8_t>> try_read() { return device_.read(); }

  // ---- Writing ----

  // The packet stays where it is until the flush. False, and it is left out, if it is not IP.
  bool add(std::span<const std::uint8_t> packet);
  // Never waits. Answers how many packets were dropped because the backlog was full.
  platform::Result<std::size_t> flush();
  // Runs beside whoever flushes, until a write fails.
  async::Task<std::error_code> drain_backlog();

 private:
  explicit PacketIo(platform::Descriptor device)
      : descriptor_(std::move(device)), device_(descriptor_.get()) {}

  async::Descriptor descriptor_;
  tun_device::Device device_;
  std::optional<std::uint16_t> narrow_mtu_;
  std::vector<std::span<const std::uint8_t>> gathered_;
  std::deque<std::vector<std::uint8_t>> backlog_;
  std::size_t backlog_bytes_ = 0;
  std::unique_ptr<async::Notify> has_backlog_ = std::make_unique<async::Notify>();
};

}  // namespace vayl_tun
