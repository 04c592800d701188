/*
 * Mirrors the daemon's endpoint status into an observable state and sends the user's choice to the
 * daemon. A choice never alters the shown status itself: that changes only when the followed
 * repository delivers a new one. What sending writes to the state is the error, cleared before the
 * call and set again if it fails.
 */
#include "global_acceleration/global_acceleration_keeper.h"

#include "events/log.h"

namespace global_acceleration {

using settings::GlobalAccelerationOverride;
using enum GlobalAccelerationSelection;

std::vector<GlobalAccelerationSelection> GlobalAccelerationState::selections() const {
  if (!status || !status->global_acceleration ||
      !status->global_acceleration->allow_manual_override)
    return {};
  if (switches_automatically()) return {automatic, global_acceleration, anycast};
  return {global_acceleration, anycast};
}

GlobalAccelerationSelection GlobalAccelerationState::selected() const {
  // Without an override, the daemon's own behaviour is the selection.
  if (!status || !status->global_acceleration_override)
    return switches_automatically() ? automatic : global_acceleration;
  return *status->global_acceleration_override == GlobalAccelerationOverride::Anycast
             ? anycast
             : global_acceleration;
}

bool GlobalAccelerationState::switches_automatically() const {
  // An unknown status counts as switching, so before the first one arrives the selection is
  // automatic, though no choices are offered.
  return !status || !status->global_acceleration || status->global_acceleration->autoswitch;
}

GlobalAccelerationKeeper::GlobalAccelerationKeeper(const ipc_manager::DaemonCalls& calls,
                                                   repositories::Repositories& repositories)
    : calls_(calls) {
  repositories.global_acceleration.keep_fresh();
  statuses_ = repositories.global_acceleration.latest().follow([this](const auto& status) {
    // A missing value and a value of none both become an empty status. A new status also drops the
    // error of an earlier choice.
    state_.set({.status = status.value_or(std::nullopt), .update_error = {}});
  });
}

void GlobalAccelerationKeeper::select(GlobalAccelerationSelection selection) {
  // Empty means no override. It stays so for automatic, and for global_acceleration when the
  // daemon does not switch by itself.
  Override wanted;
  if (selection == anycast) wanted = GlobalAccelerationOverride::Anycast;
  // Without a switch of its own the daemon takes these endpoints when nobody chooses.
  if (selection == global_acceleration && state_->switches_automatically())
    wanted = GlobalAccelerationOverride::GlobalAcceleration;
  const Override current =
      state_->status ? state_->status->global_acceleration_override : Override();
  // A choice that already holds costs no call and leaves an earlier error in place.
  if (wanted != current) sending_ = async::spawn_local("endpoint selection", send(wanted));
}

async::Task<> GlobalAccelerationKeeper::send(Override wanted) {
  // So that a second failure is told like the first.
  state_.change([](GlobalAccelerationState& state) { state.update_error.reset(); });
  auto sent = co_await calls_.set_global_acceleration_override(wanted);
  if (!sent) LOG_ERROR("Unable to update endpoint selection").with("err", sent.error());
  state_.change([&](GlobalAccelerationState& state) {
    state.update_error = sent ? std::nullopt : std::optional(sent.error());
  });
}

}  // namespace global_acceleration
