#include "app_pictures/visits.h"

#include <QAccessible>
#include <QApplication>
#include <QScrollArea>

#include "desktop/task_loop.h"
#include "gui_testing/fixture.h"
#include "texts/localizations.h"

namespace app_pictures {
namespace {

// What only holds others may go without.
void find_nameless(QAccessibleInterface* part, std::vector<std::string>& found) {
  if (!part || part->state().invisible) return;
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

// Pages that are wider than their room, which nobody can scroll to.
std::vector<std::string> find_clipped(const QWidget& window) {
  std::vector<std::string> found;
  for (const QScrollArea* area : window.findChildren<QScrollArea*>()) {
    if (!area->isVisible() || !area->widget()) continue;
    const int missing = area->widget()->width() - area->viewport()->width();
    if (missing > 0) found.push_back(std::to_string(missing) + " pixels");
  }
  return found;
}

class Visits : public gui_testing::GuiTest {};

void open(Device& device, const Visit& visit) {
  device.window().resize(900, 680);
  device.window().show();
  ASSERT_TRUE(go_to(visit, device.window()));
  QApplication::processEvents();
}

void expect_to_fit_the_least_size(QWidget& window) {
  window.resize(380, 520);
  QApplication::processEvents();
  EXPECT_EQ(find_clipped(window), std::vector<std::string>());
}

TEST_F(Visits, EveryControlHasANameAndNothingIsClipped) {
  desktop::TaskLoop tasks;
  for (const Visit& visit : visits()) {
    SCOPED_TRACE(visit.name);
    Device device(visit.owner);
    ASSERT_NO_FATAL_FAILURE(open(device, visit));
    std::vector<std::string> nameless;
    auto* content = QAccessible::queryAccessibleInterface(&device.window());
    for (int i = 0; i < content->childCount(); ++i) find_nameless(content->child(i), nameless);
    EXPECT_EQ(nameless, std::vector<std::string>());
    expect_to_fit_the_least_size(device.window());
  }
}

TEST_F(Visits, LongWordsAreNotClippedEither) {
  desktop::TaskLoop tasks;
  texts::follow_preferences({{"de"}});
  for (const Visit& visit : visits()) {
    SCOPED_TRACE(visit.name);
    Device device(visit.owner);
    ASSERT_NO_FATAL_FAILURE(open(device, visit));
    expect_to_fit_the_least_size(device.window());
  }
  texts::follow_preferences({});
}

}  // namespace
}  // namespace app_pictures
