#include "actor_configuration/state.h"

#include "events/log.h"
#include "settings/global_configuration.h"

namespace actor_configuration {

using vayl_ipc::IpcStatus;
using vayl_ipc::Outcome;

State::State(settings_manager::VaylSettingsManager started)
    : manager(std::move(started)),
      registration(registration::Missing{registration::DaemonStartup{}}) {}

bool State::is_guild_locked() const { return settings()->allowed_to_leave == false; }

Outcome<> State::ensure_unlocked(bool enforce_guild_lock) const {
  if (enforce_guild_lock && is_guild_locked()) return std::unexpected(IpcStatus::NotAuthorized);
  return {};
}

Outcome<> State::ensure_not_frozen() const {
  if (!is_frozen) return {};
  LOG_DEBUG("Rejecting IPC request: registration updates are frozen");
  return std::unexpected(IpcStatus::PackageUpdateInProgress);
}

std::shared_ptr<const registration::Registration> State::any_registration() const {
  return registration.read([](const auto& state) { return state.get_registration(); });
}

Outcome<> outcome_of(settings_manager::Answer answer) {
  using enum settings_manager::MutateResult;
  if (!answer) return std::unexpected(IpcStatus::CriticalError);
  if (*answer == NotFound) return std::unexpected(IpcStatus::NotFound);
  if (*answer == AlreadyExists) return std::unexpected(IpcStatus::AlreadyExists);
  return {};
}

}  // namespace actor_configuration
