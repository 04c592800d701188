// Why a change of the settings has failed, and the words for it.

#pragma once

#include <optional>

#include "texts/localizations.h"
#include "vayl_ipc/ipc_error.h"

namespace settings_keeper {

struct SettingsError {
  enum Change : std::uint8_t {
    operation_mode,
    virtual_network,
    configuration,
    lan_access_not_allowed,  // nobody was asked
    activate_lan_access,
    deactivate_lan_access,
    temporarily_disconnect,
    disable_for_ethernet,
    disable_for_wifi,
    families_mode,
    proxy_port,
  };
  Change change{};
  std::optional<vayl_ipc::IpcError> cause;  // Timeout: the daemon may still do it

  // Empty for local network access, whose dialog has words of its own.
  texts::Text message(const texts::QuorvaneLocalizations& texts) const;
};

}  // namespace settings_keeper
