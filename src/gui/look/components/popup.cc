/*
 * Makes a frameless popup window that is larger than its visible box, because the shadow is
 * painted inside the window too. show_at adds the room for the shadow, box_in_window takes it off
 * again for the mask and the painting, and the layout's margins keep the content within the
 * border.
 */
#include "components/popup.h"

#include "components/layout.h"
#include "components/window_shape.h"
#include "theme/current.h"

namespace components {
namespace {
constexpr int shadow_room = 12;
constexpr int edge = 1;
}  // namespace

Popup::Popup(QWidget* owner)
    : QWidget(owner, Qt::Popup | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint) {
  setAttribute(Qt::WA_TranslucentBackground);
  // The click that closes it does not also press what lies under the pointer, such as the button
  // that would open it again.
  setAttribute(Qt::WA_NoMouseReplay);
  setLayout(column({}));
  constexpr int margin = shadow_room + edge;
  layout()->setContentsMargins(margin, margin, margin, margin);
}

void Popup::set_content(QWidget* content) { layout()->addWidget(content); }

void Popup::show_at(const QRect& box) {
  setGeometry(box.adjusted(-shadow_room, -shadow_room, shadow_room, shadow_room));
  // Comes after setGeometry, since both the box and the mask are measured from the new size.
  setMask(mask_to(box_in_window(), theme::radius().base, size()));
  show();
}

QRect Popup::box_in_window() const {
  return rect().adjusted(shadow_room, shadow_room, -shadow_room, -shadow_room);
}

void Popup::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const auto& colors = theme::colors();
  const double radius = theme::radius().base;
  const QRectF box = box_in_window();
  // The ground comes first and the box last, so that it covers the part of the shadow under it.
  paint_ground(painter, *this, colors.ring.base);
  paint_shadow(painter, box, radius, theme::popup_shadow);
  paint_box(painter, box,
            {.fill = colors.bg.control, .border = colors.ring.base, .radius = radius});
}

void Popup::hideEvent(QHideEvent* event) {
  QWidget::hideEvent(event);
  // Runs at every hide, whatever caused it.
  if (closed_) closed_();
}

}  // namespace components
