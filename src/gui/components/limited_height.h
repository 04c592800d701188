#pragma once

#include <QScrollArea>

class QLabel;

namespace components {

// As high as its text, up to a limit: a longer one scrolls, so that what stands below stays where
// it is.
class LimitedHeight : public QScrollArea {
 public:
  LimitedHeight(QLabel* text, int most_height);

  bool hasHeightForWidth() const override { return true; }
  int heightForWidth(int width) const override;
  QSize sizeHint() const override;
  QSize minimumSizeHint() const override;

 private:
  int most_height_;
};

}  // namespace components
