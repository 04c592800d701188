/*
 * Advances an arc by one step at each timer tick and repaints it; the timer runs only between show
 * and hide.
 */
#include "components/spinner.h"

#include "components/paint.h"
#include "theme/current.h"

namespace components {
namespace {

constexpr int step_ms = 33;
constexpr int steps_per_turn = 30;
constexpr double stroke = 2;

}  // namespace

Spinner::Spinner(int side, theme::ColorOf color) : color_(color) { setFixedSize(side, side); }

void Spinner::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const double turn = static_cast<double>(step_) / steps_per_turn;
  paint_spinner(painter, rect(), stroke, turn, color_(theme::colors()));
}

void Spinner::timerEvent(QTimerEvent*) {
  // Stays within 0 to 29, so the turn never reaches 1. Thirty steps of 33 ms take about a second.
  step_ = (step_ + 1) % steps_per_turn;
  update();
}

void Spinner::showEvent(QShowEvent*) { timer_.start(step_ms, this); }
void Spinner::hideEvent(QHideEvent*) { timer_.stop(); }

}  // namespace components
