/*
 * Builds the gallery's tables and, as a separate page, a table with a row's menu open. Both draw
 * on the same sample rows and columns. The modifiable tables get callbacks that accept every
 * change without storing it, so they can be tried out with no service behind them.
 */
#include <QApplication>
#include <QKeyEvent>
#include <QMenu>

#include "gallery/page.h"
#include "tables/modifiable_table.h"

namespace gallery {

using namespace components;
using namespace tables;

namespace {

// Repeats the three samples in turn and replaces their keys by the row's index, which keeps keys
// unique: row 3 copies the first sample but has the key "3".
std::vector<TableRow> entries(int count) {
  const TableRow some[] = {
      {"1", {{"printer.office.example", true}, {"The printer on the second floor"}}},
      {"2", {{"10.20.0.0/16", true}, {"Laboratory"}}},
      {"3", {{"2001:db8:40::/48", true}, {}}}};
  std::vector<TableRow> rows;
  for (int i = 0; i < count; ++i) {
    rows.push_back(some[i % 3]);
    rows.back().key = QString::number(i);
  }
  return rows;
}

std::vector<TableColumn> two_columns() {
  return {{"Address or host", 180, 2}, {"Description", 150, 1}};
}

// The entry callback ignores its key and returns one fixed text, which matches the row with the
// key "1". The others report success at once.
ModifiableTable* modifiable(int count) {
  auto* table = new ModifiableTable(
      two_columns(),
      {.entry = [](const QString&) { return EntryText{"10.20.0.0/16", "Laboratory"}; },
       .add = [](auto&, auto finished) { finished(true); },
       .update = [](auto&, auto&, auto finished) { finished(true); },
       .remove = [](auto&) {}});
  table->set_rows(entries(count));
  return table;
}

// A row whose menu is open.
class OpenMenu : public QWidget {
 public:
  OpenMenu() {
    setLayout(column({table_, Stretch{}}));
    setMinimumHeight(260);
    table_->setMaximumWidth(700);  // the menu stays on the screen
  }

 protected:
  // Queued, so that it runs from the event loop after this show event has been handled, not in the
  // middle of it.
  void showEvent(QShowEvent*) override {
    QMetaObject::invokeMethod(
        this,
        [this] {
          // The order matters: the view needs a current row before the Return key is sent to open
          // that row's menu. If no menu came up, the cast gives null and nothing is highlighted.
          RowsView& view = table_->table().view();
          view.setFocus();
          view.setCurrentIndex(table_->table().model().index(0, 0));
          QKeyEvent key(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
          QApplication::sendEvent(&view, &key);
          if (auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget()))
            menu->setActiveAction(menu->actions()[0]);
        },
        Qt::QueuedConnection);
  }

 private:
  // Initialised before the constructor's body, which puts it in the layout.
  ModifiableTable* table_ = modifiable(3);
};

}  // namespace

QWidget* make_menu() { return new OpenMenu; }

QWidget* make_tables() {
  auto* read_only = new Table(two_columns());
  read_only->set_rows(entries(12));
  // Twelve rows against a height limit of 150 show how a long table is cut.
  read_only->set_most_height(150);
  auto* empty = new Table(two_columns());
  auto* edited = modifiable(4);
  // The key "1" belongs to the second row, as keys count from 0.
  edited->start_editing("1");
  return section("Tables: read-only, empty, in use, edited",
                 {read_only, empty, modifiable(3), edited});
}

}  // namespace gallery
