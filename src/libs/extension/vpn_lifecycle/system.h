// The system's calls for extensions and VPN configurations, for tasks. Tests override those that
// they want to fail or to hang.

#pragma once

#include <functional>

#include "async/task.h"
#include "network_extension/system_extensions.h"
#include "network_extension/vpn_preferences.h"

namespace vpn_lifecycle {

using network_extension::VpnConfiguration;
using network_extension::VpnStatus;

template <class T = void>
using SystemCall = async::Task<network_extension::Result<T>>;

class VpnManagerOperations {
 public:
  virtual ~VpnManagerOperations() = default;

  virtual SystemCall<std::vector<VpnConfiguration>> load_all();
  virtual SystemCall<std::uint64_t> save(VpnConfiguration configuration);
  virtual SystemCall<VpnConfiguration> reload(std::uint64_t id);
  virtual SystemCall<> remove(std::uint64_t id);
  virtual SystemCall<> start(std::uint64_t id);
  virtual async::Task<> stop(std::uint64_t id);
  virtual async::Task<VpnStatus> status(std::uint64_t id);

  async::Task<> wait_until_down(std::uint64_t id);
};

// For the packet-tunnel extension.
class SystemExtensionRequests {
 public:
  virtual ~SystemExtensionRequests() = default;

  virtual SystemCall<std::vector<network_extension::ExtensionProperties>> properties();
  // Returns the version of the copy that it replaces, if there is one. If the user must approve,
  // reports that once and waits.
  virtual SystemCall<network_extension::RequestResult> activate(
      std::function<void(const std::string&)> on_replacing,
      std::function<void()> on_needs_user_approval);
  virtual SystemCall<network_extension::RequestResult> deactivate();
};

}  // namespace vpn_lifecycle
