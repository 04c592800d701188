/*
 * Picks readable colours for a background and mixes whole variants. Backgrounds may be
 * translucent, so on_solid() and legible() first lay them over `bg.base` and measure contrast
 * against what is really seen.
 */
#include "theme/color_tokens.h"

namespace theme {

Color ColorTokens::on_solid(Color background) const {
  const Color seen = over(background, bg.base);
  if (contrast(text.on_solid, seen) >= least_contrast()) return text.on_solid;
  return contrast(text.strong, seen) > contrast(text.inverse, seen) ? text.strong : text.inverse;
}

Color ColorTokens::legible(Color color, Color background) const {
  const Color seen = over(background, bg.base);
  Color found = over(color, seen);
  for (int step = 1; contrast(found, seen) < least_contrast() && step <= 20; ++step) {
    // Each step starts again from the original colour, so step 5 is a quarter of the way to
    // `text.strong`. Step 20 is that colour itself and ends the search, even if its contrast is
    // still too low.
    found = blend(over(color, seen), text.strong, step / 20.0);
  }
  return found;
}

ColorTokens blend(const ColorTokens& from, const ColorTokens& to, double progress) {
  const ColorTokens& nearer = progress < 0.5 ? from : to;
  if (progress <= 0 || progress >= 1 || from.high_contrast || to.high_contrast) return nearer;
  // Brightness and high_contrast cannot be mixed and come from the nearer variant; from 0.5 on,
  // that is `to`.
  ColorTokens mixed = nearer;
// The groups of the list have unnamed types, so each becomes a generic lambda that is called at
// its end with the same group of all three variants. Nested groups nest their lambdas.
#define GROUP(name) [progress](auto& out, const auto& a, const auto& b) {
#define COLOR(name, ...) out.name = blend(a.name, b.name, progress);
#define END_GROUP(name) \
  }                     \
  (out.name, a.name, b.name);
  [progress](auto& out, const auto& a, const auto& b) {
#include "theme/color_tokens.inc"
  }(mixed, from, to);
#undef GROUP
#undef COLOR
#undef END_GROUP
  return mixed;
}

}  // namespace theme
