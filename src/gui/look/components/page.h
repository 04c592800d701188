#pragma once

#include "components/layout.h"

namespace components {

// A page of the app: its title, and the sections under it, with room between them. It scrolls when
// the window is too low for it. A hidden section takes no room.
QWidget* make_page(const QString& title, const std::vector<QWidget*>& sections);

// A section that stands under a heading of its own.
QWidget* make_section(const QString& heading, QWidget* content);

}  // namespace components
