#pragma once

#include <QWidget>

namespace components {

// A painted thing that says something, such as a chart. Screen readers say its accessible name; one
// without a name is decoration for them.
class Picture : public QWidget {
 public:
  using QWidget::QWidget;
};

}  // namespace components
