/*
 * Turns the cached registration and settings into one RegistrationState and runs the logout.
 * Changes in either cache lead to show(), which rebuilds the registration's part of the state.
 * log_out() asks the daemon to delete, reads the registration anew and judges success by that
 * reading, while is_loading keeps a second logout from starting.
 */
#include "sign_in/registration_logic.h"

#include "events/log.h"
#include "text/enum_table.h"
#include "texts/localizations.h"

namespace sign_in {

using async::Task;

std::string RegistrationState::to_text() const {
  constexpr text::EnumTable<Kind> kinds{{"initial", "registered", "unregistered"}};
  return kinds[kind] + (team_name ? " for " + *team_name : "") + (is_loading ? ", changing" : "") +
         (error_message ? ", failed: " + *error_message : "");
}

RegistrationLogic::RegistrationLogic(const ipc_manager::DaemonCalls& calls,
                                     repositories::Repositories& repositories)
    : calls_(calls),
      repositories_(repositories),
      registration_(repositories.registration.latest().follow_changes([this](auto&) { show(); })),
      settings_(repositories.settings.latest().follow_changes([this](auto&) { show(); })) {
  // The followers hear of later changes only, so a value that is cached already has to be shown
  // here.
  show();
  repositories.registration.keep_fresh();
}

void RegistrationLogic::show() {
  const auto& known = *repositories_.registration.latest();
  // Two optionals are nested: an empty outer one means not read yet and leaves the state
  // `initial`, an empty inner one means unregistered.
  if (!known) return;
  state_.change([&](RegistrationState& state) {
    state.kind = *known ? RegistrationState::registered : RegistrationState::unregistered;
    state.team_name = *known ? (*known)->account.organization() : std::nullopt;
    const auto& settings = *repositories_.settings.latest();
    state.compliance_environment = *known && settings
                                       ? settings->app_settings.compliance_environment
                                       : settings::ComplianceEnvironment::Normal;
  });
}

void RegistrationLogic::logout() {
  if (state_->kind == RegistrationState::unregistered || state_->is_loading) return;
  logging_out_ = async::spawn_local("log out", log_out());
}

Task<> RegistrationLogic::log_out() {
  state_.change([](RegistrationState& state) {
    state.is_loading = true;
    state.error_message.reset();
  });
  auto deleted = co_await calls_.delete_registration();
  if (!deleted) LOG_ERROR("Failed to logout").with("err", deleted.error());

  // Without this, get() could answer with the registration cached before the deletion.
  repositories_.registration.mark_dirty();
  auto left = co_await repositories_.registration.get();
  state_.change([&](RegistrationState& state) {
    state.is_loading = false;
    // A registration that is gone counts as success, even if the deletion reported an error. If it
    // is still there or cannot be read, the deletion's error is shown, or a general text when the
    // deletion gave none.
    if (left && !*left) return;
    state.error_message =
        deleted ? std::string(texts::current().failedLogout()) : deleted.error().to_text();
  });
}

}  // namespace sign_in
