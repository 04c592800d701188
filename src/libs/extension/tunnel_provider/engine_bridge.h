#pragma once

#include <functional>
#include <memory>

#include "async/task.h"
#include "extension_channel/messages.h"
#include "packet_tunnel_types/network_settings.h"
#include "vayl_packet_tunnel/engine.h"

namespace tunnel_provider {

// The provider's hand on one lifecycle of the engine. After destroy(), and after another has been
// initialized, the engine refuses all calls. Results are the engine's, 0 for success.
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
  // These two are asked of the engine at once, whether their tasks are awaited or not.
  async::Task<packet_tunnel_types::DataPlaneRelease> destroy() const;
  async::Task<bool> flush_qlog() const;

  int set_stats_cadence(packet_tunnel_types::StatsCadence cadence) const;
  int set_qlog_enabled(bool enabled) const;
  static int set_dynamic_timeouts(std::string_view timeouts);

  Settings network_settings() const;
  // What is staged is either committed or discarded.
  Settings stage_update(std::string_view registration) const;
  int commit_update() const;
  void discard_update() const;

 private:
  explicit VaylPacketTunnel(vayl_packet_tunnel::PacketTunnelHandle handle) : handle_(handle) {}

  vayl_packet_tunnel::PacketTunnelHandle handle_;
};

}  // namespace tunnel_provider
