#pragma once

#include <optional>
#include <string>

#include "async/task.h"
#include "network_extension/virtual_interface.h"

namespace tunnel_provider {

// No value withdraws the settings.
using SystemSettings = std::optional<network_extension::TunnelNetworkSettings>;

// The provider's calls to the system that has launched it.
class System {
 public:
  virtual std::optional<std::string> virtual_interface_name() const = 0;
  // One at a time.
  virtual async::Task<platform::Result<>> set_network_settings(SystemSettings settings) = 0;
  // Completes the start. Called once, with the error's description if there is one.
  virtual void complete_start(std::optional<std::string> error) = 0;
  // The system answers by stopping the provider.
  virtual void cancel_tunnel() = 0;

 protected:
  ~System() = default;
};

}  // namespace tunnel_provider
