#pragma once

#include <QWidget>

#include "settings_keeper/settings_keeper.h"

namespace settings_screen {

// Tells the user, while the section can be seen, which change of the settings has failed. Changes
// that have their own ways to tell so are left to them. The keeper outlives the section.
void show_errors(QWidget* section, const settings_keeper::SettingsKeeper& settings);

}  // namespace settings_screen
