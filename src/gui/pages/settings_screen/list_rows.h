#pragma once

#include <QWidget>

#include "app_state/app_state.h"

// The rows of the settings that open a list in a dialog. The state outlives them.
namespace settings_screen {

// The split tunnel's list. Consumers change it, users of an organisation read its rules.
QWidget* make_split_tunnel_row(app_state::AppState& app);

// The domains whose names the local network answers. Consumers change them, others read them.
QWidget* make_fallback_domain_row(app_state::AppState& app);

// The Wi-Fi networks on which a consumer's device pauses.
QWidget* make_trusted_network_row(app_state::AppState& app);

}  // namespace settings_screen
