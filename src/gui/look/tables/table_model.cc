/*
 * Serves rows of text cells to Qt's views, plus two additions that are not stored among the cells:
 * a column for actions after the last one and an empty row after the last entry. data() and
 * headerData() recognise these by an index just past the end of the stored vectors. Both setters
 * wrap a change in a model reset, so views drop their old indexes and read everything anew.
 */
#include "tables/table_model.h"

#include "texts/localizations.h"

namespace tables {

void TableModel::set_rows(std::vector<TableRow> rows) {
  beginResetModel();
  rows_ = std::move(rows);
  endResetModel();
}

void TableModel::set_new_row(bool shown) {
  if (shown == new_row_) return;
  beginResetModel();
  new_row_ = shown;
  endResetModel();
}

int TableModel::row_of(const QString& key) const {
  const auto found = std::ranges::find(rows_, key, &TableRow::key);
  return found == rows_.end() ? -1 : static_cast<int>(found - rows_.begin());
}

int TableModel::rowCount(const QModelIndex& parent) const {
  // The table is flat: a valid parent is a cell, and cells have no children.
  return parent.isValid() ? 0 : static_cast<int>(rows_.size()) + (new_row_ ? 1 : 0);
}

int TableModel::columnCount(const QModelIndex& parent) const {
  return parent.isValid() ? 0 : static_cast<int>(columns_.size()) + (has_actions() ? 1 : 0);
}

QVariant TableModel::data(const QModelIndex& index, int role) const {
  const auto row = static_cast<std::size_t>(index.row());
  const auto column = static_cast<std::size_t>(index.column());
  // The new row has the index rows_.size(), so it ends here and stays empty even in the column for
  // actions.
  if (row >= rows_.size()) return {};
  if (column == columns_.size()) {
    if (role == ActionsRole) return true;
    return role == Qt::AccessibleTextRole ? QVariant(QString(texts::current().entryActions()))
                                          : QVariant();
  }
  // A row may have fewer cells than there are columns; the missing ones are empty.
  if (column >= rows_[row].cells.size()) return {};
  const TableCell& cell = rows_[row].cells[column];
  if (role == Qt::DisplayRole) return cell.text;
  if (role == CopyableRole) return cell.copyable;
  return {};
}

QVariant TableModel::headerData(int section, Qt::Orientation orientation, int role) const {
  if (orientation != Qt::Horizontal || role != Qt::DisplayRole) return {};
  const auto column = static_cast<std::size_t>(section);
  return column < columns_.size() ? columns_[column].label
                                  : QString(texts::current().entryActions());
}

}  // namespace tables
