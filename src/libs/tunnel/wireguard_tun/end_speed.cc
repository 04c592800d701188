// One end of a tunnel on the device utun0, for speed/tunnels.sh, which gives it its address.
//
//   wireguard_tun_end_speed LOCAL:PORT PEER:PORT on|off     the last: the offloads of device and socket

#include <cstdio>

#include "async/runtime.h"
#include "platform/datagrams.h"
#include "platform/socket_options.h"
#include "wireguard_tun/bare_tunnel.h"

int main(int argc, char** argv) {
  if (argc != 4) return 2;
  const bool offloads = std::string_view(argv[3]) == "on";
  if (!offloads) platform::switch_off_datagram_offloads();
  auto local = ip::SocketAddress::from_text(argv[1]).value(),
       peer = ip::SocketAddress::from_text(argv[2]).value();
  async::Runtime runtime({.threads = 1});
  auto socket = async::UdpSocket::open(local.address).value();
  if (!socket.bind(local) || !socket.connect(peer)) return 1;
  std::ignore = platform::set_option(socket.descriptor().get(), SOL_SOCKET, SO_RCVBUF,
                                     7 << 20);  // as the peer asks for
  auto device = vayl_tun::PacketIo::open(tun_device::Offloads(offloads)).value();

  auto tunnel = runtime.spawner().spawn(
      "tunnel", wireguard_tun::run_bare_tunnel(std::move(device), std::move(socket)));
  runtime.block_on([](auto ended) static -> async::Task<> {
    std::puts((co_await ended.wait())->to_text().c_str());
  }(std::move(tunnel)));
  return 1;
}
