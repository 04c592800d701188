#pragma once

#include <QPointer>
#include <QVariant>
#include <QWidget>
#include <utility>

namespace components {

inline constexpr const char* main_control_property = "main_control";

// Names the control that gets the keyboard when focus_main_control() gives it to a part of the
// window. A focus proxy of Qt would do that too, but makes the part itself a stop of the Tab key,
// which then goes on from the proxy and never comes to the controls before it.
inline void set_main_control(QWidget* part, QWidget* control) {
  part->setProperty(main_control_property, QVariant::fromValue(QPointer<QWidget>(control)));
}

// The main control may be a part that has a main control, too. A part whose main control is missing
// or disabled gets the keyboard itself.
inline void focus_main_control(QWidget* part) {
  const auto main_control = [](const QWidget& of) {
    return of.property(main_control_property).value<QPointer<QWidget>>();
  };
  while (const auto control = main_control(*part)) {
    if (!control->isEnabled()) break;
    part = control;
  }
  part->setFocus(Qt::OtherFocusReason);
}

// Has Tab come to the controls of a part right after `last`. What is added to a window later comes
// at its end otherwise.
inline void order_after(QWidget* last, const QWidget* part) {
  for (auto* control : part->findChildren<QWidget*>())
    if (control->focusPolicy() != Qt::NoFocus)
      QWidget::setTabOrder(std::exchange(last, control), control);
}

// The same for what has just been added to a part that has long had its place in the window.
inline void order_in_place(QWidget* part) {
  const Qt::FocusPolicy policy = part->focusPolicy();
  part->setFocusPolicy(Qt::StrongFocus);  // Qt orders nothing after a part without
  order_after(part, part);
  part->setFocusPolicy(policy);
}

// Gives the keyboard back to a control, or to the nearest part of the window around it that can
// still be used: the control may have been hidden or disabled meanwhile. Does nothing while all of
// the page is disabled, as behind a dialog.
inline void return_focus(QWidget* control) {
  const auto can_be_used = [](const QWidget& widget) {
    return widget.isEnabled() && widget.isVisibleTo(widget.window());
  };
  while (control && !control->isWindow() && !can_be_used(*control))
    control = control->parentWidget();
  if (control && !control->isWindow()) focus_main_control(control);
}

// Keeps the keyboard in a part of the window while this object lives and controls come and go
// there. When the control that has the keyboard is hidden, Qt passes it on to the next one in the
// window, where a key that was meant for the old one does something else. Here the main control of
// `place` gets it instead; without one the place itself does, where only Tab does anything.
class KeepFocus {
 public:
  explicit KeepFocus(QWidget* place) : place_(place), had_focus_(owner() != nullptr) {}
  ~KeepFocus() {
    const QWidget* now = owner();
    const bool is_kept = now && now != place_ && now->isVisibleTo(place_);
    if (had_focus_ && !is_kept) return_focus(place_);
  }
  KeepFocus(const KeepFocus&) = delete;
  KeepFocus& operator=(const KeepFocus&) = delete;

 private:
  // The widget of the place that has the keyboard.
  const QWidget* owner() const {
    const QWidget* focused = place_->window()->focusWidget();
    return focused == place_ || place_->isAncestorOf(focused) ? focused : nullptr;
  }

  QWidget* place_;
  bool had_focus_;
};

}  // namespace components
