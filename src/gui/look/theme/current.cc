/*
 * Keeps the one theme variant that the app draws with, and replaces it either at once or through a
 * series of blended variants. Both ways end in set(), which stores the variant before it hands
 * font and palette to QApplication, so that widgets reacting to the new palette already read the
 * new colours. A running animation is deleted before another look is set from outside, since its
 * next tick would overwrite that look.
 */
#include "theme/current.h"

#include <QApplication>
#include <QFontDatabase>
#include <QPalette>
#include <QPointer>
#include <QVariantAnimation>
#include <QWidget>
#include <QWindow>
#include <utility>

// The macro wants no namespace around it.
static void embed_fonts() {
  Q_INIT_RESOURCE(theme_fonts);
  Q_INIT_RESOURCE(theme_licences);
}

namespace theme {
namespace {

constexpr int change_ms = 200;

// Holds a copy, not a reference to one of the six variants, because blended ones are stored here
// during a change.
ThemeVariant& in_force() {
  static ThemeVariant variant = variant_of(Theme::Moru, Brightness::Light);
  return variant;
}

// The QPointer turns null when the animation deletes itself after its end, so deleting through it
// is right at any time.
QPointer<QVariantAnimation>& running_change() {
  static QPointer<QVariantAnimation> animation;
  return animation;
}

void set(const ThemeVariant& variant) {
  const bool is_other_theme = std::exchange(in_force(), variant).theme != variant.theme;
  QApplication::setFont(body14.font());
  QApplication::setPalette(palette_of(variant.colors));
  // between() carries the target's theme from the first tick, so an animated change to the other
  // theme measures the widgets anew once, not at each tick.
  if (!is_other_theme) return;
  // Bold texts have another weight there, and with it another width.
  for (QWidget* widget : QApplication::allWidgets()) widget->updateGeometry();
}

// Whether the user sees the theme's colours in this window. The icon in the menu bar has none. It
// can be a window, too, and is then one that bypasses the window manager.
bool shows_theme(const QWindow* window) {
  return window->isExposed() && !(window->flags() & Qt::BypassWindowManagerHint);
}

// Halfway from Moru to Vayl the `md` radius is 10, between 8 and 12. At the end the target itself
// is returned, so no rounding is left over.
ThemeVariant between(const ThemeVariant& from, const ThemeVariant& to, double progress) {
  if (progress >= 1) return to;
  return {to.theme,
          blend(from.colors, to.colors, progress),
          {.md = std::lerp(from.radius.md, to.radius.md, progress)}};
}

}  // namespace

const ThemeVariant& current() { return in_force(); }

void load_fonts() {
  embed_fonts();
  // These are the weights 400, 500 and 600, to which the predefined text styles resolve.
  for (const char* weight : {"Regular", "Medium", "SemiBold"}) {
    QFontDatabase::addApplicationFont(QStringLiteral(":/theme/fonts/Inter-%1.otf").arg(weight));
  }
}

void apply(const ThemeVariant& variant) {
  delete running_change();
  set(variant);
}

void change_to(const ThemeVariant& variant) {
  // A window that is about to appear shall not begin with the old look.
  if (std::ranges::none_of(QGuiApplication::allWindows(), shows_theme)) return apply(variant);
  delete running_change();
  auto* animation = new QVariantAnimation(qApp);
  running_change() = animation;
  animation->setDuration(change_ms);
  animation->setStartValue(0.0);
  animation->setEndValue(1.0);
  // Both ends are captured as copies. If a change interrupts another, `from` is the blend last
  // shown, so the colours go on from there without a jump.
  QObject::connect(animation, &QVariantAnimation::valueChanged, qApp,
                   [from = current(), to = variant](const QVariant& progress) {
                     set(between(from, to, progress.toDouble()));
                   });
  animation->start(QAbstractAnimation::DeleteWhenStopped);
}

QPalette palette_of(const ColorTokens& colors) {
  QPalette palette;
  // Active and inactive windows get the same colour, so widgets keep their look when the window
  // loses the focus.
  auto color_role = [&](QPalette::ColorRole role, Color color, Color disabled) {
    palette.setColor(QPalette::Active, role, color);
    palette.setColor(QPalette::Inactive, role, color);
    palette.setColor(QPalette::Disabled, role, disabled);
  };
  const auto& [bg, text] = std::tie(colors.bg, colors.text);
  const Color on_brand = colors.on_solid(bg.brand);
  color_role(QPalette::Window, bg.base, bg.base);
  color_role(QPalette::WindowText, text.primary, text.disabled);
  color_role(QPalette::Base, bg.control, bg.muted);
  color_role(QPalette::AlternateBase, bg.raised, bg.raised);
  color_role(QPalette::Text, text.primary, text.disabled);
  color_role(QPalette::PlaceholderText, colors.legible(text.disabled, bg.control), text.disabled);
  color_role(QPalette::Button, bg.base, bg.muted);
  color_role(QPalette::ButtonText, text.primary, text.disabled);
  color_role(QPalette::BrightText, text.danger, text.disabled);
  color_role(QPalette::Highlight, bg.brand, bg.muted);
  color_role(QPalette::HighlightedText, on_brand, text.disabled);
  color_role(QPalette::Link, text.brand, text.disabled);
  color_role(QPalette::LinkVisited, text.brand, text.disabled);
  color_role(QPalette::ToolTipBase, bg.base, bg.base);
  color_role(QPalette::ToolTipText, text.primary, text.primary);
  color_role(QPalette::Light, bg.raised, bg.raised);
  color_role(QPalette::Midlight, bg.hover, bg.hover);
  color_role(QPalette::Mid, bg.muted, bg.muted);
  color_role(QPalette::Dark, bg.strong, bg.strong);
  color_role(QPalette::Shadow, colors.fill.shadow, colors.fill.shadow);
  return palette;
}

}  // namespace theme
