#pragma once

#include <QWidget>

#include "app_state/app_state.h"

// Cards for what an organisation lets its users do for a while. The state outlives the cards.
namespace settings_screen {

// Reaching printers and the like on the local network.
QWidget* make_lan_access_card(app_state::AppState& app);

// Disconnecting, with a code from the administrator.
QWidget* make_override_card(app_state::AppState& app);

}  // namespace settings_screen
