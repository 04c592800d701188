/*
 * Two kinds of `QCheckBox` that paint themselves and leave the checked state and the clicks to Qt.
 * `Checkbox` draws its box straight from the state, while `Switch` runs `slide_` between 0 and 1
 * and blends colours and the thumb's place from it. Both offer each event to `press_by_return`
 * before Qt gets it, and set their cursor anew when they are enabled or disabled.
 */
#include "components/toggles.h"

#include "artwork/icon.h"
#include "components/behind_dialog.h"
#include "components/layout.h"
#include "components/paint.h"
#include "components/text.h"
#include "theme/current.h"

namespace components {
namespace {

constexpr int box_side = theme::spacing.space16;
constexpr int box_gap = theme::spacing.space8;

constexpr int track_width = 36;
constexpr int track_height = 18;
constexpr int thumb_width = 18;
// Lies around the track, so the switch is 36 + 2 = 38 wide and 18 + 2 = 20 high.
constexpr int ring = 1;
constexpr int slide_ms = 250;

struct SwitchColors {
  theme::Color track, thumb, ring;
};

// The same blue in both themes; high contrast takes the theme's own colours.
SwitchColors switch_colors(bool on) {
  const auto& colors = theme::colors();
  // Asked before the brightness, so high contrast wins in both themes.
  if (colors.high_contrast) {
    if (on) return {colors.bg.brand, colors.bg.base, colors.bg.brand};
    return {colors.bg.base, colors.text.primary, colors.border.base};
  }
  if (colors.brightness == theme::Brightness::Dark) {
    if (on) return {{0xFF155DFC}, {0xFF8EC5FF}, {0xFF2B7FFF}};
    return {{0xFF404040}, {0xFF1F1F1F}, {0xFF525252}};
  }
  if (on) return {{0xFF2B7FFF}, {0xFFFAFAFA}, {0xFF155DFC}};
  return {{0xFFE5E5E5}, {0xFFFAFAFA}, {0xFFD4D4D4}};
}

void set_pointer(QWidget& control, Qt::CursorShape disabled) {
  control.setCursor(control.isEnabled() ? Qt::PointingHandCursor : disabled);
}

}  // namespace

Checkbox::Checkbox(const QString& label, const QString& description, QWidget* parent)
    : QCheckBox(label, parent) {
  // Qt then repaints when the mouse enters or leaves, which `paintEvent` needs for its hover
  // border.
  setAttribute(Qt::WA_Hover);
  setAccessibleDescription(description);
  set_pointer(*this, Qt::ForbiddenCursor);
  // Qt has the label too, for screen readers, but `paintEvent` does not draw it: this text is what
  // shows.
  auto* texts = column({new Text(label, theme::bold14)});
  if (!description.isEmpty()) {
    texts->addSpacing(theme::spacing.space4);
    texts->addWidget(
        new Text(description, theme::body14.in([](auto& colors) { return colors.text.strong; })));
  }
  // The gap keeps free the place where `paintEvent` draws the box.
  setLayout(row({Gap{box_side + box_gap}, {texts, 1}}));
  setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Minimum);  // the description may wrap
  // Clicks on the texts reach the checkbox itself. This has to follow `setLayout`, which makes the
  // texts its children.
  for (auto* text : findChildren<QLabel*>()) text->setAttribute(Qt::WA_TransparentForMouseEvents);
}

bool Checkbox::event(QEvent* event) {
  // An event that was handled as a press does not go on to Qt.
  return press_by_return(*this, event) || QCheckBox::event(event);
}

void Checkbox::changeEvent(QEvent* event) {
  if (event->type() == QEvent::EnabledChange) set_pointer(*this, Qt::ForbiddenCursor);
  QCheckBox::changeEvent(event);
}

