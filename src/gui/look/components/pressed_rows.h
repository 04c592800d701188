#pragma once

#include <QAbstractItemView>

namespace components {

// A list or table whose cells a screen reader can press. Qt offers screen readers only to select a
// cell. Neither the pointer nor keys select anything in such a view, so a selection is a press.
template <class View>
class PressedRows : public View {
 protected:
  // Does what a click on the cell does.
  virtual void press_cell(const QModelIndex& index) = 0;

  QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex&,
                                                       const QEvent*) const override {
    return QItemSelectionModel::NoUpdate;
  }
  void selectionChanged(const QItemSelection& selected, const QItemSelection&) override {
    if (selected.isEmpty()) return;
    const QPersistentModelIndex index = selected.indexes().first();
    // The press may delete the view, which Qt still uses at this moment.
    QMetaObject::invokeMethod(
        this,
        [this, index] {
          this->selectionModel()->clearSelection();
          if (index.isValid()) press_cell(index);
        },
        Qt::QueuedConnection);
  }
};

}  // namespace components
