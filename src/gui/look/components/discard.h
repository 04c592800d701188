#pragma once

#include <QWidget>

namespace components {

// Hides the widget now, and deletes it once the present event has been handled: one of its own
// buttons may have led here. Does nothing with null.
inline void discard(QWidget* widget) {
  if (!widget) return;
  widget->hide();
  widget->deleteLater();
}

}  // namespace components
