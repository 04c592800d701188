/*
 * Keeps a table's column widths and its height. Widths live as fractions in `widths_`, shared out
 * again when the inner width changes and shifted when a handle is dragged; `use_widths` then
 * passes them to the view as whole pixels, fits the header and places the handles. Heights go the
 * other way: rows and header give `sizeHint`, and `updateGeometry` tells the surrounding layout to
 * ask for it. A frame over the view draws lines and corners.
 */
#include "tables/table.h"

#include <QHeaderView>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>
#include <QScrollBar>
#include <numeric>

#include "components/paint.h"
#include "theme/current.h"

namespace tables {

using components::paint_box;
using components::paint_line;

namespace {

constexpr int actions_width = 48;
constexpr int edge = 1;
constexpr int handle_width = 8;

}  // namespace

// Paints over cells and header: the lines between columns, the border, and the round corners.
class Table::Frame : public QWidget {
 public:
  explicit Frame(Table* table) : QWidget(table), table_(table) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
  }

 protected:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    const auto& colors = theme::colors();
    const int columns = static_cast<int>(table_->widths_.size());
    painter.setClipRegion(area_of_cells());
    // No line stands before the actions.
    for (int column = 0; column + 1 < columns; ++column) {
      const int at = table_->boundary_after(column);
      // The line is itself one pixel wide: in a table 400 wide, 151 is mirrored to 400 - 1 - 151 =
      // 248, which leaves 151 pixels to its right.
      const int x = layoutDirection() == Qt::LeftToRight ? at : width() - 1 - at;
      paint_line(painter, QRectF(x, edge, 1, height() - 2 * edge), colors.border.base);
    }
    painter.setClipping(false);
    const double radius = theme::radius().md;
    QPainterPath corners;
    corners.addRect(rect());
    QPainterPath inside;
    inside.addRoundedRect(rect(), radius, radius);
    painter.setRenderHint(QPainter::Antialiasing);
    // The view's corners are square; filling what lies outside the round ones hides them.
    painter.fillPath(corners.subtracted(inside), QColor(colors.bg.base));
    paint_box(painter, rect(), {.border = colors.border.base, .radius = radius});
  }

 private:
  // All but what lies across the columns: the buttons of an editor, below its fields.
  QRegion area_of_cells() const {
    const RowsView& view = *table_->view_;
    const int top = view.viewport()->mapTo(table_, QPoint(0, 0)).y();
    QRegion cells(rect());
    for (int row = 0; row < table_->model_->rowCount(); ++row) {
      const int beyond = view.rowHeight(row) - RowsView::row_height;
      if (beyond <= 0) continue;
      const int begin = top + view.rowViewportPosition(row) + RowsView::row_height;
      // Only what is below the header counts. With `top` at 40, `begin` at 20 and 70 pixels
      // beyond, the cut starts at 40 and is 70 - 20 = 50 high. Once the row has scrolled past
      // entirely, the height is no longer positive and the empty rectangle cuts nothing.
      cells -= QRect(0, std::max(begin, top), width(), beyond - std::max(top - begin, 0));
    }
    return cells;
  }

  Table* table_;
};

// The edge of a column in the header, which can be dragged.
class Table::Handle : public QWidget {
 public:
  Handle(Table* table, std::size_t column) : QWidget(table), table_(table), column_(column) {
    setCursor(Qt::SplitHCursor);
    setAttribute(Qt::WA_Hover);
  }

 protected:
  void paintEvent(QPaintEvent*) override {
    if (!underMouse() && !dragged_from_) return;
    QPainter painter(this);
    paint_box(painter, QRectF(width() / 2.0 - 1, 0, 2, height()),
              {.fill = theme::colors().border.brand, .radius = 1});
  }
  // Measured on the screen, because the handle itself moves during the drag and its own
  // coordinates with it.
  void mousePressEvent(QMouseEvent* event) override { dragged_from_ = event->globalPosition().x(); }
  void mouseMoveEvent(QMouseEvent* event) override {
    if (!dragged_from_) return;
    const double x = event->globalPosition().x();
    const double distance =
        layoutDirection() == Qt::LeftToRight ? x - *dragged_from_ : *dragged_from_ - x;
    // Each move counts from the one before: pressed at 500, then moved to 510 and 515, it gives 10
    // and 5.
    dragged_from_ = x;
    std::vector<double> least;
    for (const auto& column : table_->model_->columns())
      least.push_back(column.least_width.value_or(usual_least_width));
    move_boundary(table_->widths_, least, column_, distance);
    table_->use_widths();
  }
  void mouseReleaseEvent(QMouseEvent*) override {
    dragged_from_.reset();
    update();
  }

