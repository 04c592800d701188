// Whether the device is registered, and for whom.

#pragma once

#include <optional>
#include <string>

#include "async/spawn.h"
#include "repositories/repositories.h"
#include "settings/compliance_environment.h"
#include "state/state.h"

namespace sign_in {

struct RegistrationState {
  enum Kind : std::uint8_t { initial, registered, unregistered };  // initial: not known yet
  Kind kind = initial;
  // The next two belong to a registered device.
  settings::ComplianceEnvironment compliance_environment = settings::ComplianceEnvironment::Normal;
  std::optional<std::string> team_name;  // of its organisation

  bool is_loading = false;                   // a change is under way
  std::optional<std::string> error_message;  // why the last change has failed
  bool operator==(const RegistrationState&) const = default;
  std::string to_text() const;  // for the log
};

class RegistrationLogic {
 public:
  // The arguments must outlive this object.
  RegistrationLogic(const ipc_manager::DaemonCalls& calls,
                    repositories::Repositories& repositories);

  const state::State<RegistrationState>& state() const { return state_; }

  // Reads the registration again.
  void refresh() { repositories_.registration.mark_dirty(); }
  // Deletes the registration.
  void logout();
  // The daemon says that the registration is of no use: the user shall sign in again.
  void force_unregister() { repositories_.registration.put(std::nullopt); }

 private:
  void show();
  async::Task<> log_out();

  const ipc_manager::DaemonCalls& calls_;
  repositories::Repositories& repositories_;
  state::State<RegistrationState> state_;
  state::Following registration_;
  state::Following settings_;
  async::TaskHandle<> logging_out_;
};

}  // namespace sign_in
