#include "components/focus_ring.h"

#include <QAbstractScrollArea>
#include <QApplication>
#include <QFocusEvent>
#include <QPointer>
#include <QScrollArea>

#include "components/paint.h"
#include "theme/current.h"

namespace components {
namespace {

constexpr int gap = 4;  // from the control's edge to the ring's outer edge
constexpr double line = 2;

class Ring : public QWidget {
 public:
  // The ring lies on whatever clips the control: the page that scrolls, or the window.
  explicit Ring(QWidget* control) : QWidget(surface_of(control)), control_(control) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
    follow();
    show();
  }

  void follow() {
    const bool seen = control_ && control_->isVisibleTo(parentWidget());
    setVisible(seen);
    if (!seen) return;
    const QRect place(control_->mapTo(parentWidget(), QPoint(0, 0)), control_->size());
    setGeometry(place.adjusted(-gap, -gap, gap, gap));
    raise();
  }

  // Whether this object's moving moves the control.
  bool carries(const QObject* object) const {
    return control_ &&
           (object == control_ || (object != parentWidget() && object->isWidgetType() &&
                                   static_cast<const QWidget*>(object)->isAncestorOf(control_)));
  }

 private:
  static QWidget* surface_of(QWidget* control) {
    for (QWidget* widget = control->parentWidget(); widget; widget = widget->parentWidget()) {
      if (widget->isWindow()) return widget;
      auto* area = qobject_cast<QAbstractScrollArea*>(widget->parentWidget());
      if (area && area->viewport() == widget) return widget;
    }
    return control;
  }

  void paintEvent(QPaintEvent*) override {
    const auto* shape = dynamic_cast<const HasFocusRing*>(control_.data());
    if (!shape) return;
    QPainter painter(this);
    paint_box(painter, rect(),
              {.border = focus_ring_color(),
               .border_width = line,
               .radius = shape->corner_radius() + gap});
  }

  QPointer<QWidget> control_;
};

class FocusFollower : public QObject {
 public:
  using QObject::QObject;

  bool eventFilter(QObject* object, QEvent* event) override {
    switch (event->type()) {
      case QEvent::FocusIn:
        if (object->isWidgetType())
          focus_came(static_cast<QWidget*>(object), static_cast<QFocusEvent*>(event)->reason());
        break;
      case QEvent::FocusOut:
        if (ring_ && ring_->carries(object)) delete ring_;
        break;
      case QEvent::Move:
      case QEvent::Resize:
      case QEvent::Show:
      case QEvent::Hide:
        if (ring_ && ring_->carries(object)) ring_->follow();
        break;
      case QEvent::KeyPress:
        keys_used_last_ = true;
        break;
      case QEvent::MouseButtonPress:
        keys_used_last_ = false;
        delete ring_;
        break;
      default:
        break;
    }
    return false;
  }

 private:
  // The reason alone does not tell whether keys are used: Qt also reports the Tab key when a
  // clicked button is disabled and the focus moves on.
  void focus_came(QWidget* widget, Qt::FocusReason reason) {
    delete ring_;
    if (!keys_used_last_) return;
    if (reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason) scroll_to(*widget);
    if (dynamic_cast<HasFocusRing*>(widget)) ring_ = new Ring(widget);
  }

  // Qt scrolls a page when Tab leads on within it, but not when Tab comes from outside.
  static void scroll_to(QWidget& control) {
    for (QWidget* around = control.parentWidget(); around; around = around->parentWidget())
      if (auto* area = qobject_cast<QScrollArea*>(around)) area->ensureWidgetVisible(&control);
  }

  bool keys_used_last_ = false;
  QPointer<Ring> ring_;  // goes with the window in which it is
};

}  // namespace

theme::Color focus_ring_color() {
  const auto& colors = theme::colors();
  return colors.legible(colors.ring.focus.with_alpha(1), colors.bg.base);
}

void install_focus_ring(QApplication& application) {
  application.installEventFilter(new FocusFollower(&application));
}

}  // namespace components
