/*
 * Shows a label at the height its text needs for the given width, and scrolls it once that exceeds
 * the limit.
 */
#include "components/scrolling_text.h"

#include <QLabel>

#include "theme/text_style.h"

namespace components {

ScrollingText::ScrollingText(QLabel* text, int most_height) : most_height_(most_height) {
  setWidget(text);
  setWidgetResizable(true);
  setFrameShape(NoFrame);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setFocusPolicy(Qt::NoFocus);  // the text takes it
  viewport()->setAutoFillBackground(false);
  // Must follow setWidget, which turns this filling on.
  text->setAutoFillBackground(false);
  QSizePolicy policy(QSizePolicy::Expanding, QSizePolicy::Minimum);
  policy.setHeightForWidth(true);
  setSizePolicy(policy);
}

int ScrollingText::heightForWidth(int width) const {
  // With a limit of 200, a text of 120 takes 120 and one of 500 takes 200.
  return std::min(widget()->heightForWidth(width), most_height_);
}

// Before the first layout the width says little, so at least 300 is assumed.
QSize ScrollingText::sizeHint() const { return {300, heightForWidth(std::max(width(), 300))}; }

QSize ScrollingText::minimumSizeHint() const { return {100, theme::body14.line_height}; }

// Tab passes by texts without links, but not by what has to be scrolled.
void ScrollingText::resizeEvent(QResizeEvent* event) {
  QScrollArea::resizeEvent(event);
  if (widget()->heightForWidth(viewport()->width()) > viewport()->height())
    widget()->setFocusPolicy(Qt::StrongFocus);
}

}  // namespace components
