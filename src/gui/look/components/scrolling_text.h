#pragma once

#include <QScrollArea>

class QLabel;

namespace components {

// A text that is as high as its lines, up to a limit. A longer one scrolls, also by keys, so that
// what stands below it stays in sight.
class ScrollingText : public QScrollArea {
 public:
  ScrollingText(QLabel* text, int most_height);

  bool hasHeightForWidth() const override { return true; }
  int heightForWidth(int width) const override;
  QSize sizeHint() const override;
  QSize minimumSizeHint() const override;

 private:
  void resizeEvent(QResizeEvent* event) override;

  int most_height_;
};

}  // namespace components
