/*
 * Shows the model's rows in a table whose header and cells are painted here, and turns pointer and
 * keys into two acts: copying a text and opening a row's menu. Pointer moves set `pointed_`, and a
 * copy sets `copied_` for a while; the delegate reads both when it paints, so a change of either
 * repaints the viewport. `copy_button` gives painting and clicks the same place for the icon. The
 * last column takes the width that the others leave, and the header's height follows from the
 * column widths.
 */
#include "tables/rows_view.h"

#include <QApplication>
#include <QClipboard>
#include <QHeaderView>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>
#include <QStyledItemDelegate>

#include "artwork/icon.h"
#include "components/draw_text.h"
#include "components/focus_ring.h"
#include "components/paint.h"
#include "components/style.h"
#include "texts/localizations.h"
#include "theme/current.h"

namespace tables {
namespace {

constexpr int least_thumb = 200;
constexpr int copied_ms = 2000;
constexpr theme::TextStyle header_text = theme::bold12.weighing(600);

class Header : public QHeaderView {
 public:
  explicit Header(QWidget* parent) : QHeaderView(Qt::Horizontal, parent) {
    setSectionResizeMode(Fixed);
    setFixedHeight(RowsView::header_height);
    setMinimumSectionSize(0);
    setHighlightSections(false);
    viewport()->setAutoFillBackground(false);  // it would not fade with a dialog
  }

 protected:
  void paintSection(QPainter* painter, const QRect& section, int number) const override {
    const auto& colors = theme::colors();
    painter->fillRect(section, QColor(colors.bg.raised));
    components::paint_line(*painter, QRect(section.left(), section.bottom(), section.width(), 1),
                           colors.border.base);
    const auto& table = static_cast<const TableModel&>(*model());
    if (number >= std::ssize(table.columns())) return;  // the actions need no heading
    const QRect box = section.adjusted(RowsView::side_padding, 0, -RowsView::side_padding, -1);
    const QString& label = table.columns()[static_cast<std::size_t>(number)].label;
    painter->setFont(header_text.font());
    painter->setPen(QColor(colors.text.strong));
    painter->setLayoutDirection(components::direction_of(label, layoutDirection()));
    // The side follows the layout and not the label: `visualAlignment` returns an absolute side,
    // which the painter's direction, taken from the words, does not turn round again.
    const auto side = QStyle::visualAlignment(layoutDirection(), Qt::AlignLeft);
    painter->drawText(box, static_cast<int>(side) | Qt::AlignVCenter | Qt::TextWordWrap, label);
  }
};

bool has_actions(const QModelIndex& index) { return index.data(TableModel::ActionsRole).toBool(); }
bool is_copyable(const QModelIndex& index) { return index.data(TableModel::CopyableRole).toBool(); }

}  // namespace

class RowsView::Cells : public QStyledItemDelegate {
 public:
  explicit Cells(RowsView* view) : QStyledItemDelegate(view), view_(view) {}

  void paint(QPainter* painter, const QStyleOptionViewItem& option,
             const QModelIndex& index) const override {
    const auto& colors = theme::colors();
    const QRect cell = option.rect;
    painter->save();
    if (view_->pointed_.isValid() && index.row() == view_->pointed_.row()) {
      painter->fillRect(cell, QColor(colors.bg.hover));
    }
    // Under the last row lies the line of the frame.
    if (index.row() + 1 < view_->model_.rowCount()) {
      components::paint_line(*painter, QRect(cell.left(), cell.bottom(), cell.width(), 1),
                             colors.border.base);
    }
    if (view_->hasFocus() && index == view_->currentIndex()) {
      // The bottom gives way by one pixel more than the other sides, for the line below the row.
      components::paint_box(*painter, cell.adjusted(2, 2, -2, -3),
                            {.border = components::focus_ring_color(),
                             .border_width = 2,
                             .radius = theme::radius().sm});
    }
    if (has_actions(index)) {
      const QRect above_line = cell.adjusted(0, 0, 0, -1);
      const QRect middle =
          QStyle::alignedRect(view_->layoutDirection(), Qt::AlignCenter,
                              {artwork::icon_base, artwork::icon_base}, above_line);
      artwork::paint(*painter, artwork::Icon::More1Solid, middle, colors.text.primary);
    } else {
      paint_text(*painter, index, cell);
    }
    painter->restore();
  }

