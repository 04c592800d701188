#include <fcntl.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sys/ioctl.h>
#include <sys/uio.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
// After <netinet/in.h>, whose types it then leaves alone.
#include <linux/ipv6.h>

#include "platform/own_network.h"
#include "tun_device/device.h"
#include "tun_device/offload.h"

namespace tun_device {

namespace {

using platform::last_error;

// Below it Linux deletes the interface's IPv6 addresses and routes, and does not bring them back.
constexpr std::uint16_t least_link_mtu = 1280;

Result<ifreq> describe(int device) {
  ifreq request = {};
  if (::ioctl(device, TUNGETIFF, &request) != 0) return last_error();
  return request;
}

// Calls `change` with a socket for requests, and one that names the interface; it answers as ioctl.
template <class Change>
Result<> configure(int device, int family, Change change) {
  if (auto allowed = platform::check_own_network(); !allowed) return allowed;
  auto request = describe(device);
  if (!request) return std::unexpected(request.error());
  platform::Descriptor socket(::socket(family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!socket || change(socket.get(), *request) != 0) return last_error();
  return {};
}

void set_ipv4(sockaddr& place, const void* address) {
  sockaddr_in value = {.sin_family = AF_INET};
  std::memcpy(&value.sin_addr, address, 4);
  std::memcpy(&place, &value, sizeof value);
}

iovec piece(const void* bytes, std::size_t size) { return {const_cast<void*>(bytes), size}; }

}  // namespace

Result<platform::Descriptor> open(Offloads offloads) {
  if (auto allowed = platform::check_own_network(); !allowed)
    return std::unexpected(allowed.error());
  platform::Descriptor device(::open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC));
  ifreq request = {};
  std::strcpy(request.ifr_name, "utun%d");
  request.ifr_flags = IFF_TUN | IFF_NO_PI | (offloads == Offloads::on ? IFF_VNET_HDR : 0);
  if (!device || ::ioctl(device.get(), TUNSETIFF, &request) != 0) return last_error();
  // If this is refused, every packet comes alone.
  if (offloads == Offloads::on)
    ::ioctl(device.get(), TUNSETOFFLOAD, TUN_F_CSUM | TUN_F_TSO4 | TUN_F_TSO6);
  // No link-local address, from which the system would ask the tunnel for routers.
  std::ofstream(std::string("/proc/sys/net/ipv6/conf/") + request.ifr_name + "/addr_gen_mode") << 1;
  return device;
}

struct Device::State {
  std::size_t header_size = 0;  // of the OffloadHeader, if the device has one
  // While the MTU is less than the link's, IPv4 senders are told so packet by packet, and the
  // system lowers their routes. That holds for the routes that come later too.
  std::uint16_t mtu = least_link_mtu;
  Segmenter segmenter;
  Coalesced joined;
  std::array<std::uint8_t, sizeof(OffloadHeader) + largest_packet> buffer;
};

Device::Device(int descriptor) : descriptor_(descriptor), state_(std::make_unique<State>()) {
  auto device = describe(descriptor);
  if (device && device->ifr_flags & IFF_VNET_HDR) state_->header_size = sizeof(OffloadHeader);
}

Device::Device(Device&&) noexcept = default;
Device::~Device() = default;

Result<std::string> Device::name() const {
  auto device = describe(descriptor_);
  if (!device) return std::unexpected(device.error());
  return device->ifr_name;
}

Result<> Device::start() {
  return configure(descriptor_, AF_INET, [](int socket, ifreq& request) {
    if (::ioctl(socket, SIOCGIFFLAGS, &request) != 0) return -1;
    request.ifr_flags |= IFF_UP | IFF_RUNNING;
    return ::ioctl(socket, SIOCSIFFLAGS, &request);
  });
}

Result<> Device::add_address(std::span<const std::uint8_t> address) {
  if (address.size() == 4) {
    // On a point-to-point link it is a /32 whose peer is itself.
    return configure(descriptor_, AF_INET, [address](int socket, ifreq& request) {
      set_ipv4(request.ifr_addr, address.data());
      return ::ioctl(socket, SIOCSIFADDR, &request);
    });
  }
  return configure(descriptor_, AF_INET6, [address](int socket, ifreq& request) {
    in6_ifreq v6 = {.ifr6_prefixlen = 128, .ifr6_ifindex = int(::if_nametoindex(request.ifr_name))};
    std::memcpy(&v6.ifr6_addr, address.data(), sizeof v6.ifr6_addr);
    return ::ioctl(socket, SIOCSIFADDR, &v6);
  });
}

Result<> Device::set_mtu(std::uint16_t mtu) {
  auto outcome = configure(descriptor_, AF_INET, [mtu](int socket, ifreq& request) {
    request.ifr_mtu = std::max(mtu, least_link_mtu);
    return ::ioctl(socket, SIOCSIFMTU, &request);
  });
  if (!outcome) return outcome;
  // The routes would stay low for ten minutes.
  if (state_->mtu < std::min(mtu, least_link_mtu))
    std::ofstream("/proc/sys/net/ipv4/route/flush") << 1;
  state_->mtu = mtu;
  return {};
}

Result<std::span<std::uint8_t>> Device::read() {
  State& state = *state_;
  while (true) {
    while (state.segmenter.done()) {
      ssize_t size = ::read(descriptor_, state.buffer.data(), state.buffer.size());
      if (size < 0) return last_error();
      if (std::size_t(size) <= state.header_size) return WritableBytes();
      OffloadHeader header;
      std::memcpy(&header, state.buffer.data(), state.header_size);
      state.segmenter.start(header, std::span(state.buffer).first(size).subspan(state.header_size));
    }
    WritableBytes packet = state.segmenter.next();
    bool is_too_big = state.mtu < least_link_mtu &&
                      packet.size() > std::max<std::size_t>(state.mtu, 68) && packet[0] >> 4 == 4;
    if (!is_too_big) return packet;
    auto message = fragmentation_needed(packet, state.mtu);
    std::ignore = write(std::array{Bytes(message)});
  }
}

Result<std::size_t> Device::write(std::span<const Bytes> packets) {
  if (state_->header_size == 0) {
    if (::write(descriptor_, packets[0].data(), packets[0].size()) < 0) return last_error();
    return 1;
  }
  Coalesced& joined = state_->joined;
  coalesce(packets, joined);

  constexpr OffloadHeader alone;
  iovec pieces[2 + Coalesced::most];
  int count = 0;
  if (joined.count < 2) {
    pieces[count++] = piece(&alone, state_->header_size);
    pieces[count++] = piece(packets[0].data(), packets[0].size());
  } else {
    std::size_t skipped = joined.headers.size;
    pieces[count++] = piece(&joined.offload, sizeof joined.offload);
    pieces[count++] = piece(joined.headers.bytes.data(), skipped);
    for (Bytes packet : packets.first(joined.count))
      pieces[count++] = piece(&packet[skipped], packet.size() - skipped);
  }
  if (::writev(descriptor_, pieces, count) < 0) return last_error();
  return std::max(joined.count, 1uz);
}

}  // namespace tun_device
