// The pages and dialogs of the app, and the ways to them.

#pragma once

#include <QString>
#include <string>
#include <vector>

#include "app_pictures/device.h"

namespace app_pictures {

struct Visit {
  std::string name;
  Owner owner;
  // The controls to press, one after the other, by what a screen reader says: the name, or
  // "name: description" where several have the same name.
  std::vector<QString> presses;
};

// In the language in force.
std::vector<Visit> visits();

// Goes there. Returns the control that cannot be found or pressed within 20 seconds, or an empty
// text.
std::string go_to(const Visit& visit, QWidget& window);

}  // namespace app_pictures
