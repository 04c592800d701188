#pragma once

#include <QWidget>

#include "app_state/app_state.h"

namespace screens {

// The version, the legal pages, and what the product does for the connection. The state outlives
// it.
QWidget* make_about_page(app_state::AppState& app);

}  // namespace screens
