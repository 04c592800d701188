// Over which endpoints an organisation's device reaches the service: those that are the same all
// over the world, or those of a partner network; and the user's choice, where there is one.

#pragma once

#include <optional>
#include <vector>

#include "repositories/repositories.h"

namespace global_acceleration {

// The choices of the user.
enum class GlobalAccelerationSelection : std::uint8_t { automatic, global_acceleration, anycast };

struct GlobalAccelerationState {
  std::optional<vayl_ipc::GlobalAccelerationStatus> status;  // none for consumers
  std::optional<vayl_ipc::IpcError> update_error;            // why the last choice has failed
  bool operator==(const GlobalAccelerationState&) const = default;

  // Empty when the organisation leaves no choice.
  std::vector<GlobalAccelerationSelection> selections() const;
  GlobalAccelerationSelection selected() const;

 private:
  friend class GlobalAccelerationKeeper;
  bool switches_automatically() const;
};

class GlobalAccelerationKeeper {
 public:
  // The arguments must outlive this object.
  GlobalAccelerationKeeper(const ipc_manager::DaemonCalls& calls,
                           repositories::Repositories& repositories);

  const state::State<GlobalAccelerationState>& state() const { return state_; }

  // Returns at once. The choice shows when the daemon has it.
  void select(GlobalAccelerationSelection selection);

 private:
  using Override = std::optional<settings::GlobalAccelerationOverride>;
  async::Task<> send(Override wanted);

  const ipc_manager::DaemonCalls& calls_;
  state::State<GlobalAccelerationState> state_;
  state::Following statuses_;
  async::TaskHandle<> sending_;
};

}  // namespace global_acceleration
