/*
 * Closes a shown window in the two ways that closeEvent() tells apart: by the user, and at the end
 * of the session.
 */
#include "desktop/app_window.h"

#include <QApplication>

#include "gui_testing/fixture.h"

namespace desktop {
namespace {

class AppWindows : public gui_testing::GuiTest {
 protected:
  AppWindows() { window_.show(/*to_front=*/true); }
  AppWindow window_;
};

TEST_F(AppWindows, HideWhenTheUserClosesThem) {
  QApplication::closeAllWindows();
  EXPECT_FALSE(window_.is_visible());
  EXPECT_FALSE(*window_.is_open());
}

TEST_F(AppWindows, DoNotHoldUpTheEndOfTheSession) {
  QEvent end(QEvent::Quit);
  QApplication::sendEvent(qApp, &end);
  // QApplication closes the windows on this event and has it ignored if one refuses, so acceptance
  // shows that the frame gave way.
  EXPECT_TRUE(end.isAccepted());
  EXPECT_TRUE(*window_.is_open());  // as the user has left it
}

}  // namespace
}  // namespace desktop
