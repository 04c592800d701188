/*
 * Places items in rows that depend on the width, and helps widgets to rearrange themselves.
 * heightForWidth() and setGeometry() run the same arrange() of the subclass, the first without a
 * callback, so the height that is announced fits the places given later. Apart from the layouts,
 * an event filter reports when a widget crosses a width, and another tells when no layout requests
 * are left to deliver.
 */
#include "components/flow.h"

#include <QCoreApplication>
#include <QResizeEvent>
#include <QStyle>
#include <QWidget>
#include <optional>

namespace components {

namespace {

int height_of(const QLayoutItem& item, int width) {
  return item.hasHeightForWidth() ? item.heightForWidth(width) : item.sizeHint().height();
}

class WidthWatch : public QObject {
 public:
  WidthWatch(QWidget* widget, int least_wide, std::function<void(bool)> arrange)
      : QObject(widget), least_wide_(least_wide), arrange_(std::move(arrange)) {
    widget->installEventFilter(this);
    look(widget->width());
  }

  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() == QEvent::Resize) look(static_cast<QResizeEvent*>(event)->size().width());
    return false;
  }

 private:
  void look(int width) {
    const bool is_wide = width >= least_wide_;
    // The state is empty before the first look, so that one calls back in either case. The new
    // state is stored before the call: a resize that the callback causes is compared with it.
    if (std::exchange(is_wide_, is_wide) != is_wide) arrange_(is_wide);
  }

  int least_wide_;
  std::function<void(bool)> arrange_;
  std::optional<bool> is_wide_;
};

}  // namespace

QLayoutItem* Flow::itemAt(int index) const {
  return index >= 0 && index < count() ? items_[static_cast<std::size_t>(index)].get() : nullptr;
}

// The caller owns what it gets. Null past the end is what tells Qt's loops over a layout to stop.
QLayoutItem* Flow::takeAt(int index) {
  if (!itemAt(index)) return nullptr;
  QLayoutItem* taken = items_[static_cast<std::size_t>(index)].release();
  items_.erase(items_.begin() + index);
  return taken;
}

// Hidden widgets count as empty, so they leave neither a hole nor a doubled gap.
std::vector<QLayoutItem*> Flow::shown_items() const {
  std::vector<QLayoutItem*> shown;
  for (const auto& item : items_)
    if (!item->isEmpty()) shown.push_back(item.get());
  return shown;
}

int Flow::heightForWidth(int width) const { return arrange(width, {}); }

QSize Flow::minimumSize() const {
  QSize most;
  for (const QLayoutItem* item : shown_items()) most = most.expandedTo(item->minimumSize());
  return most;
}

void Flow::setGeometry(const QRect& room) {
  QLayout::setGeometry(room);
  const auto direction = parentWidget() ? parentWidget()->layoutDirection() : Qt::LeftToRight;
  arrange(room.width(), [&](QLayoutItem& item, const QRect& place) {
    // arrange() counts from the left and from 0. In a room 300 wide, an item at 0 with a width of
    // 100 lands at 200 when the interface runs from right to left.
    item.setGeometry(QStyle::visualRect(direction, room, place.translated(room.topLeft())));
  });
}

int TileGrid::arrange(int width, const Place& place) const {
  const auto items = shown_items();
  if (items.empty()) return 0;
  // Has to be at least 1, as it divides the width and is the step of the loop.
  const int columns = columns_(width);
  int top = 0;
  for (std::size_t first = 0; first < items.size(); first += static_cast<std::size_t>(columns)) {
    // Rounded from the whole width, so that the last column ends where the others do.
    const auto left = [&](int column) { return column * (width + gap_) / columns; };
    // With a width of 300, a gap of 10 and 3 columns, the columns start at 0, 103 and 206 and are
    // 93, 93 and 94 wide, so the last ends at 300.
    const int in_row = std::min(columns, static_cast<int>(items.size() - first));
    int height = 0;
    for (int i = 0; i < in_row; ++i)
      height = std::max(height, height_of(*items[first + static_cast<std::size_t>(i)],
                                          left(i + 1) - gap_ - left(i)));
    for (int i = 0; place && i < in_row; ++i)
      place(*items[first + static_cast<std::size_t>(i)],
            {left(i), top, left(i + 1) - gap_ - left(i), height});
    top += height + gap_;
  }
  // Takes off the gap that the last row has added below itself.
  return top - gap_;
}

QSize WrapRow::sizeHint() const {
  QSize size(0, 0);
  for (const QLayoutItem* item : shown_items()) {
    const QSize wanted = item->sizeHint();
    size = {size.width() + (size.width() > 0 ? gap_ : 0) + wanted.width(),
            std::max(size.height(), wanted.height())};
  }
  return size;
}

int WrapRow::arrange(int width, const Place& place) const {
  const auto items = shown_items();
  int top = 0;
  for (auto first = items.begin(); first != items.end();) {
    // Starts a gap short, since the first piece adds one too.
    int line_width = -gap_, height = 0;
    auto last = first;
    for (; last != items.end(); ++last) {
      const int wanted = std::min((*last)->sizeHint().width(), width);
      // The first piece of a line is taken in any case, or the outer loop would never get on.
      if (last != first && line_width + gap_ + wanted > width) break;
      line_width += gap_ + wanted;
      height = std::max(height, height_of(**last, wanted));
    }
    const auto gaps = static_cast<int>(last - first) - 1;
    // At a width of 100 with a gap of 10, pieces of 40, 40 and 30 break after the second, at a
    // line width of 90. Spread adds the 10 left over to the one gap, while trailing starts at 10
    // and centred at 5.
    const int more = lines_ == Lines::spread && gaps > 0 ? (width - line_width) / gaps : 0;
    const int start = lines_ == Lines::trailing  ? width - line_width
                      : lines_ == Lines::centred ? (width - line_width) / 2
                                                 : 0;
    for (int left = start; first != last; ++first) {
      const int item_width = std::min((*first)->sizeHint().width(), width);
      const int item_height = height_of(**first, item_width);
      if (place) place(**first, {left, top + (height - item_height) / 2, item_width, item_height});
      left += item_width + gap_ + more;
    }
    top += height + line_gap_;
  }
  return std::max(top - line_gap_, 0);
}

void arrange_by_width(QWidget* widget, int least_wide, std::function<void(bool)> arrange) {
  // The height as well: Qt would want the one that such a width needs.
  widget->setMinimumSize(1, 1);
  // The widget owns the watch. The first callback comes before this returns, so what it arranges
  // must already exist.
  new WidthWatch(widget, least_wide, std::move(arrange));
}

namespace {

class RequestWatch : public QObject {
 public:
  bool eventFilter(QObject*, QEvent* event) override {
    has_seen = has_seen || event->type() == QEvent::LayoutRequest;
    return false;
  }
  bool has_seen = false;
};

void do_layouts() {
  constexpr int most_levels = 50;  // a layout that never comes to rest holds up nobody
  RequestWatch watch;
  qApp->installEventFilter(&watch);
  // Laying out one level may post a request for the next, so this goes on until a round delivers
  // none.
  for (int level = 0; level < most_levels; ++level) {
    watch.has_seen = false;
    QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
    if (!watch.has_seen) break;
  }
}

}  // namespace

void finish_layouts() {
  do_layouts();
  // Qt shows new widgets only after the event in which they were added.
  QMetaObject::invokeMethod(qApp, do_layouts, Qt::QueuedConnection);
}

}  // namespace components
