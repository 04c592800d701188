#pragma once

#include <QWidget>

#include "app_state/app_state.h"

// The rows of the settings that open a list in a dialog. The state outlives them.
namespace settings_screen {

// What bypasses the tunnel. Consumers change it, users of an organisation read its rules.
QWidget* make_split_tunnel_row(app_state::AppState& app);

// Whose names the local network answers. The same holds here.
QWidget* make_fallback_domain_row(app_state::AppState& app);

// On which Wi-Fi networks a consumer's device pauses.
QWidget* make_trusted_network_row(app_state::AppState& app);

}  // namespace settings_screen
