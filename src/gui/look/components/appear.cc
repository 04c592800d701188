/*
 * Runs one animation between 0 and 1 whose value sets the opacity, the scale and the caller's own
 * step. The graphics effect is put on at the first step and taken off at the end. Leaving plays
 * the same animation backwards and is final: leaving_ is not reset.
 */
#include "components/appear.h"

#include <QGraphicsEffect>
#include <QPainter>

namespace components {
namespace {

constexpr int appear_ms = 250;

class FadeAndScale : public QGraphicsEffect {
 public:
  void set(double opacity, double scale) {
    opacity_ = opacity;
    scale_ = scale;
    update();
  }

 protected:
  void draw(QPainter* painter) override {
    QPoint corner;
    const QPixmap picture = sourcePixmap(Qt::LogicalCoordinates, &corner, NoPad);
    const QPointF middle = QRectF(corner, picture.deviceIndependentSize()).center();
    painter->save();
    painter->setRenderHint(QPainter::SmoothPixmapTransform);
    painter->setOpacity(opacity_);
    // Moves the origin to the middle and back, so that the picture grows from its centre, not its
    // corner.
    painter->translate(middle);
    painter->scale(scale_, scale_);
    painter->translate(-middle);
    painter->drawPixmap(corner, picture);
    painter->restore();
  }

 private:
  double opacity_ = 0;
  double scale_ = 1;
};

}  // namespace

Appear::Appear(QWidget* widget, double first_scale)
    : QObject(widget), widget_(widget), first_scale_(first_scale) {
  animation_.setDuration(appear_ms);
  animation_.setStartValue(0.0);
  animation_.setEndValue(1.0);
  QEasingCurve ease(QEasingCurve::BezierSpline);
  // The same curve as "ease" in CSS.
  ease.addCubicBezierSegment({0.25, 0.1}, {0.25, 1}, {1, 1});
  animation_.setEasingCurve(ease);
  connect(&animation_, &QVariantAnimation::valueChanged, this, [this] { show_step(); });
  connect(&animation_, &QVariantAnimation::finished, this, [this] {
    widget_->setGraphicsEffect(nullptr);  // it costs a copy at every repaint
    if (!leaving_) return;
    widget_->hide();
    if (gone_) gone_();
  });
}

void Appear::enter() {
  animation_.start();
  // Sets the effect at once, so that the widget is not painted at full strength first.
  show_step();
}

void Appear::leave(std::function<void()> gone) {
  if (leaving_) return;
  leaving_ = true;
  gone_ = std::move(gone);
  animation_.setDirection(QAbstractAnimation::Backward);
  // A running entrance just turns round: left at 0.4, it fades from 0.4. Otherwise it starts at 1.
  if (animation_.state() != QAbstractAnimation::Running) animation_.start();
}

void Appear::show_step() {
  auto* effect = dynamic_cast<FadeAndScale*>(widget_->graphicsEffect());
  if (!effect) {
    effect = new FadeAndScale;
    // The widget takes ownership of the effect.
    widget_->setGraphicsEffect(effect);
  }
  // With a first scale of 0.9, half way gives 0.95.
  effect->set(progress(), std::lerp(first_scale_, 1.0, progress()));
  if (step_) step_();
}

}  // namespace components
