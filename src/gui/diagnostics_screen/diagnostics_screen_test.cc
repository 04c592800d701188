/*
 * Drives the diagnostics page in a window against a scripted daemon. One test counts the requests
 * for statistics to see when the page measures; the other works a section through the
 * accessibility interfaces, as a screen reader would.
 */
#include <gmock/gmock.h>

#include <QAccessible>
#include <QStackedWidget>

#include "desktop/task_loop.h"
#include "diagnostics_screen/page.h"
#include "gui_testing/fixture.h"
#include "host/test_host.h"
#include "repositories/test_registered_daemon.h"

namespace diagnostics_screen {
namespace {

using ipc_manager::answer;
using vayl_stats::VaylStats;

class Diagnostics : public gui_testing::GuiTest {
 protected:
  Diagnostics() {
    daemon.calls.get_vayl_stats = [this] {
      ++measured;
      return answer<VaylStats>(VaylStats{.vayl_is_on = true, .estimated_latency_ms = 40});
    };
  }

  // The page ends its work while there still are tasks.
  void TearDown() override { window.reset(); }

  // Whether the daemon is asked within the time of one measurement and a half.
  bool is_measuring() {
    const int before = measured;
    // Returns at the first new request, so a true answer comes early and a false one takes the
    // full 3 seconds.
    return QTest::qWaitFor([&] { return measured > before; }, 3000);
  }
  // What a screen reader finds in the window, by its name.
  QAccessibleInterface* find(const QString& name) {
    return find_in(QAccessible::queryAccessibleInterface(window.get()), name);
  }

  // The app comes after the loop, the daemon and the host because it is built from the last two
  // and starts a task at once; it is destroyed before them.
  desktop::TaskLoop tasks;
  int measured = 0;
  repositories::RegisteredDaemon daemon;
  host::TestHost host;
  app_state::AppState app{daemon, host.host};

 private:
  static QAccessibleInterface* find_in(QAccessibleInterface* part, const QString& name) {
    // An invisible part ends the search below it too, so the contents of a closed section are not
    // found.
    if (!part || part->state().invisible) return nullptr;
    if (part->text(QAccessible::Name) == name) return part;
    for (int i = 0; i < part->childCount(); ++i)
      if (auto* found = find_in(part->child(i), name)) return found;
    return nullptr;
  }
};

TEST_F(Diagnostics, AreMeasuredOnlyWhileThePageCanBeSeen) {
  auto* pages = new QStackedWidget;
  // The empty page is in front at first, so the diagnostics page exists without being seen.
  pages->addWidget(new QWidget);
  pages->addWidget(new DiagnosticsPage(app));
  show(pages);
  EXPECT_FALSE(is_measuring());
  pages->setCurrentIndex(1);
  EXPECT_TRUE(is_measuring());
  window->hide();
  EXPECT_FALSE(is_measuring());
  window->show();
  EXPECT_TRUE(is_measuring());
  // The daemon answers 40 ms each time, so both ends of the range are 40.
  EXPECT_TRUE(wait_until([&] { return find("Latency: Recent readings from 40 ms to 40 ms"); }));
  pages->setCurrentIndex(0);
  EXPECT_FALSE(is_measuring());
}

TEST_F(Diagnostics, HaveSectionsThatOpenAndClose) {
  show(new DiagnosticsPage(app));
  ASSERT_TRUE(wait_until([&] { return find("Busiest apps"); }));
  auto* header = find("Busiest apps");
  EXPECT_TRUE(header->state().expanded);
  EXPECT_TRUE(find("Waiting for the first reading…"));
  header->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
  EXPECT_FALSE(header->state().expanded);
  EXPECT_FALSE(find("Waiting for the first reading…"));
}

}  // namespace
}  // namespace diagnostics_screen
