#pragma once

#include <QAbstractButton>
#include <QPointer>

#include "components/focus_ring.h"

namespace components {

// A line that shows and hides what stands under it. It holds the pieces of its layout, and a caret
// after them.
class Disclosure : public QAbstractButton, public HasFocusRing {
 public:
  // `name` is for screen readers.
  Disclosure(const QString& name, QLayout* content, QWidget* parent = nullptr);

  // Sets the widget to show and hide, which its owner places. With null there is nothing to press.
  void set_details(QWidget* details);
  void expand(bool expanded);
  bool is_expanded() const { return isChecked(); }
  bool can_expand() const { return details_ != nullptr; }

  double corner_radius() const override { return 4; }
  QSize sizeHint() const override { return QWidget::sizeHint(); }
  QSize minimumSizeHint() const override { return QWidget::minimumSizeHint(); }

 protected:
  bool event(QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

 private:
  QPointer<QWidget> details_;
};

}  // namespace components
