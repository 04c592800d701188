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
  EXPECT_TRUE(end.isAccepted());
  EXPECT_TRUE(*window_.is_open());  // as the user has left it
}

TEST(WindowUse, LastsLongerWhileTheUserMayBeReadingOrWriting) {
  using std::chrono::minutes, std::chrono::seconds;
  EXPECT_TRUE((WindowUse{.idle = seconds(20)}.is_going_on()));
  EXPECT_FALSE((WindowUse{.idle = minutes(1)}.is_going_on()));
  for (const WindowUse& use : {WindowUse{.idle = minutes(20), .is_in_front = true},
                               WindowUse{.idle = minutes(20), .has_draft = true}})
    EXPECT_TRUE(use.is_going_on());
  EXPECT_FALSE(
      (WindowUse{.idle = minutes(40), .is_in_front = true, .has_draft = true}.is_going_on()));
}

}  // namespace
}  // namespace desktop
