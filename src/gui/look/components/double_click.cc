#include "components/double_click.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPointer>
#include <QWidget>
#include <QWindow>

namespace components {
namespace {

class DoubleClickGuard : public QObject {
 public:
  using QObject::QObject;

  // Qt tells a window of each press, and then the widget under the pointer, to which it also gives
  // the keyboard. So a second press is withheld from the window, while its release reaches the
  // window, which has to know of it, but not the widget.
  bool eventFilter(QObject* object, QEvent* event) override {
    // A press that a widget ignores is offered to all its parents, but is spontaneous only once.
    const bool reaches_widget = object->isWidgetType() && event->spontaneous();
    switch (event->type()) {
      case QEvent::MouseButtonPress:
        if (reaches_widget)
          remember(*static_cast<QWidget*>(object), *static_cast<QMouseEvent*>(event));
        return false;
      case QEvent::MouseButtonDblClick:
        if (!object->isWindowType()) return false;
        is_withheld_ = !is_meant(*static_cast<QWindow*>(object), *static_cast<QMouseEvent*>(event));
        return is_withheld_;
      case QEvent::MouseButtonRelease:
        return reaches_widget && std::exchange(is_withheld_, false);
      default:
        return false;
    }
  }

 private:
  // A press beside an open list or menu only closes that. Whatever is there gets the second as its
  // first.
  void remember(QWidget& widget, const QMouseEvent& press) {
    is_withheld_ = false;
    const bool is_beside =
        widget.windowType() == Qt::Popup && !widget.rect().contains(press.position().toPoint());
    first_ = is_beside ? std::nullopt : std::optional<QPointer<QWidget>>(&widget);
  }

  bool is_meant(QWindow& window, const QMouseEvent& press) const {
    if (!first_) return true;
    // As Qt looks for the widget: an open list or menu gets all presses.
    QWidget* top = QApplication::activePopupWidget();
    if (!top) top = QWidget::find(window.winId());
    if (!top) return true;
    QWidget* child = top->childAt(top->mapFromGlobal(press.globalPosition().toPoint()));
    return *first_ == (child ? child : top);
  }

  std::optional<QPointer<QWidget>> first_;  // null when the widget is gone
  bool is_withheld_ = false;                // until the button is released
};

}  // namespace

void install_double_click_guard(QApplication& application) {
  application.installEventFilter(new DoubleClickGuard(&application));
}

}  // namespace components
