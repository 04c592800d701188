#pragma once

#include <QAbstractTableModel>

#include "tables/column_widths.h"

namespace tables {

struct TableCell {
  QString text;
  bool copyable = false;  // shows a copy button under the pointer; Ctrl+C copies any cell

  friend bool operator==(const TableCell&, const TableCell&) = default;
};

// One entry. Its key names it whatever happens to the others, so it must not depend on its place.
struct TableRow {
  QString key;
  std::vector<TableCell> cells;

  friend bool operator==(const TableRow&, const TableRow&) = default;
};

// The rows of a table, with an extra column for actions where there are some.
class TableModel : public QAbstractTableModel {
 public:
  enum Role { CopyableRole = Qt::UserRole, ActionsRole };

  explicit TableModel(std::vector<TableColumn> columns, bool has_actions = false)
      : columns_(std::move(columns)), has_actions_(has_actions) {}

  void set_rows(std::vector<TableRow> rows);
  // An empty row at the end, in whose place a new entry is written.
  void set_new_row(bool shown);

  const std::vector<TableRow>& rows() const { return rows_; }
  const std::vector<TableColumn>& columns() const { return columns_; }
  bool has_actions() const { return has_actions_; }
  int row_of(const QString& key) const;  // -1 when there is none

  int rowCount(const QModelIndex& parent = {}) const override;
  int columnCount(const QModelIndex& parent = {}) const override;
  QVariant data(const QModelIndex& index, int role) const override;
  QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

 private:
  std::vector<TableColumn> columns_;
  bool has_actions_;
  std::vector<TableRow> rows_;
  bool new_row_ = false;
};

}  // namespace tables
