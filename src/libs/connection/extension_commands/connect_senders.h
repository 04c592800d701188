#pragma once

#include <memory>
#include <optional>
#include <string>

#include "async/watch.h"
#include "connection_errors/extension_errors.h"
#include "packet_tunnel_types/provider_state.h"
#include "vayl_stats/vayl_stats.h"

namespace extension_commands {

using packet_tunnel_types::ConnectCycleId;
using packet_tunnel_types::ProviderState;

// The app's progress in starting the VPN configuration.
struct PacketTunnelStartStatus {
  enum Kind : std::uint8_t { Starting, Started, Failed };
  Kind kind;
  connection_errors::PacketTunnelStartFailure failure = {};  // of Failed, which is final

  bool operator==(const PacketTunnelStartStatus&) const = default;
};

// Empty until the first report.
template <class T>
using Latest = async::WatchReceiver<std::optional<T>>;

// The state of one connect cycle, which the network-extension actor reports to the connection.
// Copies share the channels, which close with the last copy. Thread-safe and never waiting; values
// of different channels have no order.
class NeConnectSenders {
 public:
  explicit NeConnectSenders(ConnectCycleId cycle);

  const ConnectCycleId& connect_cycle_id() const { return cycle_; }

  // Each returns false and does nothing if the report belongs to another cycle. The texts are JSON.
  bool report_state(const ConnectCycleId& cycle, ProviderState state) const;
  bool report_telemetry(const ConnectCycleId& cycle, vayl_stats::VaylStats stats) const;
  bool report_source_address(const ConnectCycleId& cycle, ip::Address address) const;
  bool report_connection_id(const ConnectCycleId& cycle, std::string document) const;
  bool report_connection_status(const ConnectCycleId& cycle, std::string document) const;

  bool report_start_status(PacketTunnelStartStatus status) const;  // refused after a failure
  void set_source_address_if_unset(ip::Address address) const;

  // Each receiver starts with the current value marked as seen.
  Latest<ProviderState> subscribe_state() const;
  Latest<PacketTunnelStartStatus> subscribe_start_status() const;
  Latest<vayl_stats::VaylStats> subscribe_telemetry() const;
  Latest<ip::Address> subscribe_source_address() const;
  Latest<std::string> subscribe_connection_id() const;
  Latest<std::string> subscribe_connection_status() const;

 private:
  struct Channels;

  std::shared_ptr<Channels> channels_;
  ConnectCycleId cycle_;
};

}  // namespace extension_commands
