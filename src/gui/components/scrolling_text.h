#pragma once

#include <QScrollArea>

#include "components/link.h"

namespace components {

// A text that is as high as its lines, up to a limit. A longer one scrolls.
class ScrollingText : public QScrollArea {
 public:
  ScrollingText(Paragraph* text, int most_height);

  bool hasHeightForWidth() const override { return true; }
  int heightForWidth(int width) const override;
  QSize sizeHint() const override;
  QSize minimumSizeHint() const override;

 private:
  Paragraph* text_;
  int most_height_;
};

}  // namespace components