 private:
  Table* table_;
  std::size_t column_;
  std::optional<double> dragged_from_;
};

Table::Table(std::vector<TableColumn> columns, RowMenu menu, QWidget* parent)
    : QWidget(parent),
      model_(new TableModel(std::move(columns), menu == RowMenu::Yes)),
      view_(new RowsView(*model_)),
      frame_(new Frame(this)) {
  model_->setParent(this);
  view_->setParent(this);
  const auto& all = model_->columns();
  // The last column with text has no boundary to another one, so it gets no handle.
  for (std::size_t column = 0; column + 1 < all.size(); ++column) {
    if (all[column].resizable) handles_.push_back(new Handle(this, column));
  }
  setFocusProxy(view_);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void Table::set_rows(std::vector<TableRow> rows) {
  if (rows == model_->rows()) return;
  // Both are read before the rows are replaced; afterwards only the numbers of row and column are
  // used. A current row 4 becomes row 2 when three rows remain.
  const int scrolled = view_->verticalScrollBar()->value();
  const QModelIndex current = view_->currentIndex();
  model_->set_rows(std::move(rows));
  fit();
  view_->verticalScrollBar()->setValue(scrolled);
  view_->setCurrentIndex(
      model_->index(std::min(current.row(), model_->rowCount() - 1), current.column()));
  if (view_->hasFocus()) view_->ensure_current_cell();  // the first entry came after the keyboard
}

void Table::set_most_height(int height) {
  most_height_ = height;
  fit();
}

void Table::set_row_room(int row, int height) {
  view_->setRowHeight(row, height > 0 ? height : RowsView::row_height);
  fit();
}

void Table::fit() {
  updateGeometry();
  view_->viewport()->update();
}

int Table::rows_height() const {
  // With rows 30 high and a limit of 280, no rows give 30, where the view writes that it is empty;
  // five give 150 and twelve give 280.
  return std::min(std::max(view_->verticalHeader()->length(), RowsView::row_height), most_height_);
}

QSize Table::sizeHint() const { return {400, header_height_ + rows_height() + 2 * edge}; }

void Table::resizeEvent(QResizeEvent*) { lay_out(); }

void Table::lay_out() {
  view_->setGeometry(rect().adjusted(edge, edge, -edge, -edge));
  frame_->setGeometry(rect());
  frame_->raise();
  const double inner = width() - 2 * edge - (model_->has_actions() ? actions_width : 0);
  // A change of height alone keeps the widths that the user has dragged; a new width shares them
  // out afresh.
  if (std::exchange(width_of_widths_, inner) == inner) return;
  widths_ = share_width(model_->columns(), inner);
  use_widths();
}

void Table::use_widths() {
  // On whole pixels, so that no gap opens between columns.
  for (int column = 0; column < static_cast<int>(widths_.size()); ++column) {
    const int start = column == 0 ? edge : boundary_after(column - 1);
    // Each width is the difference of two rounded boundaries: 100.4, 100.4 and 149.2 become 100,
    // 101 and 149, still 350 in sum.
    view_->setColumnWidth(column, boundary_after(column) - start);
  }
  if (model_->has_actions()) view_->setColumnWidth(static_cast<int>(widths_.size()), actions_width);
  const int header_height = view_->fit_header();
  if (std::exchange(header_height_, header_height) != header_height) updateGeometry();
  std::size_t column = 0;
  // `handles_` follows the order of the resizable columns, so `column` only has to move forward.
  for (Handle* handle : handles_) {
    while (!model_->columns()[column].resizable) ++column;
    const int at = boundary_after(static_cast<int>(column++));
    const int x = layoutDirection() == Qt::LeftToRight ? at : width() - at;
    handle->setGeometry(x - handle_width / 2, edge, handle_width, header_height - 1);
    handle->raise();
  }
  frame_->update();
}

int Table::boundary_after(int column) const {
  // Before the first layout there are no widths, and the boundary is at `edge`.
  const auto counted =
      std::min<std::ptrdiff_t>(column + 1, std::ssize(widths_));  // none before the first layout
  return edge + static_cast<int>(
                    std::lround(std::accumulate(widths_.begin(), widths_.begin() + counted, 0.0)));
}

}  // namespace tables
