/*
 * Checks on every visit that Tab and Shift+Tab lead to all controls that should get the keyboard,
 * in a wide and in a narrow window. tab_stops() works out from the widgets' properties where the
 * key should stop, and missed_by() presses it and returns the stops that were not reached in
 * sight. The window has to be settled before each round, since both go by what is visible at that
 * moment.
 */
#include <QAccessible>
#include <QTest>
#include <set>

#include "app_pictures/visits.h"
#include "desktop/task_loop.h"
#include "gui_testing/fixture.h"
#include "texts/localizations.h"

namespace app_pictures {
namespace {

class Tab : public gui_testing::GuiTest {};

// The controls at which the Tab key should stop. Of the entries of a group only one is.
std::set<QWidget*> tab_stops(const QWidget& window) {
  std::set<QWidget*> stops;
  for (auto* widget : window.findChildren<QWidget*>()) {
    const bool can_be_used = widget->isVisible() && widget->isEnabled();
    // TabFocus is one bit of the policy, which StrongFocus and WheelFocus contain too, hence the
    // mask. A widget with a proxy passes the focus on and would never be found holding it.
    if (can_be_used && (widget->focusPolicy() & Qt::TabFocus) && !widget->focusProxy())
      stops.insert(widget);
  }
  return stops;
}

// Presses the key until it must have gone round, and returns the names of the controls that have
// never had the keyboard, or only out of sight.
std::vector<std::string> missed_by(Qt::Key key, Qt::KeyboardModifiers modifiers, QWidget& window) {
  std::set<QWidget*> reached;
  // 15 stops give 50 presses, enough for more than two rounds wherever the first one starts. The
  // stops are counted anew each time, as they can change while the focus moves.
  for (std::size_t presses = 0; presses < 2 * tab_stops(window).size() + 20; ++presses) {
    QWidget* focused = window.focusWidget();
    QTest::keyClick(focused ? focused : &window, key, modifiers);
    focused = window.focusWidget();
    // A control that is scrolled away or covered by its parents' edges has an empty region and
    // does not count as reached.
    if (focused && !focused->visibleRegion().isEmpty()) reached.insert(focused);
  }
  std::vector<std::string> missed;
  for (QWidget* stop : tab_stops(window)) {
    auto* accessible = QAccessible::queryAccessibleInterface(stop);
    if (!reached.contains(stop))
      missed.push_back(accessible->text(QAccessible::Name).toStdString());
  }
  return missed;
}

TEST_F(Tab, ReachesEveryControlBothWays) {
  using namespace daemon_status;
  const DaemonStatus connected = Connected(), failed = Unable{HappyEyeballsFailed{}};
  desktop::TaskLoop tasks;
  for (const Visit& visit : visits()) {
    // True for "home" and "organization-home", which are then checked once connected and once
    // failed, each time on a new device.
    const bool shows_status = visit.presses.empty() && visit.owner != Owner::nobody;
    for (const DaemonStatus& status :
         shows_status ? std::vector{connected, failed} : std::vector{connected}) {
      SCOPED_TRACE(visit.name + ", " + to_debug(status));
      Device device(visit.owner);
      QWidget& window = device.window();
      const auto expect_round = [&](const std::string& where) {
        settle();
        EXPECT_EQ(missed_by(Qt::Key_Tab, {}, window), std::vector<std::string>()) << where;
        // Qt itself turns Shift+Tab into Key_Backtab, so a test that sends keys directly has to
        // name that one.
        EXPECT_EQ(missed_by(Qt::Key_Backtab, Qt::ShiftModifier, window), std::vector<std::string>())
            << where << ", backwards";
      };
      window.resize(900, 680);
      window.show();
      device.tell(status);
      ASSERT_EQ(go_to(visit, window), "");
      expect_round("in a wide window");
      window.resize(420, 680);
      expect_round("in a narrow window");
      if (!shows_status) continue;
      const QString menu = texts::current().navigation_expandMenu_tooltip();
      // A visit made on the spot: go_to() reads only the presses. The menu has this button only
      // while the window is narrow.
      ASSERT_EQ(go_to({"", visit.owner, {menu}}, window), "");
      expect_round("in the menu of a narrow window");
    }
  }
}

}  // namespace
}  // namespace app_pictures
