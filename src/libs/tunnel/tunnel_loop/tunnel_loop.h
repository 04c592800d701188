// The packet loop: carries a tunnel's packets between the device and the edge, and looks after the
// connection meanwhile. The daemon and the packet-tunnel extension run the same.
//
//   async::Runtime tunnel_thread({.threads = 1});
//   auto tunnel = tunnel_thread.spawner().spawn("tunnel", connect_and_run_tunnel_loop());
//
// The loop shares a thread with the protocol's tasks (tunnel_protocol.h). It ends only by failing;
// to stop a healthy tunnel, drop its task. Either way all that it was given goes with it.

#pragma once

#include <functional>
#include <memory>

#include "machine/network_interface.h"
#include "tunnel_loop/inside_tunnel_check.h"
#include "tunnel_loop/loop_connection.h"
#include "tunnel_loop/messages.h"
#include "tunnel_loop/packet_pump.h"
#include "tunnel_loop/periodic_stats.h"

namespace tunnel_loop {

// Callbacks of the loop, called on its thread. They must not wait, and may be empty.
struct TunnelObservers {
  std::function<void(machine::TunMtuState)> on_mtu_state;                  // when it changes
  std::function<void(vayl_stats::TunnelConnectionStats)> network_monitor;  // every 15 seconds
};

struct TunnelLoopInputs {
  std::unique_ptr<LoopConnection> connection;
  TunnelLoopContext context;
  vayl_tun::PacketIo device;
  async::Receiver<ConnectionMessage> messages;
  InsideTunnelCheckConfig check;
  std::optional<StatsSink> stats_sink;
  std::optional<async::Receiver<DnsChannelResponse>> dns_answers;
  TunnelObservers observers;
};

async::Task<tunnel_protocol::TunnelConnectionError> tunnel_loop(TunnelLoopInputs inputs);

}  // namespace tunnel_loop
