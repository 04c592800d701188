/*
 * Paints a line over its rectangle, in the colour the theme gives at that moment.
 */
#include "components/divider.h"

#include <QPainter>

#include "components/paint.h"
#include "theme/current.h"

namespace components {

void Divider::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  paint_line(painter, rect(), color_(theme::colors()));
}

}  // namespace components
