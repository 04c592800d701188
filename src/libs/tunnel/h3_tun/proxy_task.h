#pragma once

#include "corvel_async/connect.h"
#include "corvel_async/h3_controller.h"
#include "edge_dialer/idle_timeout.h"
#include "tunnel_protocol/errors.h"

namespace h3_tun {

// Keeps the connection alive with a PING each second, and returns how it has ended. It handles no
// packets.
async::Task<tunnel_protocol::Result<>> run_proxy_connection(
    corvel_async::H3Controller controller,
    async::WatchReceiver<corvel_async::ConnectionReport> report, std::string scid,
    edge_dialer::IdleTimeout idle_timeout);

// Whether the edge has closed it because it no longer allows the virtual network.
bool is_vnet_rejection(const corvel_async::ConnectionReport& report);

}  // namespace h3_tun
