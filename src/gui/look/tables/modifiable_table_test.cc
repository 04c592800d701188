/*
 * Drives the table by keyboard, mouse and screen reader actions, and checks what reaches its
 * owner. The fixture plays the owner: it writes each change into `log` and keeps the callback of a
 * save in `answer`, so that a test decides when and how the save ends. It does not change the rows
 * itself; tests do that with set_rows(), which also lets pending events run.
 */
#include "tables/modifiable_table.h"

#include <QAccessible>
#include <QApplication>
#include <QClipboard>
#include <QGraphicsOpacityEffect>
#include <QMenu>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>

#include "components/layout.h"
#include "gui_testing/fixture.h"

namespace tables {
namespace {

class ModifiableTables : public gui_testing::GuiTest {
 protected:
  ModifiableTables() {
    // Two columns are given; the cells with the menu buttons come after them, at index 2.
    table = show(new ModifiableTable(
        {{"Address", 180, 2}, {"Description", 150, 1}},
        {.entry = [](const QString& key) { return EntryText{key, "about " + key}; },
         .add =
             [this](const EntryText& text, auto finished) {
               log.push_back("add " + text.first + ", " + text.second);
               answer = finished;
             },
         .update =
             [this](const QString& key, const EntryText& text, auto finished) {
               log.push_back("change " + key + " to " + text.first);
               answer = finished;
             },
         .remove = [this](const QString& key) { log.push_back("remove " + key); }}));
    set_rows({"a", "b", "c"});
  }

  void set_rows(const QStringList& keys) {
    std::vector<TableRow> rows;
    for (const auto& key : keys) rows.push_back({key, {{key}, {"about " + key}}});
    table->set_rows(std::move(rows));
    QApplication::processEvents();
  }

  // More than there is room for.
  void set_many_rows() {
    QStringList many;
    for (int i = 0; i < 30; ++i) many.push_back(QString::number(i));
    set_rows(many);
  }

