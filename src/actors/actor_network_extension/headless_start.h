#pragma once

#include "actor_network_extension/headless_lifecycle.h"
#include "async/spawn.h"
#include "async/time.h"
#include "backoff/backoff.h"
#include "extension_commands/messages.h"

namespace actor_network_extension {

// The system takes the start of an extension that hangs for done, so that has to be stopped first.
enum class StopFirst : bool { no, yes };

// Has the VPN configuration started for one connect cycle, and reports that as the cycle's start
// status. A start that fails is tried four times, unless it needs the user or the system. For the
// actor's task; dropping it ends the app that it runs.
class HeadlessStart {
 public:
  HeadlessStart(PacketTunnelLifecycle lifecycle, extension_commands::VpnConfiguration configuration,
                extension_commands::NeConnectSenders senders, StopFirst stop);

  // For a session that does not serve the cycle. Does nothing while a start runs or after one has
  // failed; the sixth time it fails the cycle.
  void restart(StopFirst stop);

 private:
  void start_after(async::Duration delay, StopFirst stop);

  const PacketTunnelLifecycle lifecycle_;
  const extension_commands::VpnConfiguration configuration_;
  const extension_commands::NeConnectSenders senders_;
  backoff::Delays restarts_;
  async::TaskHandle<> task_;
};

}  // namespace actor_network_extension
