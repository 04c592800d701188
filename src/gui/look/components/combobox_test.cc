/*
 * Tests the combobox from outside, by keys, clicks and the actions of screen readers, and checks
 * the picks it reports against the option it shows. The fixture collects reported numbers in
 * `picks` but never passes them back as a value, so each test decides whether the box has an
 * owner's value.
 */
#include "components/combobox.h"

#include <QAccessible>
#include <QApplication>
#include <QListView>
#include <QScrollBar>

#include "gui_testing/fixture.h"

namespace components {
namespace {

class Comboboxes : public gui_testing::GuiTest {
 protected:
  Combobox* make() {
    auto* box = new Combobox("Mode", "Choose a mode");
    // Options are numbered through both groups: Secure is 0, Without DNS 1, DNS only 2 and Local
    // proxy 3. Headings have no number.
    box->set_groups(
        {{"Tunnel", {"Secure", "Without DNS"}}, {"Others", {"DNS only", "Local proxy"}}});
    box->on_pick([this](int option) { picks.push_back(option); });
    return box;
  }
  // The first option is current when nothing is chosen, so this picks 1 both then and with a value
  // of 0.
  void pick_next(Combobox* box) {
    box->open();
    press(Qt::Key_Down);
    press(Qt::Key_Return);
  }

  std::vector<int> picks;
};

TEST_F(Comboboxes, AreWorkedByKeys) {
  auto* box = show(make());
  box->setFocus();
  // This first key only opens the list; the next two move from 0 to 2.
  press(Qt::Key_Down);
  ASSERT_TRUE(box->is_open());
  press(Qt::Key_Down);
  press(Qt::Key_Down);  // over the heading of the second group
  press(Qt::Key_Return);
  EXPECT_FALSE(box->is_open());
  EXPECT_EQ(picks, std::vector{2});
  EXPECT_EQ(box->shown_option(), 2);

  press(Qt::Key_Space);
  ASSERT_TRUE(box->is_open());
  press(Qt::Key_Escape);
  EXPECT_FALSE(box->is_open());
  EXPECT_EQ(picks.size(), 1U);
}

TEST_F(Comboboxes, KeepTheValueOfTheirOwner) {
  auto* box = show(make());
  box->set_value(0);
  pick_next(box);
  EXPECT_EQ(picks, std::vector{1});
  EXPECT_EQ(box->shown_option(), 0);
}

TEST_F(Comboboxes, RememberAPickOnlyWithoutAnOwner) {
  auto* box = show(make());
  box->set_value(0);
  pick_next(box);
  box->set_value(std::nullopt);
  EXPECT_EQ(box->shown_option(), std::nullopt) << "the owner has not taken it";
  pick_next(box);
  ASSERT_EQ(box->shown_option(), 1);
  // Without DNS was number 1 and is now 2, and the pick follows its text. The next set lacks it,
  // so the pick is dropped.
  box->set_options({"New", "Secure", "Without DNS"});
  EXPECT_EQ(box->shown_option(), 2);
  box->set_options({"New"});
  EXPECT_EQ(box->shown_option(), std::nullopt);
}

TEST_F(Comboboxes, FindOptions) {
  auto* box = show(make());
  box->make_searchable("Search", "Nothing found");
  QTest::mouseClick(box->focusProxy(), Qt::LeftButton);
  // Only "DNS only" contains this, whatever the case; "Without DNS" ends too early.
  type("dns o");
  press(Qt::Key_Return);
  EXPECT_EQ(picks, std::vector{2});

  box->open();
  type("no such mode");
  press(Qt::Key_Return);
  EXPECT_TRUE(box->is_open());
  EXPECT_EQ(picks.size(), 1U);
  box->close();
}

TEST_F(Comboboxes, ShowLongNamesToTheEnd) {
  auto* box = show(new Combobox);
  box->set_item_text(Combobox::ItemText::Whole);
  const QString name = "virtual_network_of_the_third_floor_in_building_";
  box->set_groups({{"Networks", {"Short", name + "7", name + "9"}}});
  box->open();
  auto* list = QApplication::activePopupWidget()->findChild<QListView*>();
  // Rows count the heading: it is 0, Short is 1 and the long names are 2 and 3. These differ only
  // in their last character, so their pictures would be the same if the end were cut off.
  const auto row = [&](int number) {
    return list->grab(list->visualRect(list->model()->index(number, 0))).toImage();
  };
  EXPECT_NE(row(2), row(3));
  EXPECT_EQ(list->verticalScrollBar()->maximum(), 0) << "the list has room for all lines";
  box->close();
}

TEST_F(Comboboxes, DoNothingWhileDisabled) {
  auto* box = show(make());
  box->setEnabled(false);
  QTest::mouseClick(box->focusProxy(), Qt::LeftButton);
  box->open();
  EXPECT_FALSE(box->is_open());
}

TEST_F(Comboboxes, HaveANameAndAValueForScreenReaders) {
  auto* box = show(make());
  box->set_value(3);
  auto* accessible = QAccessible::queryAccessibleInterface(box->focusProxy());
  EXPECT_EQ(accessible->text(QAccessible::Name), "Mode");
  EXPECT_EQ(accessible->text(QAccessible::Value), "Local proxy");
}

TEST_F(Comboboxes, AreWorkedByScreenReaders) {
  auto* box = show(make());
  box->set_value(0);
  const auto act = [](QAccessibleInterface* part) {
    part->actionInterface()->doAction(part->actionInterface()->actionNames().first());
    QApplication::processEvents();
  };
  // Row 2 is option 1 and row 1 is option 0. The value stays 0 throughout, so the second round
  // shows that picking the present choice is reported as well.
  for (const int row : {2, 1}) {  // below the heading; the second is chosen already
    act(QAccessible::queryAccessibleInterface(box->focusProxy()));
    ASSERT_TRUE(box->is_open());
    auto* list = QApplication::activePopupWidget()->findChild<QListView*>();
    act(QAccessible::queryAccessibleInterface(list)->child(row));
    EXPECT_FALSE(box->is_open());
  }
  EXPECT_EQ(picks, (std::vector{1, 0}));
}

}  // namespace
}  // namespace components
