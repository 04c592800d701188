/*
 * A checkable button whose checked state says whether the details show. Each toggle passes that
 * state on to the details, and set_details() applies it to a widget that comes later, so expand()
 * may be called before or after it. Without details the line ignores the mouse and paints no
 * caret.
 */
#include "components/disclosure.h"

#include <QEvent>
#include <QPainter>

#include "artwork/icon.h"
#include "components/layout.h"
#include "components/press.h"
#include "theme/current.h"

namespace components {

namespace {

constexpr int caret_side = 14;
constexpr int caret_room = 18;

}  // namespace

Disclosure::Disclosure(const QString& name, QLayout* content, QWidget* parent)
    : QAbstractButton(parent) {
  setAccessibleName(name);
  setCheckable(true);
  // The gap keeps the content clear of the caret, which paintEvent() draws and the layout knows
  // nothing of.
  setLayout(row({{content, 1}, Gap{theme::spacing.space8 + caret_room}}));
  connect(this, &QAbstractButton::toggled, this, [this](bool expanded) {
    if (details_) details_->setVisible(expanded);
    update();
  });
  set_details(nullptr);
}

void Disclosure::set_details(QWidget* details) {
  details_ = details;
  setFocusPolicy(details ? Qt::StrongFocus : Qt::NoFocus);
  setCursor(details ? Qt::PointingHandCursor : Qt::ArrowCursor);
  if (details) details->setVisible(isChecked());
  update();
}

void Disclosure::expand(bool expanded) { setChecked(expanded); }

bool Disclosure::event(QEvent* event) {
  const bool is_click = event->type() == QEvent::MouseButtonPress ||
                        event->type() == QEvent::MouseButtonRelease ||
                        event->type() == QEvent::MouseButtonDblClick;
  // Ignoring the event lets it go on to the parent, and returning true keeps the button from
  // taking it as a press.
  if (is_click && !details_) {
    event->ignore();
    return true;
  }
  return press_by_return(*this, event) || QAbstractButton::event(event);
}

void Disclosure::paintEvent(QPaintEvent*) {
  if (!details_) return;
  QPainter painter(this);
  const bool is_reversed = layoutDirection() == Qt::RightToLeft;
  const QRectF place(is_reversed ? 0 : width() - caret_room, 0, caret_room, height());
  QRectF caret(0, 0, caret_side, caret_side);
  caret.moveCenter(place.center());
  artwork::paint(painter,
                 isChecked() ? artwork::Icon::CaretUp2Outline : artwork::Icon::CaretDown2Outline,
                 caret, theme::colors().text.secondary);
}

}  // namespace components
