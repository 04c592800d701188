#pragma once

#include <QWidget>

#include "app_state/app_state.h"

namespace screens {

// How DNS queries and traffic reach the service now. The state outlives it.
QWidget* make_connectivity_page(app_state::AppState& app);

}  // namespace screens
