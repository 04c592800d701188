/*
 * Shows a bubble with an arrow beside a widget while the pointer is over it. A watcher, which is a
 * child of the widget, filters the widget's events: entering creates the bubble, moving or
 * resizing places it again, and leaving or hiding takes it away. The bubble is a window of its own
 * that measures its words once, when it is made. Each placement works in global coordinates, moves
 * the window and then cuts it to its outline.
 */
#include "components/tooltip.h"

#include <QEvent>
#include <QPainterPath>
#include <QPointer>
#include <QScreen>

#include "components/discard.h"
#include "components/layout.h"
#include "components/paint.h"
#include "components/text.h"
#include "components/window_shape.h"
#include "theme/current.h"

namespace components {
namespace {

constexpr int arrow_height = 5;
constexpr int arrow_width = 10;
constexpr int shadow_room = 14;
// Room on each side between the edge of the window and the box: 5 + 14 = 19 pixels. It is the same
// all around, so the arrow fits on whichever side it is.
constexpr int margin = arrow_height + shadow_room;

// The direction from the bubble to its widget.
QPoint out_of(TooltipSide side) {
  switch (side) {
    case TooltipSide::Top:
      return {0, 1};
    case TooltipSide::Bottom:
      return {0, -1};
    case TooltipSide::Left:
      return {1, 0};
    case TooltipSide::Right:
      return {-1, 0};
  }
  return {};
}

class Bubble : public QWidget {
 public:
  Bubble(QWidget* owner, const QString& text, const TooltipPlace& place)
      // Under X11, Qt makes the window of a tooltip a second time unless it is to stay on top, and
      // forgets that it is transparent for input. The bubble would take the pointer from its
      // widget.
      : QWidget(owner, Qt::ToolTip | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint |
                           Qt::WindowStaysOnTopHint | Qt::WindowTransparentForInput),
        side_(place.side) {
    setAttribute(Qt::WA_TranslucentBackground);
    setAttribute(Qt::WA_ShowWithoutActivating);
    auto* words = new Text(text, theme::body13);
    constexpr int side_padding = theme::spacing.space10;
    constexpr int top_padding = theme::spacing.space6;
    // The limit of 320 or 184 pixels is for the whole box, so the padding on both sides comes off
    // before the words are measured.
    const int most = (place.wide ? 320 : 184) - 2 * side_padding;
    // A short text keeps its own width. A longer one gets the limit, and the height that it needs
    // at that width.
    const int width = std::min(words->sizeHint().width(), most);
    words->setFixedSize(width, words->heightForWidth(width));
    setLayout(column({words}));
    layout()->setContentsMargins(margin + side_padding, margin + top_padding, margin + side_padding,
                                 margin + top_padding);
    adjustSize();
  }

  // Moves beside the widget, and back onto the screen where it would leave it.
  void follow(const QWidget& widget, const QPoint& offset) {
    const QRect target(widget.mapToGlobal(QPoint(0, 0)), widget.size());
    // The size of the visible box, without the room for arrow and shadow.
    const QSize box = size() - QSize(2 * margin, 2 * margin);
    const QPoint away = out_of(side_);
    QPoint corner = target.center() - QPoint(box.width() / 2, box.height() / 2) + offset;
    // Starts from the box centred on the widget. Half of both sizes brings the two edge to edge,
    // and the arrow's height keeps them apart. On the top side `away` is (0, 1), so only y
    // changes: a widget 20 high and a box 30 high give 25 + 5 = 30 pixels upwards.
    corner.rx() -= away.x() * ((target.width() + box.width()) / 2 + arrow_height);
    corner.ry() -= away.y() * ((target.height() + box.height()) / 2 + arrow_height);
    const QRect screen = widget.screen()->availableGeometry();
    // std::clamp needs an upper bound that is not below the lower one. The inner maximum ensures
    // this when the box is wider than the screen; the box then starts at the left edge.
    const int left = std::clamp(corner.x(), screen.left(),
                                std::max(screen.left(), screen.right() - box.width()));
    arrow_shift_ = corner.x() - left;
    // `corner` is that of the box; the window begins `margin` pixels before it.
    move(left - margin, corner.y() - margin);
    // border() reads `arrow_shift_` and the size, so both must be set before the mask is made.
    setMask(mask_to(border(), size()));
    update();
  }

