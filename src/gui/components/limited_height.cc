/*
 * Puts a label into a frameless scroll area that is as high as the label, up to a limit: with a
 * limit of 120, a text of 80 gets 80, and one of 300 gets 120 and scrolls.
 */
#include "components/limited_height.h"

#include <QLabel>

#include "theme/text_style.h"

namespace components {

LimitedHeight::LimitedHeight(QLabel* text, int most_height) : most_height_(most_height) {
  // The scroll area owns the label from here on.
  setWidget(text);
  setWidgetResizable(true);
  setFrameShape(NoFrame);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setFocusPolicy(Qt::NoFocus);  // the text takes it
  viewport()->setAutoFillBackground(false);
  text->setAutoFillBackground(false);
  QSizePolicy policy(QSizePolicy::Expanding, QSizePolicy::Minimum);
  policy.setHeightForWidth(true);
  setSizePolicy(policy);
}

int LimitedHeight::heightForWidth(int width) const {
  return std::min(widget()->heightForWidth(width), most_height_);
}

QSize LimitedHeight::sizeHint() const {
  constexpr int usual_width = 300;
  // Below a width of 300, the hint still assumes 300.
  return {usual_width, heightForWidth(std::max(width(), usual_width))};
}

QSize LimitedHeight::minimumSizeHint() const { return {100, theme::body14.line_height}; }

}  // namespace components
