#pragma once

#include <functional>
#include <map>

#include "async/spawn.h"
#include "async/time.h"
#include "packet_tunnel_types/wire_values.h"

namespace tunnel_provider {

// The one teardown of a provider, which every stop joins. It runs both releases side by side, and
// has a report after six seconds at the latest. On the provider's thread.
class PacketTunnelTeardown {
 public:
  using NetworkSettingsRelease = packet_tunnel_types::NetworkSettingsRelease;
  using DataPlaneRelease = packet_tunnel_types::DataPlaneRelease;
  using Completion = std::function<void(packet_tunnel_types::TeardownReport)>;
  // In the order in which they are called: the system ends the process after its completion.
  enum class Initiator { daemon, system };

  PacketTunnelTeardown(async::Task<NetworkSettingsRelease> withdraw_settings,
                       async::Task<DataPlaneRelease> release_data_plane);

  void join(Initiator initiator, Completion completion);

 private:
  template <class Release>
  async::Task<> record(std::optional<Release>* field, async::Task<Release> release,
                       async::Duration budget, Release otherwise);
  void tell_waiters();

  const async::Instant started_at_ = async::now();
  std::optional<NetworkSettingsRelease> network_settings_;
  std::optional<DataPlaneRelease> data_plane_;
  std::multimap<Initiator, Completion> waiters_;
  async::TaskHandle<> withdrawing_, releasing_;
};

}  // namespace tunnel_provider
