#pragma once

#include <QWidget>

#include "theme/text_style.h"

namespace components {

// A thin line between two things. It lies along its longer sides.
class Divider : public QWidget {
 public:
  explicit Divider(theme::ColorOf color) : color_(color) {}

 private:
  void paintEvent(QPaintEvent* event) override;

  theme::ColorOf color_;
};

}  // namespace components
