// The run of a lifecycle: one attempt to connect, then the packet loop until it fails. It never
// tries again; that is for the daemon to decide.

#pragma once

#include <mutex>

#include "async/cancellation.h"
#include "async/channel.h"
#include "async/task.h"
#include "platform/descriptor.h"
#include "tunnel_loop/messages.h"
#include "vayl_packet_tunnel/callbacks.h"
#include "vayl_packet_tunnel/config.h"

namespace vayl_packet_tunnel {

// The state that a lifecycle shares with its run. Thread-safe.
class RunChannels {
 public:
  using Control = std::optional<async::Sender<tunnel_loop::ConnectionMessage>>;

  explicit RunChannels(const PacketTunnelCallbacks& table) : callbacks(table) {}

  // Commands to the packet loop while it runs.
  Control control() const {
    std::lock_guard lock(mutex_);
    return control_;
  }
  void publish(Control control) {
    std::lock_guard lock(mutex_);
    control_.swap(control);
  }

  CallbackState callbacks;

 private:
  mutable std::mutex mutex_;
  Control control_;
};

struct RunInputs {
  std::shared_ptr<const ParsedConfig> config;
  std::shared_ptr<RunChannels> channels;
  async::CancellationToken cancel;
  platform::Descriptor device;
  // Told when the device and the connection are closed, before the last state is reported.
  async::OneshotSender<packet_tunnel_types::DataPlaneRelease> release;
};

// On the engine's thread.
async::Task<> drive_run(RunInputs inputs);

}  // namespace vayl_packet_tunnel
