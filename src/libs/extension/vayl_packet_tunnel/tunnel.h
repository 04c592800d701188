#pragma once

#include <atomic>
#include <functional>

#include "vayl_packet_tunnel/run.h"

namespace vayl_packet_tunnel {

// One lifecycle of the engine, from its init until it is destroyed or replaced. It starts at most
// one run, and keeps the network settings that are in force. For any thread; nothing but end()
// waits.
class Tunnel {
 public:
  Tunnel(ParsedConfig config, std::shared_ptr<RunChannels> channels);

  FfiResult start(platform::Descriptor device);
  void report_failure(packet_tunnel_types::PacketTunnelFailureReason reason);
  // No event is delivered after this, and the run stops.
  void end();
  // Once, after end().
  void report_release(std::function<void(packet_tunnel_types::DataPlaneRelease)> completion);

  void flush_qlog(std::function<void(bool)> completion);
  void set_qlog_enabled(bool enabled);
  void set_stats_cadence(packet_tunnel_types::StatsCadence cadence);

  // These two answer the document of the settings.
  std::string network_settings() const;
  std::expected<std::string, FfiResult> begin_update(const ParsedConfig& update);
  FfiResult commit_update();
  FfiResult discard_update();

 private:
  using Settings = packet_tunnel_types::ProviderNetworkSettings;

  void tell_loop(tunnel_loop::ConnectionMessage message, std::string_view what);

  const std::shared_ptr<const ParsedConfig> config_;
  const std::shared_ptr<RunChannels> channels_;
  const async::CancellationToken cancel_;
  // Set by the first call of start(), which gives the sender of release_ to the run. Without a run,
  // report_release() sets it, so that none can start any more.
  std::atomic<bool> started_ = false;
  async::OneshotChannel<packet_tunnel_types::DataPlaneRelease> release_;

  mutable std::mutex settings_mutex_;
  Settings current_;
  std::optional<Settings> staged_;
};

}  // namespace vayl_packet_tunnel
