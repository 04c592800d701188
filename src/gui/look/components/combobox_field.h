#pragma once

#include <QComboBox>
#include <QVariantAnimation>

#include "components/combobox.h"
#include "components/focus_ring.h"
#include "theme/current.h"

namespace components {

// The closed combobox. It shows and names the choice; `Combobox` opens the list.
class ComboboxField : public QComboBox, public HasFocusRing {
 public:
  explicit ComboboxField(Combobox* owner);

  void show_open(bool open);
  void set_hint(const QString& hint) { hint_ = hint; }

  bool is_open() const { return owner_->is_open(); }
  double corner_radius() const override { return theme::radius().base; }
  void showPopup() override { owner_->open(); }
  void hidePopup() override { owner_->close(); }
  QSize sizeHint() const override { return {Combobox::usual_width, 36}; }
  QSize minimumSizeHint() const override { return {80, 36}; }

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent*) override {}
  void keyPressEvent(QKeyEvent* event) override;
  void wheelEvent(QWheelEvent* event) override { event->ignore(); }  // it scrolls the page

 private:
  Combobox* owner_;
  QString hint_;
  QVariantAnimation caret_;  // from 0, closed, to 1, open
};

}  // namespace components
