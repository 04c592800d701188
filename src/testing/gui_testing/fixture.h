#pragma once

#include <gtest/gtest.h>

#include <QTest>
#include <QWidget>
#include <functional>
#include <memory>

namespace gui_testing {

// A test with an application that draws without a display, and a window for what is tested. Keys
// and clicks come from QTest.
class GuiTest : public testing::Test {
 protected:
  GuiTest();

  // Puts the widget into the window, from its corner, and shows it.
  template <typename Widget>
  Widget* show(Widget* widget) {
    add(widget);
    return widget;
  }

  // Lets the application run until that is so; false when it takes longer than anything here
  // should.
  static bool wait_until(const std::function<bool()>& condition);
  void press(Qt::Key key, Qt::KeyboardModifiers modifiers = Qt::NoModifier);
  void type(const QString& text);

  std::unique_ptr<QWidget> window;

 private:
  QWidget* keyboard_target() const;
  void add(QWidget* widget);
};

}  // namespace gui_testing
