#pragma once

#include <QWidget>

#include "app_state/app_state.h"

namespace settings_screen {

// All that the user may set, and what an organisation has set. The state outlives it.
QWidget* make_settings_page(app_state::AppState& app);

}  // namespace settings_screen
