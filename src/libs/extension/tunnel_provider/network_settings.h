#pragma once

#include "async/oneshot.h"
#include "async/spawn.h"
#include "packet_tunnel_types/network_settings.h"
#include "tunnel_provider/system.h"

namespace tunnel_provider {

using NetworkSettings = packet_tunnel_types::ProviderNetworkSettings;

// Excluding routes all addresses into the tunnel as two halves, never as a default route.
network_extension::TunnelNetworkSettings to_system_settings(const NetworkSettings& settings);

struct WriteOutcome {
  enum Kind { applied, failed, superseded };

  Kind kind;
  std::string error = {};  // the system's
};

// Makes all writes of the tunnel's settings. One write is in flight, and only the newest of the
// others waits; the rest end as superseded. On the provider's thread.
class NetworkSettingsWriter {
 public:
  explicit NetworkSettingsWriter(System& system) : system_(system) {}

  // The write takes its place in the order at once, whether the task is awaited or not.
  async::Task<WriteOutcome> write(SystemSettings settings);

 private:
  struct Write {
    SystemSettings settings;
    async::OneshotSender<WriteOutcome> outcome;
  };
  async::Task<> apply_from(Write write);

  System& system_;
  bool is_writing_ = false;
  std::optional<Write> queued_;
  async::TaskHandle<> writing_;
};

}  // namespace tunnel_provider
