// One end of a MASQUE tunnel on the device utun0, for speed/tunnels.sh, which gives it its address.
//
//   masque_testing_end_speed edge|device h3|h2 EDGE:PORT KEY on|off
//
// KEY is the edge's, a file in DER. The last says whether the offloads of the device and of UDP
// sockets are used.

#include <cstdio>

#include "async/runtime.h"
#include "fs/file.h"
#include "h2_tun/dialer.h"
#include "h3_tun/dialer.h"
#include "masque_testing/device.h"
#include "platform/datagrams.h"
#include "tunnel_loop/fixed_connection.h"
#include "tunnel_loop/tunnel_loop.h"

namespace {

using namespace masque_testing;

async::Task<std::string> run_end(std::vector<std::string> arguments) {
  const bool is_quic = arguments[1] == "h3", offloads = arguments[4] == "on";
  if (!offloads) platform::switch_off_datagram_offloads();
  auto address = ip::SocketAddress::from_text(arguments[2]).value();
  auto key = cert_utils::KeyPair::from_der(fs::read_nofollow(arguments[3]).value()).value();

  edge_dialer::FinishedConnection connection;
  if (arguments[0] == "edge") {
    connection.protocol = (is_quic ? quic_edge : tcp_edge)(address, key);
  } else {
    edge_dialer::Attempt attempt{
        .peer = address,
        .registration =
            std::make_shared<edge_dialer::EdgeTunnelRegistration>(registration_pinned_to(key))};
    attempt.settings.receive_buffer =
        settings::TunnelReceiveBuffer(7 << 20);  // as the peer asks for
    auto made = co_await dial(is_quic ? &h3_tun::dialer() : &h2_tun::dialer(), std::move(attempt));
    if (!made) co_return made.error().to_text();
    connection = *std::move(made);
  }
  auto failure = co_await tunnel_loop::tunnel_loop(
      {.connection = std::make_unique<tunnel_loop::FixedConnection>(std::move(connection.protocol)),
       .context = {.skip_martian_check = true},
       .device = vayl_tun::PacketIo::open(tun_device::Offloads(offloads)).value(),
       .messages = async::channel<tunnel_loop::ConnectionMessage>(1).receiver});
  co_return failure.to_text();
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 6) return 2;
  async::Runtime runtime({.threads = 1});
  auto tunnel = runtime.spawner().spawn("tunnel", run_end({argv + 1, argv + argc}));
  runtime.block_on([](auto ended) static -> async::Task<> {
    auto why = co_await ended.wait();
    std::puts(why ? why->c_str() : why.error().to_text().c_str());
  }(std::move(tunnel)));
  return 1;
}
