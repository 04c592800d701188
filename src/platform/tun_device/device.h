// A tunnel device: an interface whose packets a process reads and writes.

#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "platform/descriptor.h"
#include "platform/result.h"

namespace tun_device {

using platform::Result;

// Where the system can, it hands over and takes many TCP segments as one. Callers do not see that.
enum class Offloads : bool { off, on };

// A new interface with the first free name of utun0, utun1 and so on. It is down and has no
// address, and goes when the last copy of the descriptor is closed.
Result<platform::Descriptor> open(Offloads offloads = Offloads::on);

// Uses a descriptor that does not block and outlives it. A datagram socket will do for packets.
class Device {
 public:
  explicit Device(int descriptor);
  Device(Device&&) noexcept;
  ~Device();

  Result<std::string> name() const;
  Result<> start();
  // 4 or 16 bytes; the address is a network of its own.
  Result<> add_address(std::span<const std::uint8_t> address);
  Result<> set_mtu(std::uint16_t mtu);

  // The next packet, which the caller may change and use until it reads again. Empty at the end.
  Result<std::span<std::uint8_t>> read();
  // Writes as many as go in one call, at least the first, and answers their number. All are IPv4 or
  // IPv6.
  Result<std::size_t> write(std::span<const std::span<const std::uint8_t>> packets);

 private:
  struct State;

  int descriptor_;
  std::unique_ptr<State> state_;
};

}  // namespace tun_device
