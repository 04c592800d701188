/*
 * Turns an error of the settings into a toast on the section, unless the section is hidden at that
 * moment or is_told_elsewhere leaves the error to another place. An error passed over here is not
 * kept for later.
 */
#include "settings_screen/error_toasts.h"

#include "components/follow.h"
#include "components/toast.h"

namespace settings_screen {

using namespace components;
using settings_keeper::SettingsError;

namespace {

bool is_told_elsewhere(const SettingsError& error) {
  switch (error.change) {
    case SettingsError::lan_access_not_allowed:
    case SettingsError::activate_lan_access:
    case SettingsError::deactivate_lan_access:
    case SettingsError::temporarily_disconnect:
    case SettingsError::proxy_port:
      return true;
    default:
      break;
  }
  // The app leaves this screen for the onboarding.
  const auto* status = error.cause ? error.cause->status() : nullptr;
  // An error without a cause, or whose cause has no status, gives null here and so gets its toast.
  return status && *status == vayl_ipc::IpcStatus::MissingRegistration;
}

}  // namespace

void show_errors(QWidget* section, const settings_keeper::SettingsKeeper& settings) {
  follow(section, settings.errors(), [section](const SettingsError& error) {
    if (section->isVisible() && !is_told_elsewhere(error))
      Toast::show(section, {error.message(texts::current()), ToastVariant::Error});
  });
}

}  // namespace settings_screen