  ModifiableTable* table;
  QStringList log;
  // Empty until the first save, so a test must save before it calls this.
  TableEditing::Finished answer;
};

TEST_F(ModifiableTables, EntriesAreChangedAndDeletedByKeys) {
  table->table().setFocus();
  table->table().view().setCurrentIndex(table->table().model().index(1, 0));
  press(Qt::Key_Return);
  ASSERT_TRUE(QApplication::activePopupWidget());
  press(Qt::Key_Down);
  press(Qt::Key_Return);
  ASSERT_TRUE(table->is_editing());
  press(Qt::Key_End);
  // The log below has "b2" without the space: the editor trims what is typed.
  type("2 ");
  press(Qt::Key_Return);
  EXPECT_EQ(log, QStringList{"change b to b2"});
  answer(true);
  EXPECT_FALSE(table->is_editing());

  // This works without a click, since the end of editing has given the focus back to the table,
  // where "b" is still the current row.
  press(Qt::Key_Return);
  // From a menu without a selection, Up goes to the last action, which deletes.
  press(Qt::Key_Up);
  press(Qt::Key_Return);
  EXPECT_EQ(log.back(), "remove b");
}

TEST_F(ModifiableTables, NoMenuOpensForADoubleClickThatHasOpenedTheList) {
  const RowsView& view = table->table().view();
  const QPoint actions = view.visualRect(table->table().model().index(1, 2)).center();
  const QPoint place = view.viewport()->mapTo(window.get(), actions);
  auto* configure = new QPushButton("Configure", window.get());
  // The button covers the menu cell of "b" and hides when clicked, so the second press of the
  // double click falls on the table. That press must not open a menu, while a separate click
  // afterwards does.
  configure->setGeometry(QRect(place, QSize()).adjusted(-20, -20, 20, 20));
  configure->show();
  QObject::connect(configure, &QPushButton::clicked, configure, &QWidget::hide);
  QTest::mouseDClick(window->windowHandle(), Qt::LeftButton, {}, place);
  EXPECT_FALSE(QApplication::activePopupWidget());
  QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {}, place);
  EXPECT_TRUE(QApplication::activePopupWidget());
}

TEST_F(ModifiableTables, FadeWithTheDialogAroundThem) {
  // White at half opacity over black gives a lightness of about 127. A header drawn without the
  // effect would not be mixed with the black.
  window->setPalette(Qt::black);
  auto* dialog = new QWidget;
  dialog->setPalette(Qt::white);
  dialog->setAutoFillBackground(true);
  dialog->setLayout(components::column({table}));
  show(dialog);
  auto* effect = new QGraphicsOpacityEffect;
  effect->setOpacity(0.5);
  dialog->setGraphicsEffect(effect);
  QTest::qWait(50);
  const QImage seen = window->screen()->grabWindow(window->winId()).toImage();
  const QPoint header = table->mapTo(window.get(), QPoint(table->width() / 2, 5));
  EXPECT_NEAR(seen.pixelColor(header).lightness(), 127, 10);
}

TEST_F(ModifiableTables, EntriesAreChangedByScreenReaders) {
  const auto act = [](QAccessibleInterface* part) {
    part->actionInterface()->doAction(part->actionInterface()->actionNames().first());
    QApplication::processEvents();
  };
  auto* rows = QAccessible::queryAccessibleInterface(&table->table().view());
  // The menu cell of "b", in the second row.
  act(rows->tableInterface()->cellAt(1, 2));
  QWidget* menu = QApplication::activePopupWidget();
  ASSERT_TRUE(menu);
  act(QAccessible::queryAccessibleInterface(menu)->child(0));
  EXPECT_FALSE(QApplication::activePopupWidget());
  EXPECT_TRUE(table->is_editing());
}

TEST_F(ModifiableTables, AnEntryIsAdded) {
  table->start_adding();
  press(Qt::Key_Return);
  // White space alone counts as empty. It stays in the field, and is trimmed from "add d, new"
  // later.
  type("  ");
  press(Qt::Key_Return);
  EXPECT_TRUE(log.empty()) << "an empty entry cannot be saved";
  type("d");
  press(Qt::Key_Tab);
  type("new");
  press(Qt::Key_Return);
  EXPECT_EQ(log, QStringList{"add d, new"});
  press(Qt::Key_Return);
  EXPECT_EQ(log.size(), 1) << "it is being saved";
  answer(false);
  // A refusal leaves the keyboard in the first field. Two Tabs lead through the second field to
  // the button that saves, and after the next refusal the "2" is added to "d".
  press(Qt::Key_Tab);
  press(Qt::Key_Tab);
  press(Qt::Key_Space);
  ASSERT_EQ(log.size(), 2) << "the keyboard was at its button";
  answer(false);
  type("2");
  press(Qt::Key_Return);
  EXPECT_EQ(log.back(), "add d2, new") << "a refused entry can be corrected";
  answer(false);
  press(Qt::Key_Escape);
  EXPECT_FALSE(table->is_editing());
}

TEST_F(ModifiableTables, AChangeFromElsewhereDoesNotRedirectTheEditor) {
  table->start_editing("b");
  // There are still three entries, but "b" has moved from the second row to the first. An editor
  // that remembered the row would now change "c".
  set_rows({"b", "c", "x"});
  ASSERT_TRUE(table->is_editing());
  press(Qt::Key_Return);
  EXPECT_EQ(log, QStringList{"change b to b"});
  // The count stays at three again, so it is the missing key that ends editing.
  set_rows({"c", "x", "y"});
  EXPECT_FALSE(table->is_editing()) << "its entry has gone";
}

TEST_F(ModifiableTables, ASlowSaveLeavesTheNextEditorOpen) {
  table->start_editing("a");
  press(Qt::Key_Return);
  const auto late = answer;
  table->start_editing("b");
  // The session of "a" ended when that of "b" began, so this answer must not close the editor.
  late(true);
  EXPECT_TRUE(table->is_editing());
}

TEST_F(ModifiableTables, TheEditorIsInSight) {
  set_many_rows();
  const auto expect_in_sight = [&](const std::string& what) {
    QApplication::processEvents();
    const QWidget* area = table->table().view().viewport();
    // The field with the keyboard stands for the editor.
    const QWidget* editor = window->focusWidget();
    // Both positions are taken in the window, and their difference is the distance from the top of
    // the viewport.
    const int top =
        editor->mapTo(window.get(), QPoint(0, 0)).y() - area->mapTo(window.get(), QPoint(0, 0)).y();
    EXPECT_GE(top, 0) << what;
    EXPECT_LE(top + editor->height(), area->height()) << what;
  };
  table->start_adding();
  expect_in_sight("a new entry");
  // The first row, one in the middle and the last, where the room below is scarcest.
  for (const char* row : {"0", "16", "29"}) {
    table->start_editing(row);
    expect_in_sight(row);
  }
}

TEST_F(ModifiableTables, TheButtonsOfTheEditorAreInSightOnAPageThatScrolls) {
  QScrollArea* page = show(new QScrollArea);
  // Lower than the table with its editor, so the page has to scroll.
  page->setFixedHeight(120);
  page->setWidgetResizable(true);
  page->setWidget(table);
  QApplication::processEvents();
  table->start_adding();
  // The page is scrolled by a queued call, which runs here.
  QApplication::processEvents();
  const auto buttons = table->findChildren<QPushButton*>();
  const auto save = std::ranges::find(buttons, QString("Save"), &QPushButton::text);
  ASSERT_NE(save, buttons.end());
  // It is the lower edge of the button that must be on the page.
  EXPECT_LE((*save)->mapTo(page, QPoint(0, (*save)->height())).y(), page->height());
}

TEST_F(ModifiableTables, ColumnsStayInTheirPlacesBesideTheScrollBar) {
  set_many_rows();
  RowsView& view = table->table().view();
  // Making a cell in the last column current could scroll the view sideways, if the columns were
  // wider than the viewport.
  view.setCurrentIndex(table->table().model().index(1, 2));  // the button of its menu
  EXPECT_EQ(view.columnViewportPosition(0), 0);
}

TEST_F(ModifiableTables, TheKeyboardComesToTheFirstCellInSight) {
  RowsView& view = table->table().view();
  const auto row_with_keyboard = [&] { return view.currentIndex().row(); };
  table->table().setFocus();
  EXPECT_EQ(row_with_keyboard(), 0);
  // The current cell goes with the rows while the table keeps the focus, so the new row has to
  // become current without another change of focus.
  set_rows({});
  set_rows({"new"});
  EXPECT_EQ(row_with_keyboard(), 0) << "in a list that was empty";

  // Now the focus is elsewhere while the rows change and scroll, and the cell is chosen when it
  // returns.
  window->setFocus();
  set_rows({});
  set_many_rows();
  // Ten rows are scrolled out at the top, which makes row 10 the first in sight.
  view.verticalScrollBar()->setValue(10 * RowsView::row_height);
  table->table().setFocus();
  EXPECT_EQ(row_with_keyboard(), 10);
}

TEST_F(ModifiableTables, ACellIsCopied) {
  table->table().setFocus();
  // The description of "c", to show that the copy takes the current cell and not the first of its
  // row.
  table->table().view().setCurrentIndex(table->table().model().index(2, 1));
  press(Qt::Key_C, Qt::ControlModifier);
  EXPECT_EQ(QApplication::clipboard()->text(), "about c");
}

}  // namespace
}  // namespace tables
