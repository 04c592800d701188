#pragma once

#include <QWidget>

namespace components {

// A dialog disables the page behind it, and marks it by this property.
inline constexpr const char* behind_dialog_property = "behind_dialog";

// Whether the widget is painted as enabled. A widget that only an open dialog disables keeps its
// look, or the whole page would change at once while the veil is still appearing or leaving.
inline bool looks_enabled(const QWidget& widget) {
  if (widget.isEnabled()) return true;
  for (const QWidget* part = &widget; part; part = part->parentWidget()) {
    if (part->testAttribute(Qt::WA_ForceDisabled) &&
        !part->property(behind_dialog_property).toBool())
      return false;
    if (part->isWindow()) break;
  }
  return true;
}

}  // namespace components
