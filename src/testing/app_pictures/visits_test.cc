/*
 * Takes each visit in a fresh Device and checks the window it leads to: focusable widgets must
 * have a role and a name, and no second top-level window may appear on the way. Both tests begin
 * alike, with the task loop, a device for the visit's owner and a fixed window size, and rely on
 * go_to() returning an empty text once the place is reached. One then walks the tree of accessible
 * parts; the other filters the application's events while the daemon's state changes.
 */
#include "app_pictures/visits.h"

#include <QAccessible>
#include <QApplication>

#include "desktop/task_loop.h"
#include "gui_testing/fixture.h"

namespace app_pictures {
namespace {

// Parts that only hold other parts need no name.
void find_nameless(QAccessibleInterface* part, std::vector<std::string>& found) {
  // An invisible part ends the walk for all that is below it, so the controls of hidden pages are
  // not reported.
  if (!part || part->state().invisible) return;
  // Client is what Qt reports for a plain widget that has set no role, so it counts as none.
  const bool has_role = part->role() != QAccessible::NoRole && part->role() != QAccessible::Client;
  const bool has_name = !part->text(QAccessible::Name).isEmpty();
  // A cell of a table may well be empty.
  if (part->object() && part->state().focusable && (!has_role || !has_name)) {
    const QRect place = part->rect();
    found.push_back(QStringLiteral("%1 of role %2 at %3, %4, %5 x %6")
                        .arg(part->object()->metaObject()->className())
                        .arg(part->role())
                        .arg(place.x())
                        .arg(place.y())
                        .arg(place.width())
                        .arg(place.height())
                        .toStdString());
  }
  for (int i = 0; i < part->childCount(); ++i) find_nameless(part->child(i), found);
}

class Visits : public gui_testing::GuiTest {};

TEST_F(Visits, EveryControlHasAName) {
  desktop::TaskLoop tasks;
  for (const Visit& visit : visits()) {
    SCOPED_TRACE(visit.name);
    Device device(visit.owner);
    device.window().resize(900, 680);
    device.window().show();
    ASSERT_EQ(go_to(visit, device.window()), "");
    QApplication::processEvents();
    std::vector<std::string> nameless;
    auto* content = QAccessible::queryAccessibleInterface(&device.window());
    // The walk starts at the children, so the window itself is not checked.
    for (int i = 0; i < content->childCount(); ++i) find_nameless(content->child(i), nameless);
    EXPECT_EQ(nameless, std::vector<std::string>());
  }
}

// A widget that is shown before it has its place is a window of its own for a moment, and the app's
// window is no longer the active one.
class StrayWindows : public QObject {
 public:
  // On the application, the filter sees the events of all widgets, including those made later. Qt
  // drops it when this object is destroyed.
  explicit StrayWindows(const QWidget& expected) : expected_(expected) {
    qApp->installEventFilter(this);
  }
  std::vector<std::string> found;

 private:
  bool eventFilter(QObject* object, QEvent* event) override {
    const auto* widget = qobject_cast<const QWidget*>(object);
    if (event->type() == QEvent::Show && widget && widget->isWindow() && widget != &expected_)
      found.push_back(
          QAccessible::queryAccessibleInterface(object)->text(QAccessible::Name).toStdString());
    // False lets the event go on to its receiver; the filter only watches.
    return false;
  }
  const QWidget& expected_;
};

TEST_F(Visits, NothingElseIsAWindow) {
  desktop::TaskLoop tasks;
  for (const Visit& visit : visits()) {
    SCOPED_TRACE(visit.name);
    Device device(visit.owner);
    // Made before the first show(), so that strays of the start are caught too.
    const StrayWindows strays(device.window());
    device.window().resize(900, 680);
    device.window().show();
    using namespace daemon_status;
    device.tell(Connected());
    device.daemon().tell(vayl_ipc::update::CaptivePortalDetected{"http://portal.example"});
    // Handling one event may post others, so a single round would not be enough.
    for (int step = 0; step < 10; ++step) QApplication::processEvents();
    ASSERT_EQ(go_to(visit, device.window()), "");
    for (const DaemonStatus& state : {DaemonStatus(Unable{ConnectivityCheckFailed{}}),
                                      DaemonStatus(Disconnected()), DaemonStatus(Connected())}) {
      device.tell(state);
      for (int step = 0; step < 10; ++step) QApplication::processEvents();
    }
    EXPECT_EQ(strays.found, std::vector<std::string>());
  }
}

}  // namespace
}  // namespace app_pictures
