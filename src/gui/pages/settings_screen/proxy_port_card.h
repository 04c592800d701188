#pragma once

#include <QWidget>

#include "app_state/app_state.h"

namespace settings_screen {

// The port of the local proxy, which can be changed. The state outlives the card.
QWidget* make_proxy_port_card(app_state::AppState& app);

}  // namespace settings_screen
