#pragma once

#include <QCheckBox>
#include <QLayout>
#include <QVariantAnimation>

#include "components/focus_ring.h"
#include "components/press.h"

// Controls that are on or off. They show what their owner sets: a press only tells what the user
// wants, and the owner answers with `setChecked` once that is so.
namespace components {

// Calls back with the state that the user wants.
template <typename Callback>
void on_toggle(QAbstractButton* toggle, Callback callback) {
  QObject::connect(toggle, &QAbstractButton::clicked, toggle,
                   [toggle, callback](bool) mutable { callback(!toggle->isChecked()); });
}

// A box with a label, and a description below it. All of it can be clicked.
class Checkbox : public QCheckBox {
 public:
  explicit Checkbox(const QString& label, const QString& description = {},
                    QWidget* parent = nullptr);

  QSize sizeHint() const override { return layout()->totalSizeHint(); }
  QSize minimumSizeHint() const override { return layout()->totalMinimumSize(); }

 protected:
  void nextCheckState() override {}
  bool hitButton(const QPoint& place) const override { return rect().contains(place); }
  bool event(QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void changeEvent(QEvent* event) override;
};

// Needs a name for screen readers: `setAccessibleName`, or a label whose buddy it is.
class Switch : public QCheckBox, public HasFocusRing {
 public:
  explicit Switch(const QString& name = {}, QWidget* parent = nullptr);

  double corner_radius() const override;
  QSize sizeHint() const override;
  QSize minimumSizeHint() const override { return sizeHint(); }

 protected:
  void nextCheckState() override {}
  void checkStateSet() override;
  bool hitButton(const QPoint& place) const override { return rect().contains(place); }
  bool event(QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void changeEvent(QEvent* event) override;

 private:
  QVariantAnimation slide_;  // from 0, off, to 1, on
  bool shown_on_ = false;    // where it slides to
};

}  // namespace components
