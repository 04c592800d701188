#pragma once

class QApplication;

namespace components {

// A control that shows where the keyboard is by a ring around it, and not by its own border.
class HasFocusRing {
 public:
  virtual ~HasFocusRing() = default;
  virtual double corner_radius() const = 0;
};

// Draws the ring around whichever such control has the focus, if it got it by keys: a click leaves
// none.
void install_focus_ring(QApplication& application);

}  // namespace components
