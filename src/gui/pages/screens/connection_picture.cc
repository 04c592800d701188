/*
 * Paints the tunnel's state as a round glass with a moving filling and a sign on top. A state is
 * reduced to a look, a look to three numbers, and during a gradual change those numbers are
 * blended from what was on screen to what the new look asks for. Two clocks only ask for repaints:
 * a timer moves the waves while connecting, and an animation drives the change of looks. Painting
 * reads the current values and alters nothing.
 */
#include "screens/connection_picture.h"

#include <QPainter>
#include <QPainterPath>
#include <cmath>
#include <numbers>

#include "artwork/icon.h"
#include "theme/current.h"
#include "theme/text_style.h"

namespace screens {

using theme::Color;

namespace {

// Leaves room for the widest halo: a radius of 88 + 26 makes 228 across.
constexpr int side = 242;
constexpr double radius = 88;
constexpr int frame_ms = 33;
// A full turn takes about 70 frames of 33 ms, or some 2.3 seconds.
constexpr double radians_per_frame = 0.09;
constexpr int change_ms = 800;

// The surface of the filling, closed around everything below it.
QPainterPath wave(double level, double height, double length, double phase) {
  const double middle = side / 2.0, left = middle - radius, right = middle + radius;
  // The vertical axis points down, so a higher level gives a smaller value: level 0 lies at 121 +
  // 88 = 209, the bottom of the glass, and level 1 at 33, its top.
  const double surface = middle + radius - 2 * radius * level;
  QPainterPath path({left, middle + radius});
  for (double x = left; x <= right + 2; x += 2)
    path.lineTo(x, surface + height * std::sin((x - left) / length + phase));
  path.lineTo(right, middle + radius);
  path.closeSubpath();
  return path;
}

}  // namespace

ConnectionPicture::ConnectionPicture(QWidget* parent) : QWidget(parent) {
  setFixedSize(side, side);
  change_.setDuration(change_ms);
  change_.setStartValue(0.0);
  change_.setEndValue(1.0);
  change_.setEasingCurve(QEasingCurve::InOutCubic);
  connect(&change_, &QVariantAnimation::valueChanged, this, [this] { update(); });
}

ConnectionPicture::Look ConnectionPicture::look_of(const home::TunnelConnectionState& state) {
  if (state.is_connected()) return Look::connected;
  if (state.is_paused()) return Look::paused;
  // Whatever is neither connected, paused nor one of these two counts as connecting.
  const bool is_resting =
      state.is<daemon_status::Disconnected>() || state.is<daemon_status::Unable>();
  return is_resting ? Look::disconnected : Look::connecting;
}

// The user's press on "Connect" shows at once; all that ends a connection does so gently.
bool ConnectionPicture::is_gradual(Look from, Look to) {
  if (from == Look::connected) return to == Look::paused || to == Look::disconnected;
  return from == Look::connecting && (to == Look::connected || to == Look::paused);
}

void ConnectionPicture::show_state(const home::TunnelConnectionState& state) {
  const Look look = look_of(state);
  // A repeated look must not restart the change. `has_state_` lets the first state through even
  // when it equals the initial look.
  if (has_state_ && look == look_) return;
  // Read before `look_` changes and the animation stops, since it depends on both. A pause that
  // comes while the glass still turns from connecting to connected thus starts from the blend on
  // screen.
  const Paint shown = current_paint();
  previous_ = std::exchange(look_, look);
  change_.stop();
  if (has_state_ && isVisible() && is_gradual(previous_, look_)) {
    changing_from_ = shown;
    change_.start();
  }
  has_state_ = true;
  run_waves();
  update();
}

void ConnectionPicture::set_progress(double percent) {
  progress_ = std::clamp(percent / 100, 0.0, 1.0);
  if (look_ == Look::connecting) update();
}

void ConnectionPicture::run_waves() {
  if (look_ == Look::connecting && isVisible()) {
    // Starting a running timer again would put off its next frame.
    if (!waves_.isActive()) waves_.start(frame_ms, this);
  } else {
    waves_.stop();
  }
}

void ConnectionPicture::timerEvent(QTimerEvent*) {
  // A sine repeats after a full turn, so wrapping the phase keeps it small without a jump in the
  // waves.
  phase_ = std::fmod(phase_ + radians_per_frame, 2 * std::numbers::pi);
  update();
}

void ConnectionPicture::showEvent(QShowEvent*) { run_waves(); }
void ConnectionPicture::hideEvent(QHideEvent*) {
  // A stopped change counts as complete, so the picture comes back in its final look.
  change_.stop();
  run_waves();
}

// ---- Painting ----

ConnectionPicture::Paint ConnectionPicture::paint_of(Look look) const {
  switch (look) {
    case Look::connected:
      // A little over full: the surface lies at 24.2, and even a trough 6 lower stays above the
      // glass's top at 33.
      return {1.05, 1, 1};
    case Look::connecting:
      // Starts from the level of the disconnected look, so that pressing "Connect" makes no jump.
      // At 40 percent the level is 0.15 + 0.85 * 0.4 = 0.49.
      return {0.15 + 0.85 * progress_, 1, 0};
    case Look::paused:
      return {0.5, 0.35, 0};
    case Look::disconnected:
      break;
  }
  return {0.15, 0, 0};
}

double ConnectionPicture::change() const {
  // When nothing runs the answer is 1, which makes `current_paint` return the look's own values
  // whatever `changing_from_` holds.
  return change_.state() == QAbstractAnimation::Running ? change_.currentValue().toDouble() : 1;
}

ConnectionPicture::Paint ConnectionPicture::current_paint() const {
  const Paint to = paint_of(look_);
  const double part = change();
  const auto between = [part](double from, double end) { return from + (end - from) * part; };
  return {between(changing_from_.level, to.level), between(changing_from_.colour, to.colour),
          between(changing_from_.glow, to.glow)};
}

void ConnectionPicture::paint_glass(QPainter& painter, const Paint& paint) const {
  const auto& colors = theme::colors();
  const QPointF middle(side / 2.0, side / 2.0);
  const Color filling = blend(colors.text.disabled, colors.bg.brand, paint.colour);

  for (const auto& [size, strength] : {std::pair(radius + 26, 0.08), {radius + 13, 0.14}}) {
    painter.setBrush(QColor(colors.bg.brand.with_alpha(strength * paint.glow)));
    painter.drawEllipse(middle, size, size);
  }
  painter.setBrush(QColor(blend(colors.bg.hover, filling, 0.08)));
  painter.drawEllipse(middle, radius, radius);

  QPainterPath glass;
  glass.addEllipse(middle, radius, radius);
  // Two waves of different length never look like a pattern that repeats.
  painter.setBrush(QColor(filling.with_alpha(0.45)));
  // The phases have opposite signs, so the two waves drift in opposite directions. The paler one
  // lies 0.04 of the glass, about 7 pixels, higher and shows behind the other.
  painter.drawPath(glass.intersected(wave(paint.level + 0.04, 7, 27, -phase_)));
  painter.setBrush(QColor(filling));
  painter.drawPath(glass.intersected(wave(paint.level, 6, 34, phase_ + 1)));
}

// How far the connection is, and then what has become of it.
void ConnectionPicture::paint_sign(QPainter& painter) const {
  const QPointF middle(side / 2.0, side / 2.0);
  // The label reads 100% for the first half of the change to connected; the check mark takes the
  // second half.
  const bool has_just_connected =
      look_ == Look::connected && previous_ == Look::connecting && change() < 0.5;
  if (look_ == Look::connecting || has_just_connected) {
    // On a light ground of its own, which reads at every level and in the dark.
    const auto& light = theme::variant_of(theme::current().theme, theme::Brightness::Light).colors;
    painter.setBrush(QColor(light.bg.raised));
    painter.drawEllipse(middle, 28, 28);
    painter.setFont(theme::bold14.font());
    painter.setPen(QColor(light.text.primary));
    const double shown = has_just_connected ? 1 : progress_;
    painter.drawText(rect(), Qt::AlignCenter,
                     QStringLiteral("%1%").arg(static_cast<int>(std::lround(shown * 100))));
    return;
  }
  const auto& colors = theme::colors();
  if (look_ == Look::connected) {
    // After connecting, the first half belongs to the label, so the opacity runs from 0 at a
    // change of 0.5 to 1 at the end; 0.75 gives 0.5.
    painter.setOpacity(previous_ == Look::connecting ? 2 * change() - 1 : change());
    artwork::paint(painter, artwork::Icon::OkCheckOutline,
                   {middle - QPointF(34, 34), QSizeF(68, 68)}, colors.on_solid(colors.bg.brand));
  } else if (look_ == Look::paused) {
    painter.setOpacity(change());
    painter.setBrush(QColor(colors.text.primary));
    for (const double left : {-18, 6})
      painter.drawRoundedRect(QRectF(middle + QPointF(left, -22), QSizeF(12, 44)), 3, 3);
  }
}

void ConnectionPicture::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(Qt::NoPen);
  paint_glass(painter, current_paint());
  paint_sign(painter);
}

}  // namespace screens
