// What the client says of the connection and the network beneath it.

#pragma once

#include "settings/tunnel.h"
#include "vayl_cli/output.h"
#include "vayl_ipc/payloads.h"
#include "vayl_ipc/response.h"

namespace network_info {
struct NetworkInfo;
struct VaylTunnelInterface;
}  // namespace network_info

namespace vayl_cli {

CliOutput status_output(const daemon_status::DaemonStatus& status);
// Confirms a change of the mode or the protocol. Says so if the new pair of them cannot connect:
// the local proxy works over MASQUE alone, and only consumers choose the protocol.
CliOutput confirmation_for(bool is_proxy, settings::VaylTunnelProtocol protocol, bool is_consumer);
CliOutput tunnel_stats_output(const vayl_stats::VaylStats& stats);
CliOutput dns_stats_output(const vayl_ipc::DnsStats& stats);
CliOutput default_fallbacks_output(const vayl_ipc::DefaultDnsFallbacks& fallbacks);
CliOutput global_acceleration_output(const vayl_ipc::GlobalAccelerationStatus& status);
CliOutput network_output(const network_info::NetworkInfo& network,
                         const std::optional<network_info::VaylTunnelInterface>& tunnel);

// Entries of the split tunnel or fallback domains, below a heading.
template <class T>
CliOutput list_output(std::string heading,
                      const std::vector<vayl_ipc::WithDescription<T>>& entries) {
  json::Array array;
  for (const auto& [value, description] : entries) {
    json::Value shown = json_of(value);
    heading += "\n  " + *shown.as_string() + (description ? " (" + *description + ")" : "");
    array.push_back(described(std::move(shown), description));
  }
  return {std::move(heading), std::move(array)};
}

}  // namespace vayl_cli
