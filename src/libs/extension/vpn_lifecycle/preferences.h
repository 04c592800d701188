#pragma once

#include "async/cancellation.h"
#include "platform/system_log.h"
#include "vpn_lifecycle/error.h"
#include "vpn_lifecycle/system.h"

namespace vpn_lifecycle {

inline constexpr platform::SystemLog provisioner_log{"com.quorvane.vayl.VpnConfigProvisioner",
                                                     "lifecycle"};

// The safety net under the system's calls. Reading and waiting end after five seconds, or with the
// cancellation. Writing does neither, since it cannot be taken back; it does not begin after the
// cancellation. A strict caller is told `indeterminate` when it cannot know what its write has
// left.
class Preferences {
 public:
  Preferences(VpnManagerOperations* system, async::CancellationToken cancellation)
      : system_(system), cancellation_(std::move(cancellation)) {}

  async::Task<Result<std::vector<VpnConfiguration>>> load_own();
  // Saves and reads back: the configuration then is what the system has.
  async::Task<Result<>> save(VpnConfiguration* configuration, bool strict);
  async::Task<Result<>> remove(std::uint64_t id, bool strict);

  // Does nothing for a tunnel that is on its way, nor once it is no longer `wanted`.
  async::Task<Result<>> start(std::uint64_t id, std::function<bool()> wanted);
  async::Task<Result<>> stop_and_wait(std::uint64_t id);
  async::Task<bool> is_down(std::uint64_t id);

  bool is_cancelled() const { return cancellation_.is_cancelled(); }

 private:
  template <class T>
  async::Task<Result<T>> within_deadline(const char* operation, SystemCall<T> call);
  async::Task<Result<>> await_disconnect(std::uint64_t id);
  Result<> check_cancellation() const;

  VpnManagerOperations* system_;
  async::CancellationToken cancellation_;
};

}  // namespace vpn_lifecycle
