/*
 * Slides a drawer over a page and fades a veil in with it. One animated value drives both: place()
 * turns it into the drawer's position, paintEvent() into the veil's opacity. take() must come
 * before open(), which searches the drawer for buttons. while_open_ marks the open state and also
 * owns the button connections. close() only starts the way back; end() restores the page once that
 * has finished, or at once from release().
 */
#include "screens/slide_in.h"

#include <QAbstractButton>
#include <QKeyEvent>
#include <QPainter>

#include "components/keep_focus.h"
#include "theme/current.h"

namespace screens {

namespace {

constexpr int slide_ms = 250;

}  // namespace

SlideIn::SlideIn(QWidget* parent, QWidget* page) : QWidget(parent), page_(page) {
  hide();
  // No layout holds this widget, so it watches the parent's resizes to keep covering it.
  parent->installEventFilter(this);
  position_.setDuration(slide_ms);
  position_.setStartValue(0.0);
  position_.setEndValue(1.0);
  position_.setEasingCurve(QEasingCurve::OutCubic);
  connect(&position_, &QVariantAnimation::valueChanged, this, [this] { place(); });
  connect(&position_, &QVariantAnimation::finished, this, [this] {
    if (position_.direction() == QAbstractAnimation::Backward) end();
  });
}

void SlideIn::take(QWidget* drawer) {
  drawer_ = drawer;
  drawer_->setParent(this);
  drawer_->show();
}

// Stopping in mid-run emits no finished signal, hence the direct call of end(). The drawer stays a
// child of this widget until the caller gives it another parent.
void SlideIn::release() {
  position_.stop();
  end();
  drawer_ = nullptr;
}

void SlideIn::open() {
  if (while_open_) return;
  while_open_ = std::make_unique<QObject>();
  // Any choice closes the drawer, even that of the page that is shown already.
  for (auto* button : drawer_->findChildren<QAbstractButton*>())
    connect(button, &QAbstractButton::clicked, while_open_.get(), [this] { close(); });
  // Must be read before the page is disabled, since that takes the focus from its widgets.
  had_focus_ = window()->focusWidget();
  page_->setEnabled(false);
  position_.setDirection(QAbstractAnimation::Forward);
  position_.start();
  place();
  show();
  raise();
  for (auto* button : drawer_->findChildren<QAbstractButton*>())
    if (button->isChecked()) button->setFocus(Qt::OtherFocusReason);
}

void SlideIn::close() {
  if (!while_open_ || position_.direction() == QAbstractAnimation::Backward) return;
  // In mid-opening, the running animation turns round where it is and start() changes nothing.
  // After a full opening, it runs from 1 back to 0.
  position_.setDirection(QAbstractAnimation::Backward);
  position_.start();
}

void SlideIn::end() {
  if (!while_open_) return;
  while_open_.release()->deleteLater();  // one of the buttons may have led here
  hide();
  // Comes before the focus is returned, because a disabled widget can't take it.
  page_->setEnabled(true);
  components::return_focus(had_focus_);
}

void SlideIn::place() {
  if (!drawer_) return;
  setGeometry(parentWidget()->rect());
  const int width = drawer_->sizeHint().width();
  // For a drawer 200 wide at value 0.5, 100 is shown: x is -100 from left to right, or 500 from
  // right to left in a widget 600 wide.
  const int shown = static_cast<int>(width * position_.currentValue().toDouble());
  const bool is_reversed = layoutDirection() == Qt::RightToLeft;
  drawer_->setGeometry(is_reversed ? this->width() - shown : shown - width, 0, width, height());
  update();
}

bool SlideIn::event(QEvent* event) {
  if (event->type() == QEvent::MouseButtonPress) {
    // A press inside the drawer that no button took is swallowed without closing.
    if (!drawer_->geometry().contains(static_cast<QMouseEvent*>(event)->pos())) close();
    return true;
  }
  if (event->type() == QEvent::KeyPress &&
      static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape) {
    close();
    return true;
  }
  return QWidget::event(event);
}

bool SlideIn::eventFilter(QObject* object, QEvent* event) {
  if (event->type() == QEvent::Resize && while_open_) place();
  return QWidget::eventFilter(object, event);
}

void SlideIn::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.setOpacity(position_.currentValue().toDouble());
  painter.fillRect(rect(), theme::colors().bg.overlay);
}

}  // namespace screens
