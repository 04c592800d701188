#pragma once

class QApplication;

namespace components {

// Gives the app its look: fonts, the style of Qt's own widgets, and the ring around the control
// that has the keyboard. Call it once, then `theme::apply` with the variant to begin with.
void install_look(QApplication& application);

}  // namespace components
