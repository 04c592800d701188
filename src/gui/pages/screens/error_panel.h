#pragma once

#include <QWidget>
#include <functional>

#include "home/error_mapping.h"

namespace screens {

struct ErrorActions {
  std::function<void()> learn_more;
  std::function<void()> solve;       // log in, or try again; empty when the user can do neither
  std::function<void()> disconnect;  // empty when the user may not
};

// Stands in the place of the connection when there is none to be had.
QWidget* make_error_panel(const home::ErrorMapping& error, const ErrorActions& actions);

}  // namespace screens