 private:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const auto& colors = theme::colors();
    paint_ground(painter, *this, colors.fill.neutral);
    paint_shadow(painter, box(), theme::radius().base, {colors.fill.shadow, 4, 10});
    painter.setPen(QPen(QColor(colors.fill.neutral), 1));
    painter.setBrush(QColor(colors.bg.base));
    painter.drawPath(border());
  }

  QRectF box() const {
    // The half pixel puts the middle of the one pixel wide pen on the middle of the pixels, so
    // that straight edges stay sharp.
    return QRectF(rect()).adjusted(margin + 0.5, margin + 0.5, -margin - 0.5, -margin - 0.5);
  }
  QPainterPath border() const {
    const double radius = theme::radius().base;
    QPainterPath bubble;
    bubble.addRoundedRect(box(), radius, radius);
    // United into one outline, the border runs around the arrow and draws no line between it and
    // the box.
    return bubble.united(arrow(box())).simplified();
  }

  QPainterPath arrow(const QRectF& box) const {
    const QPointF out = out_of(side_);
    const QPointF along(out.y(), out.x());
    const QPointF edge = box.center() + QPointF(out.x() * box.width(), out.y() * box.height()) / 2 +
                         along * arrow_shift_;
    constexpr double half = arrow_width / 2.0;
    QPainterPath path;
    // The tip lies 5 pixels outside the edge, and the base reaches 5 pixels to each side. The tip
    // is repeated to close the path.
    path.addPolygon({QPointF(edge + out * arrow_height), edge + along * half, edge - along * half,
                     QPointF(edge + out * arrow_height)});
    return path;
  }

  TooltipSide side_;
  double arrow_shift_ = 0;
};

// Watches one widget, whose child it is.
class Tooltip : public QObject {
 public:
  Tooltip(QWidget* widget, QString text, const TooltipPlace& place)
      : QObject(widget), widget_(widget), text_(std::move(text)), place_(place) {
    widget->installEventFilter(this);
    // A pointer that is already over the widget causes no Enter event, so the bubble has to be
    // shown here.
    if (widget->underMouse() && widget->isVisible()) show();
  }
  // The bubble is a child of the window and would outlive this object. Where the window has
  // already deleted it, the QPointer is null and nothing happens.
  ~Tooltip() override { delete bubble_; }

  bool eventFilter(QObject*, QEvent* event) override {
    switch (event->type()) {
      case QEvent::Enter:
        show();
        break;
      case QEvent::Leave:
        delete bubble_;
        break;
      case QEvent::Hide:
        // The window may be hiding all its children, of which the bubble is one.
        discard(bubble_);
        // Forgotten at once, so that the next Enter makes a new bubble.
        bubble_ = nullptr;
        break;
      case QEvent::Move:
      case QEvent::Resize:
        if (bubble_) bubble_->follow(*widget_, place_.offset);
        break;
      default:
        break;
    }
    // The event is only watched: the widget still gets it.
    return false;
  }

 private:
  void show() {
    if (bubble_) return;
    QString words = text_;
    // Without a text of its own the bubble takes that of the widget. Whether it is cut is asked
    // each time, as it can change with the widget's width.
    if (const auto* cut = dynamic_cast<const Text*>(widget_); cut && words.isEmpty()) {
      if (!cut->is_cut()) return;
      words = cut->text();
    }
    bubble_ = new Bubble(widget_->window(), words, place_);
    bubble_->follow(*widget_, place_.offset);
    bubble_->show();
  }

  QWidget* widget_;
  QString text_;  // none for that of the widget
  TooltipPlace place_;
  QPointer<Bubble> bubble_;
};

}  // namespace

void set_tooltip(QWidget* widget, const QString& text, const TooltipPlace& place) {
  for (QObject* child : widget->children()) {
    if (auto* old = dynamic_cast<Tooltip*>(child)) {
      // The loop must end after this, because deleting the child changes the list that it walks.
      delete old;
      break;
    }
  }
  // Where the name already says the text, a description would make screen readers say it twice.
  if (widget->accessibleName() != text) widget->setAccessibleDescription(text);
  // The widget owns the new object as its parent, so nothing has to keep the pointer.
  if (!text.isEmpty()) new Tooltip(widget, text, place);
}

void show_whole_under_pointer(Text* text) { new Tooltip(text, {}, {.wide = true}); }

}  // namespace components
