#pragma once

#include <QWidget>

#include "app_state/app_state.h"

namespace settings_screen {

// What is in force, and what the user may choose instead: a card with a row for each choice. The
// state outlives it.
QWidget* make_choices(app_state::AppState& app);

// The choices of the home screen: pickers with their labels, one below the other.
QWidget* make_home_choices(app_state::AppState& app);

// A card with the filter for families, which consumers have.
QWidget* make_families_card(app_state::AppState& app);

}  // namespace settings_screen
