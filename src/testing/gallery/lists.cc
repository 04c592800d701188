#include "gallery/page.h"
#include "tables/modifiable_table.h"

namespace gallery {

using namespace components;
using namespace tables;

namespace {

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

}  // namespace

QWidget* make_tables() {
  auto* read_only = new Table(two_columns());
  read_only->set_rows(entries(12));
  read_only->set_most_height(150);
  auto* empty = new Table(two_columns());
  auto* edited = modifiable(4);
  edited->start_editing("1");
  return section("Tables: read-only, empty, in use, edited",
                 {read_only, empty, modifiable(3), edited});
}

}  // namespace gallery
