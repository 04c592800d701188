/*
 * Turns reports about the tunnel into bus messages, each sent from a task of its own so that the
 * caller goes on at once. Requests for a snapshot are put in the snapshots' queue instead.
 */
#include "daemon_tunnel/bus_reports.h"

#include "bus/send.h"
#include "snapshots/messages.h"
#include "vayl_ipc/broadcast.h"
#include "vayl_stats/messages.h"

namespace daemon_tunnel {

namespace {

// A bus that is full holds up this task, and no packet.
void send_aside(async::Task<bool> sending) {
  // Detached, so nobody learns whether the send succeeded, and nothing here makes a later report
  // wait for an earlier one.
  async::spawn("tunnel report", std::move(sending)).detach();
}

void broadcast_mtu_state(machine::TunMtuState state) {
  send_aside(
      bus::send(vayl_ipc::BroadcastTransientUpdate{vayl_ipc::update::TunnelMtuChanged{state}}));
}

void tell_network_monitor(vayl_stats::TunnelConnectionStats stats) {
  send_aside(bus::send(vayl_stats::NetworkMonitorCommand{std::move(stats)}));
}

}  // namespace

// The observers are given by position: the MTU state first, then the statistics.
tunnel_loop::TunnelObservers bus_observers() { return {broadcast_mtu_state, tell_network_monitor}; }

void publish_masque_stats(vayl_stats::MasqueTunnelStatsMessage message) {
  send_aside(bus::send_update(vayl_stats::MasqueTunnelStatsUpdated{message}));
}

void request_happy_eyeballs_snapshot(const edge_dialer::Endpoints& endpoints) {
  snapshots::enqueue(snapshots::HappyEyeballs{endpoints});
}

}  // namespace daemon_tunnel