 private:
  void paint_text(QPainter& painter, const QModelIndex& index, const QRect& cell) const {
    const auto& colors = theme::colors();
    QRect box = cell.adjusted(side_padding, 0, -side_padding, -1);
    if (view_->shows_copy(index)) {
      const bool copied = view_->copied_ == index;
      const QRect button = view_->copy_button(index);
      artwork::paint(painter,
                     copied ? artwork::Icon::OkCheckOutline : artwork::Icon::CopyDuplicateOutline,
                     button, colors.text.primary);
      // The text ends before the icon, on the side where `copy_button` puts it, so it has less
      // room while the icon shows.
      if (view_->layoutDirection() == Qt::LeftToRight) {
        box.setRight(button.left() - theme::spacing.space4);
      } else {
        box.setLeft(button.right() + theme::spacing.space4);
      }
    }
    // A text that can be copied is an address or a name, so it is monospaced.
    components::draw_line(painter, box, index.data().toString(),
                          is_copyable(index) ? theme::monospace13 : theme::body14,
                          colors.text.primary, view_->layoutDirection());
  }

  RowsView* view_;
};

RowsView::RowsView(TableModel& model) : model_(model) {
  setModel(&model);
  setHorizontalHeader(new Header(this));
  verticalHeader()->hide();
  verticalHeader()->setMinimumSectionSize(0);
  verticalHeader()->setDefaultSectionSize(row_height);
  setFrameShape(NoFrame);
  setShowGrid(false);
  // Without tracking, moves would arrive only while a button is held, and `pointed_` would not
  // follow the pointer.
  setMouseTracking(true);
  setSelectionMode(SingleSelection);  // which screen readers use, and nobody else
  setEditTriggers(NoEditTriggers);
  setTabKeyNavigation(false);
  // A row made high by `Table::set_row_room` can be scrolled through bit by bit instead of being
  // jumped over.
  setVerticalScrollMode(ScrollPerPixel);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  verticalScrollBar()->setProperty(components::least_thumb_property, least_thumb);
  viewport()->setAutoFillBackground(false);
  // The view does not take ownership of a delegate; this one is freed as the view's child.
  setItemDelegate(new Cells(this));
}

int RowsView::fit_header() {
  // The last column needs its width first, because widths decide where the words wrap.
  fit_last_column();
  const QFontMetrics metrics(header_text.font());
  int lines = 1;
  for (std::size_t i = 0; i < model_.columns().size(); ++i) {
    const QRect room(0, 0, columnWidth(static_cast<int>(i)) - 2 * side_padding, QWIDGETSIZE_MAX);
    const QRect words = metrics.boundingRect(room, Qt::TextWordWrap, model_.columns()[i].label);
    // Counts lines by height: with a font 15 pixels high, words that wrap to 30 give 2, and the
    // header grows by one line height. A column no wider than its padding has no room to measure
    // in and is left out.
    if (room.width() > 0) lines = std::max(lines, words.height() / metrics.height());
  }
  const int height = header_height + (lines - 1) * header_text.line_height;
  horizontalHeader()->setFixedHeight(height);
  updateGeometries();
  return height;
}

void RowsView::fit_last_column() {
  const int last = model_.columnCount() - 1;
  // In a viewport 398 wide, a last column that starts at 350 gets 48; a scroll bar 10 wide takes
  // its 10 from this column alone.
  setColumnWidth(last, viewport()->width() - horizontalHeader()->sectionPosition(last));
}

void RowsView::resizeEvent(QResizeEvent* event) {
  QTableView::resizeEvent(event);
  fit_last_column();
}

void RowsView::ensure_current_cell() {
  if (!currentIndex().isValid()) setCurrentIndex(model_.index(rowAt(0), 0));
}

void RowsView::show_row(int row) {
  // The scroll bar would learn of a new row or height only after this event.
  executeDelayedItemsLayout();
  updateGeometries();
  scrollTo(model_.index(row, 0));
}

void RowsView::paintEvent(QPaintEvent* event) {
  QTableView::paintEvent(event);
  if (model_.rowCount() > 0) return;
  QPainter painter(viewport());
  // `Table` keeps room for one row even when there are none, and the words go there, centred in
  // the first column.
  const QRect first_cell(columnViewportPosition(0), 0, columnWidth(0), row_height - 1);
  components::draw_line(painter, first_cell, texts::current().noEntries(), theme::body14,
                        theme::colors().text.secondary, layoutDirection(), Qt::AlignHCenter);
}

void RowsView::mouseMoveEvent(QMouseEvent* event) {
  point_at(indexAt(event->pos()));
  QTableView::mouseMoveEvent(event);
}

void RowsView::leaveEvent(QEvent* event) {
  point_at({});
  QTableView::leaveEvent(event);
}

void RowsView::mouseReleaseEvent(QMouseEvent* event) {
  const QModelIndex index = indexAt(event->pos());
  QTableView::mouseReleaseEvent(event);
  if (event->button() == Qt::LeftButton && index.isValid()) press(index, event->pos());
}

void RowsView::wheelEvent(QWheelEvent* event) {
  // Where all rows fit, the maximum is 0 and the base class's answer to the event stands.
  QTableView::wheelEvent(event);
  // At its end it does not begin to scroll the page around it.
  if (verticalScrollBar()->maximum() > 0) event->accept();
}

void RowsView::keyPressEvent(QKeyEvent* event) {
  switch (event->key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
    case Qt::Key_Space:
    case Qt::Key_Menu:
      // Opens the menu from whichever column is current. The key goes no further even without a
      // current cell, so Space does not reach the selection of the base class.
      if (currentIndex().isValid()) open_actions(currentIndex().row());
      return;
    default:
      // Copies from any column, not just those with an icon; a cell without text, or no cell at
      // all, ends in `copy` with nothing done.
      if (event->matches(QKeySequence::Copy)) return copy(currentIndex());
      QTableView::keyPressEvent(event);
  }
}

// A click makes the cell under the pointer the current one.
void RowsView::focusInEvent(QFocusEvent* event) {
  QTableView::focusInEvent(event);
  if (event->reason() != Qt::MouseFocusReason) ensure_current_cell();
}

void RowsView::timerEvent(QTimerEvent* event) {
  // The base class runs timers of its own on this object, so their events go on to it. This one
  // would repeat until stopped.
  if (event->timerId() != copied_time_.timerId()) return QTableView::timerEvent(event);
  copied_time_.stop();
  copied_ = QModelIndex();
  viewport()->update();
}

bool RowsView::shows_copy(const QModelIndex& index) const {
  return is_copyable(index) && (pointed_ == index || copied_ == index);
}

QRect RowsView::copy_button(const QModelIndex& index) const {
  const QRect cell = visualRect(index).adjusted(side_padding, 0, -side_padding, -1);
  const int side = artwork::icon_sm;
  // The right edge is part of a `QRect`: in a cell from 12 to 111, an icon of 16 starts at 111 + 1
  // - 16 = 96 and ends on 111. In right-to-left layouts it is mirrored within the cell and starts
  // at 12.
  const QRect button(cell.right() + 1 - side, cell.center().y() + 1 - side / 2, side, side);
  return QStyle::visualRect(layoutDirection(), cell, button);
}

void RowsView::point_at(const QModelIndex& index) {
  // Moves within one cell end here; otherwise each of them would repaint the viewport.
  if (pointed_ == index) return;
  pointed_ = index;
  viewport()->setCursor(has_actions(index) || is_copyable(index) ? Qt::PointingHandCursor
                                                                 : Qt::ArrowCursor);
  viewport()->update();
}

void RowsView::press(const QModelIndex& index, QPoint place) {
  if (has_actions(index)) return open_actions(index.row());
  constexpr int slack = 6;  // around the small icon
  // An icon from 96 to 111 answers from 90 to 117. Elsewhere in the cell a click copies nothing.
  if (shows_copy(index) &&
      copy_button(index).adjusted(-slack, -slack, slack, slack).contains(place))
    copy(index);
}

void RowsView::press_cell(const QModelIndex& index) {
  if (has_actions(index)) return open_actions(index.row());
  // No place is known here, so the whole cell counts, not just the icon.
  if (is_copyable(index)) copy(index);
}

void RowsView::copy(const QModelIndex& index) {
  const QString text = index.data().toString();
  if (text.isEmpty()) return;
  QApplication::clipboard()->setText(text);
  copied_ = index;
  // A second copy starts the time anew, so its mark gets the full two seconds.
  copied_time_.start(copied_ms, this);
  viewport()->update();
}

void RowsView::open_actions(int row) {
  // Nothing happens without a callback, nor for a row beyond the model's entries.
  if (!actions_ || row >= std::ssize(model_.rows())) return;
  const QRect cell = visualRect(model_.index(row, model_.columnCount() - 1));
  actions_(row, viewport()->mapToGlobal(layoutDirection() == Qt::LeftToRight ? cell.bottomRight()
                                                                             : cell.bottomLeft()));
}

}  // namespace tables
