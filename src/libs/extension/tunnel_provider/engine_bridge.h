#pragma once

#include <functional>
#include <memory>

#include "async/task.h"
#include "extension_channel/messages.h"
#include "packet_tunnel_types/network_settings.h"
#include "vayl_packet_tunnel/engine.h"

namespace tunnel_provider {

// The provider's handle of one engine lifecycle. The engine refuses all calls after destroy() and
// after another lifecycle has been initialized. Results are the engine's codes, 0 for success.
class VaylPacketTunnel {
 public:
  using Settings = std::expected<packet_tunnel_types::ProviderNetworkSettings, std::string>;
  // Called on any thread.
  using Reporter = std::function<void(extension_channel::Report::Kind)>;

  static constexpr int not_initialized =
      std::to_underlying(vayl_packet_tunnel::FfiResult::NotInitialized);

  static std::expected<VaylPacketTunnel, int> initialize(std::string_view registration,
                                                         Reporter reporter);
  int start(packet_tunnel_types::PacketTunnelInterface interface) const;
  // These two calls reach the engine immediately, whether or not their tasks are awaited.
  async::Task<packet_tunnel_types::DataPlaneRelease> destroy() const;
  async::Task<bool> flush_qlog() const;

  int set_stats_cadence(packet_tunnel_types::StatsCadence cadence) const;
  int set_qlog_enabled(bool enabled) const;
  static int set_dynamic_timeouts(std::string_view timeouts);

  Settings network_settings() const;
  // A staged update must be either committed or discarded.
  Settings stage_update(std::string_view registration) const;
  int commit_update() const;
  void discard_update() const;

 private:
  explicit VaylPacketTunnel(vayl_packet_tunnel::PacketTunnelHandle handle) : handle_(handle) {}

  vayl_packet_tunnel::PacketTunnelHandle handle_;
};

}  // namespace tunnel_provider
