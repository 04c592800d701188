/*
 * Measures and paints a push button by itself: the size picks a row of metrics, the variant a set
 * of colours. sizeHint() and paintEvent() use the same metrics and have to stay in step, or labels
 * are cut short. While loading, the button is disabled and a spinner takes the place of the icon.
 * A timer only asks for repaints, and only while the button is shown; the angle comes from the
 * clock.
 */
#include "components/button.h"

#include <QKeyEvent>
#include <QStyle>
#include <QTimerEvent>
#include <chrono>
#include <cmath>

#include "components/behind_dialog.h"
#include "components/draw_text.h"
#include "components/keep_focus.h"
#include "components/paint.h"
#include "theme/current.h"

namespace components {

struct Button::Metrics {
  theme::TextStyle label;
  int height;
  int padding;       // before and after a label
  int icon;          // beside a label
  int lone_icon;     // without one
  int lone_padding;  // around that
  // The room that the spinner takes beside a label. It is drawn smaller, by spinner_padding on
  // each side. Without a label it gets the box of the lone icon.
  int spinner;
  double spinner_stroke;
};

namespace {

constexpr int icon_gap = theme::spacing.space8;
constexpr int spinner_padding = theme::spacing.space4;
constexpr int spin_frame_ms = 16;
constexpr double spin_turn_ms = 900;

// How far the spinner has turned, from 0 to just below 1. At 2250 ms the remainder is 450, half a
// turn. A late frame skips ahead instead of slowing the spinner, and all spinners turn together.
double turn_of_spinner() {
  using namespace std::chrono;
  const auto now = duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
  return std::fmod(static_cast<double>(now), spin_turn_ms) / spin_turn_ms;
}

}  // namespace

ButtonColors colors_of(ButtonVariant variant) {
  const auto& colors = theme::colors();
  // These are references into the theme's colours, not copies.
  const auto& [bg, text] = std::tie(colors.bg, colors.text);
  switch (variant) {
    case ButtonVariant::Primary:
      return {colors.on_solid(bg.brand), bg.brand, bg.brand_strong};
    case ButtonVariant::Secondary:
      return {text.primary, bg.base, bg.hover, colors.border.base};
    case ButtonVariant::Ghost:
      return {text.primary, theme::transparent, bg.hover};
    case ButtonVariant::Destructive:
      return {colors.on_solid(bg.danger), bg.danger, bg.danger.with_alpha(0.7)};
    case ButtonVariant::Outline:
      return {text.primary, bg.base, theme::over(text.primary.with_alpha(0.08), bg.base),
              colors.border.base};
    case ButtonVariant::SecondaryDestructive:
      return {colors.legible(text.danger, bg.base), bg.base, bg.hover, colors.border.base};
  }
  return {};
}

const Button::Metrics& Button::metrics() const {
  // Picked by the number of the size, so the rows must keep the order of ButtonSize.
  static constexpr Metrics sizes[] = {
      {theme::bold12, theme::height.xs, 8, artwork::icon_xs, artwork::icon_xs, 4, artwork::icon_sm,
       1},
      {theme::bold13, theme::height.sm, 10, artwork::icon_xs, artwork::icon_sm, 4,
       artwork::icon_base, 1},
      {theme::bold14, theme::height.base, 16, artwork::icon_sm, artwork::icon_base, 6,
       artwork::icon_lg, 2},
      {theme::bold16, theme::height.lg, 20, artwork::icon_sm, artwork::icon_lg, 8, artwork::icon_lg,
       2},
  };
  return sizes[static_cast<int>(size_)];
}

Button::Button(const QString& label, ButtonVariant variant, ButtonSize size, QWidget* parent)
    : QPushButton(label, parent), variant_(variant), size_(size) {
  setCursor(Qt::PointingHandCursor);
  // Has Qt repaint when the pointer enters or leaves; the hover background depends on it.
  setAttribute(Qt::WA_Hover);
  // May grow wider than its hint but not narrower.
  setSizePolicy(QSizePolicy::Minimum, QSizePolicy::Fixed);
}

Button::Button(artwork::Icon icon, const QString& name, ButtonVariant variant, ButtonSize size,
               QWidget* parent)
    : Button(QString(), variant, size, parent) {
  icon_ = icon;
  // There is no label to read out, so the name has to be given.
  setAccessibleName(name);
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

void Button::set_icon(artwork::Icon icon, Side side) {
  icon_ = icon;
  icon_side_ = side;
  updateGeometry();
  update();
}

void Button::set_loading(bool loading, const QString& label) {
  // A repeated call changes nothing, not even the loading label.
  if (loading == loading_) return;
  loading_label_ = label;
  loading_ = loading;
  // Must come before the button is disabled, so that one that was disabled earlier stays so when
  // loading ends.
  if (loading) was_enabled_ = isEnabled();
  const bool had_focus = window()->focusWidget() == this;
  // Before it is disabled: Qt would pass the keyboard on, and scroll to wherever that comes.
  if (loading && had_focus) return_focus(parentWidget());
  setEnabled(!loading && was_enabled_);
  // Remembers who has the keyboard now. It is taken back at the end only if it is still there, so
  // a user who has moved on meanwhile is not interrupted. That has to follow setEnabled(), as a
  // disabled widget gets no focus.
  if (loading) keeps_focus_ = had_focus ? window()->focusWidget() : nullptr;
  if (!loading && keeps_focus_ && keeps_focus_ == window()->focusWidget()) return_focus(this);
  // A hidden button starts its spinner in showEvent().
  if (loading && isVisible()) {
    spin_.start(spin_frame_ms, this);
  } else {
    spin_.stop();
  }
  // With an empty name, Qt goes back to reading out the label.
  if (has_label()) setAccessibleName(loading ? label : QString());  // else it keeps its name
  updateGeometry();
  update();
}

void Button::set_colors(std::function<ButtonColors()> colors) {
  colors_ = std::move(colors);
  update();
}

void Button::set_padding(int padding) {
  padding_ = padding;
  updateGeometry();
}

void Button::set_icon_side(int side) {
  icon_pixels_ = side;
  updateGeometry();
}

double Button::corner_radius() const {
  return theme::current().theme == theme::Theme::Vayl ? theme::radius().full : theme::radius().base;
}

// The spinner needs room even where there was no icon, so a button may grow when loading begins.
int Button::leading_side() const {
  if (loading_) return metrics().spinner;
  return icon_ ? metrics().icon : 0;
}

QSize Button::sizeHint() const {
  const Metrics& m = metrics();
  if (!has_label()) {
    // A lone icon makes a square: at the base size 20 + 2 * 6 = 32. If the side of the icon was
    // set, the button stays as high as its size says and the padding is not used.
    const int side = icon_pixels_ ? m.height : m.lone_icon + 2 * padding_.value_or(m.lone_padding);
    return {side, side};
  }
  const double label = QFontMetricsF(m.label.font()).horizontalAdvance(shown_label());
  const int icon = leading_side() ? leading_side() + icon_gap : 0;
  // Rounded up, so that no fraction of the label is lost: 50.3 wide at the base size without an
  // icon gives 51 + 2 * 16 = 83.
  return {static_cast<int>(std::ceil(label)) + icon + 2 * padding_.value_or(m.padding), m.height};
}

QSize Button::minimumSizeHint() const { return sizeHint(); }

ButtonColors Button::shown_colors() const {
  ButtonColors colors = base_colors();
  // Not isEnabled(): behind an open dialog the button keeps its normal colours.
  if (looks_enabled(*this)) {
    if (underMouse() || isDown() || isChecked()) colors.background = colors.hover_background;
    return colors;
  }
  colors.foreground = colors.foreground.faded(0.5);
  // The secondary button keeps its full background when disabled; only its text and border fade.
  if (variant_ != ButtonVariant::Secondary) colors.background = colors.background.faded(0.5);
  colors.border = colors.border.faded(0.5);
  return colors;
}

void Button::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const Metrics& m = metrics();
  const ButtonColors colors = shown_colors();
  paint_box(painter, rect(),
            {.fill = colors.background, .border = colors.border, .radius = corner_radius()});

  if (!has_label()) {
    const double side = icon_pixels_.value_or(m.lone_icon);
    const QRectF box(rect().center().x() + 0.5 - side / 2, rect().center().y() + 0.5 - side / 2,
                     side, side);
    if (loading_) {
      // Thin strokes are raised to 1.5; the larger sizes keep their 2.
      paint_spinner(painter, box, std::max(m.spinner_stroke, 1.5), turn_of_spinner(),
                    colors.foreground);
    } else if (icon_) {
      artwork::paint(painter, *icon_, box, colors.foreground, layoutDirection());
    }
    return;
  }

  const QFontMetricsF font(m.label.font());
  const double side = leading_side();
  const double gap = side > 0 ? icon_gap : 0;
  const double room = width() - side - gap - 2.0 * padding_.value_or(m.padding);
  // The spare pixel keeps rounding from shortening a label that just fits.
  const QString label = font.elidedText(shown_label(), Qt::ElideRight, room + 1);
  const double label_width = font.horizontalAdvance(label);
  // Icon, gap and label are centred as one group. With a width of 120, a label of 60, an icon of
  // 16 and a gap of 8, the group starts at 18 and the label at 42.
  const double start = (width() - label_width - gap - side) / 2;
  // Start is the left side only in a left-to-right layout; comparing the two conditions swaps the
  // sides for the other direction.
  const bool icon_first = (icon_side_ == Side::Start) == (layoutDirection() == Qt::LeftToRight);
  const double label_left = icon_first ? start + side + gap : start;
  const QRectF icon_box(icon_first ? start : start + label_width + gap, (height() - side) / 2, side,
                        side);
  draw_line(painter, QRectF(label_left, 0, label_width, height()), label, m.label,
            colors.foreground, layoutDirection());
  if (loading_) {
    const double inset = spinner_padding;
    const bool faint = variant_ == ButtonVariant::Ghost;
    // Loading disables the button, which fades its colours. The spinner takes the unfaded one to
    // stay clear, except on a ghost button.
    const theme::Color color = faint ? colors.foreground : base_colors().foreground;
    paint_spinner(painter, icon_box.adjusted(inset, inset, -inset, -inset),
                  std::max(m.spinner_stroke, 1.5), turn_of_spinner(), color);
  } else if (icon_) {
    artwork::paint(painter, *icon_, icon_box, colors.foreground, layoutDirection());
  }
}

void Button::changeEvent(QEvent* event) {
  if (event->type() == QEvent::EnabledChange) {
    // Otherwise the hand would still promise a click on a disabled button.
    setCursor(isEnabled() ? Qt::PointingHandCursor : Qt::ArrowCursor);
  }
  QPushButton::changeEvent(event);
}

void Button::timerEvent(QTimerEvent* event) {
  // Other timers belong to QPushButton and are passed on.
  if (event->timerId() == spin_.timerId()) return update();
  QPushButton::timerEvent(event);
}

void Button::showEvent(QShowEvent* event) {
  // Covers loading that began while the button was hidden, or was interrupted by hiding.
  if (loading_) spin_.start(spin_frame_ms, this);
  QPushButton::showEvent(event);
}

void Button::hideEvent(QHideEvent* event) {
  // Stops only the repaints; loading_ stays, so showing the button again resumes the spinner.
  spin_.stop();
  QPushButton::hideEvent(event);
}

bool Button::event(QEvent* event) {
  // press_by_return() is asked first; an event that it reports as handled does not reach
  // QPushButton.
  return press_by_return(*this, event) || QPushButton::event(event);
}

}  // namespace components
