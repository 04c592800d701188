#pragma once

#include <QBasicTimer>

#include "components/picture.h"
#include "theme/text_style.h"

namespace components {

// Turns while it can be seen, beside words that say what is under way. A loading button has a
// spinner of its own.
class Spinner : public Picture {
 public:
  explicit Spinner(int side, theme::ColorOf color = theme::secondary_text);

 protected:
  void paintEvent(QPaintEvent* event) override;
  void timerEvent(QTimerEvent* event) override;
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;

 private:
  theme::ColorOf color_;
  int step_ = 0;
  QBasicTimer timer_;
};

}  // namespace components
