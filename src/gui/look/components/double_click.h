#pragma once

class QApplication;

namespace components {

// From then on, the second press of a double click counts only for the widget that got the first.
// It would else press what has come under the pointer meanwhile: a button of the dialog that the
// first click has opened, or the page behind one that it has closed.
void install_double_click_guard(QApplication& application);

}  // namespace components
