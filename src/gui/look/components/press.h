#pragma once

#include <QAbstractButton>
#include <QKeyEvent>

namespace components {

// Calls back once for each press by mouse, keys or a screen reader.
template <typename Callback>
void on_click(QAbstractButton* button, Callback callback) {
  QObject::connect(button, &QAbstractButton::clicked, button,
                   [callback](bool) mutable { callback(); });
}

// Return presses the control that has the keyboard, as the space bar does. Returns whether the
// event was that.
inline bool press_by_return(QAbstractButton& control, QEvent* event) {
  if (event->type() != QEvent::KeyPress) return false;
  const auto* key = static_cast<QKeyEvent*>(event);
  if (key->key() != Qt::Key_Return && key->key() != Qt::Key_Enter) return false;
  if (!key->isAutoRepeat()) control.click();
  return true;
}

}  // namespace components
