#pragma once

#include <QWidget>

#include "app_state/app_state.h"

namespace screens {

// For whom the device is registered, and the ways out of that. The state outlives it.
QWidget* make_profile_page(app_state::AppState& app);

}  // namespace screens
