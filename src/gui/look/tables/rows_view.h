#pragma once

#include <QBasicTimer>
#include <QPersistentModelIndex>
#include <QTableView>
#include <functional>

#include "components/pressed_rows.h"
#include "tables/table_model.h"
#include "theme/layout_tokens.h"
#include "theme/text_style.h"

namespace tables {

// The header and the rows inside a `Table`'s frame. It draws the cells and answers pointer and
// keys.
class RowsView : public components::PressedRows<QTableView> {
 public:
  static constexpr int side_padding = theme::spacing.space12;
  static constexpr int top_padding = theme::spacing.space8;
  static constexpr int row_height =
      theme::body14.line_height + 2 * top_padding + 1;  // with the line below
  static constexpr int header_height =
      theme::bold12.line_height + 2 * top_padding + 1;  // of one line

  explicit RowsView(TableModel& model);

  // Gives the header as many lines as its words need in their columns, and returns its height.
  int fit_header();
  // For the keyboard, which can do nothing without one. Takes the first cell in sight.
  void ensure_current_cell();
  // Scrolls until all of the row can be seen, or its top where it is too high.
  void show_row(int row);

  // Called with a row and the place on the screen where its menu belongs.
  using Actions = std::function<void(int row, QPoint below)>;
  void on_actions(Actions callback) { actions_ = std::move(callback); }

 protected:
  void resizeEvent(QResizeEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void leaveEvent(QEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  void focusInEvent(QFocusEvent* event) override;
  void timerEvent(QTimerEvent* event) override;
  void press_cell(const QModelIndex& index) override;

 private:
  class Cells;

  // Ends it at the scroll bar, if there is one: nothing is left to scroll sideways.
  void fit_last_column();
  bool shows_copy(const QModelIndex& index) const;
  QRect copy_button(const QModelIndex& index) const;
  void point_at(const QModelIndex& index);
  void press(const QModelIndex& index, QPoint place);
  void copy(const QModelIndex& index);
  void open_actions(int row);

  TableModel& model_;
  Actions actions_;
  QPersistentModelIndex pointed_;  // the cell under the pointer
  QPersistentModelIndex copied_;   // shows a check mark for a while
  QBasicTimer copied_time_;
};

}  // namespace tables
