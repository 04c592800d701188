#pragma once

#include <QPoint>
#include <QString>
#include <functional>
#include <vector>

#include "artwork/icon.h"

class QWidget;

namespace components {

struct MenuItem {
  QString label;
  artwork::Icon icon;
  std::function<void()> press;
  bool destructive = false;  // red, and after a line
};

// Opens a menu whose corner at the end of the line is `corner`, on the screen. Returns at once.
void open_menu_at(QWidget* owner, QPoint corner, const std::vector<MenuItem>& items);

}  // namespace components
