#pragma once

#include "theme/color.h"

class QApplication;

namespace components {

// A control that shows where the keyboard is by a ring around it, and not by its own border.
class HasFocusRing {
 public:
  virtual ~HasFocusRing() = default;
  virtual double corner_radius() const = 0;
};

// Draws the ring around whichever such control has the focus, if it got it by keys: a click leaves
// none. A control to which Tab leads is also scrolled into sight.
void install_focus_ring(QApplication& application);

// For what marks the keyboard's place in another way, as links in a text and cells of a table do.
theme::Color focus_ring_color();

}  // namespace components
