#pragma once

#include <QWidget>

#include "app_state/app_state.h"

namespace settings_screen {

// A card with a row for each choice: the value in force, and the others that the user may pick. The
// state outlives the card.
QWidget* make_choices(app_state::AppState& app);

// The choices of the home screen: pickers with their labels, one below the other.
QWidget* make_home_choices(app_state::AppState& app);

// A card with the filter for families, which consumers have.
QWidget* make_families_card(app_state::AppState& app);

}  // namespace settings_screen
