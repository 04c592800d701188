#pragma once

#include "tables/rows_view.h"

namespace tables {

// A table in a frame with round corners. It is as high as its rows, up to a limit; beyond that they
// scroll. Users drag the boundaries of columns in the header. The arrow keys move from cell to
// cell, and Ctrl+C copies one.
class Table : public QWidget {
 public:
  enum class RowMenu { No, Yes };  // a last column with a button for each row's menu
  explicit Table(std::vector<TableColumn> columns, RowMenu menu = RowMenu::No,
                 QWidget* parent = nullptr);

  void set_rows(std::vector<TableRow> rows);
  void set_most_height(int height);
  // Called with a row and the place on the screen where its menu belongs.
  void on_actions(RowsView::Actions callback) { view_->on_actions(std::move(callback)); }

  TableModel& model() { return *model_; }
  RowsView& view() { return *view_; }
  // Makes room for what lies over a row in place of its cells; 0 gives the row its usual height.
  void set_row_room(int row, int height);
  void fit();

  // From the left edge, or the right one in right-to-left languages.
  int boundary_after(int column) const;
  QSize sizeHint() const override;
  QSize minimumSizeHint() const override { return {120, sizeHint().height()}; }

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private:
  class Handle;
  class Frame;

  void lay_out();
  void use_widths();
  int rows_height() const;

  TableModel* model_;
  RowsView* view_;
  Frame* frame_;
  std::vector<Handle*> handles_;
  int most_height_ = 280;
  int header_height_ = RowsView::header_height;
  std::vector<double> widths_;   // of the columns with text
  double width_of_widths_ = -1;  // the table's, for which they were shared
};

}  // namespace tables