void Checkbox::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const auto& colors = theme::colors();
  const bool left_to_right = layoutDirection() == Qt::LeftToRight;
  // Right to left puts the box at the other end. It is centred on the title's first line: a side
  // of 16 in a line of 20 begins 2 down.
  const QRectF box(left_to_right ? 0 : width() - box_side,
                   (theme::bold14.line_height - box_side) / 2.0, box_side, box_side);
  Box look{.fill = colors.bg.base, .border = colors.ring.strong, .radius = theme::radius().sm};
  const bool enabled = looks_enabled(*this);
  if (!enabled) {
    look.fill = isChecked() ? colors.bg.muted : theme::transparent;
    look.border = colors.border.base;
  } else {
    if (isChecked()) look.fill = look.border = colors.bg.inverse;
    if (underMouse()) look.border_width = 1.5;
    // Comes after the hover and so overrides its width: focus shows a border of 2 with the mouse
    // over it or not. A checked box keeps its fill.
    if (hasFocus()) {
      look.border = colors.border.brand;
      look.border_width = 2;
    }
  }
  paint_box(painter, box, look);
  if (isChecked()) {
    const QColor check = enabled ? colors.text.inverse : colors.text.disabled;
    artwork::paint(painter, artwork::Icon::OkCheckOutline, box.adjusted(1, 1, -1, -1), check);
  }
}

Switch::Switch(const QString& name, QWidget* parent) : QCheckBox(parent) {
  setAccessibleName(name);
  set_pointer(*this, Qt::ArrowCursor);
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
  slide_.setDuration(slide_ms);
  slide_.setEasingCurve(QEasingCurve::InOutCubic);
  // 0 is off and 1 is on; `paintEvent` reads the value between them.
  slide_.setStartValue(0.0);
  slide_.setEndValue(1.0);
  connect(&slide_, &QVariantAnimation::valueChanged, this, [this] { update(); });
}

double Switch::corner_radius() const { return theme::radius().base + ring; }

QSize Switch::sizeHint() const { return {track_width + 2 * ring, track_height + 2 * ring}; }

void Switch::checkStateSet() {
  QCheckBox::checkStateSet();
  // `exchange` stores the new state and gives back the one shown before. If they are equal, the
  // slide is left as it is.
  if (std::exchange(shown_on_, isChecked()) == isChecked()) return;  // Qt tells of no change too
  // A slide still under way turns round where it is, as `start` does nothing while it runs.
  slide_.setDirection(isChecked() ? QAbstractAnimation::Forward : QAbstractAnimation::Backward);
  if (isVisible()) {
    slide_.start();
  } else {
    // Out of sight it jumps to its end, so a switch set before its window opens does not slide
    // then.
    slide_.setCurrentTime(isChecked() ? slide_ms : 0);
  }
}

bool Switch::event(QEvent* event) {
  return press_by_return(*this, event) || QCheckBox::event(event);
}

void Switch::changeEvent(QEvent* event) {
  if (event->type() == QEvent::EnabledChange) set_pointer(*this, Qt::ArrowCursor);
  QCheckBox::changeEvent(event);
}

void Switch::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  if (!looks_enabled(*this)) painter.setOpacity(0.5);
  const auto& colors = theme::colors();
  const double on = slide_.currentValue().toDouble();
  const SwitchColors from = switch_colors(false);
  const SwitchColors to = switch_colors(true);
  const double radius = theme::radius().base;
  // The edge is not blended: it changes at once with the state, and focus goes before both
  // colours.
  const theme::Color edge = hasFocus() ? colors.border.brand : (isChecked() ? to : from).ring;
  paint_box(painter, rect(),
            {.fill = blend(from.track, to.track, on),
             .border = edge,
             .border_width = ring,
             .radius = radius + ring});

  // The thumb travels 36 - 18 = 18 pixels. A quarter of the way on, it begins at 1 + 4.5 = 5.5, or
  // from right to left at 1 + 13.5 = 14.5.
  const double way = track_width - thumb_width;
  const double left = ring + (layoutDirection() == Qt::LeftToRight ? on : 1 - on) * way;
  const QRectF thumb(left, ring, thumb_width, track_height);
  // The shadows have to come before the thumb, which covers their middle.
  for (const auto& shadow : theme::thumb_shadow(colors.brightness))
    paint_shadow(painter, thumb, radius, shadow);
  paint_box(painter, thumb, {.fill = blend(from.thumb, to.thumb, on), .radius = radius});
}

}  // namespace components
