/*
 * Builds the six variants at compile time from a table with one column for each, and picks one of
 * them. The table is included in the middle of an initializer, so its groups and colours must
 * stand in the order of the members of ColorTokens.
 */
#include "theme/variants.h"

namespace theme {
namespace {

// The colours of one column of the table, counted from 0.
constexpr ColorTokens column(std::size_t number, Brightness brightness,
                             bool high_contrast = false) {
  // With number 1, COLOR(name, a, b, c, d, e, f) becomes {b}. A row with too few values would
  // still compile and give 0 for the rest.
  return {
#define GROUP(name) {
#define COLOR(name, ...) {std::array<std::uint32_t, 6>{__VA_ARGS__}[number]},
#define END_GROUP(name) \
  }                     \
  ,
#include "theme/color_tokens.inc"
#undef GROUP
#undef COLOR
#undef END_GROUP
      brightness, high_contrast};
}

constexpr Radius vayl_radius{.md = 12};

constexpr ThemeVariant moru_light{Theme::Moru, column(0, Brightness::Light), {}};
constexpr ThemeVariant moru_dark{Theme::Moru, column(1, Brightness::Dark), {}};
constexpr ThemeVariant moru_high_contrast_light{
    Theme::Moru, column(2, Brightness::Light, true), {}};
constexpr ThemeVariant moru_high_contrast_dark{Theme::Moru, column(3, Brightness::Dark, true), {}};
constexpr ThemeVariant vayl_light{Theme::Vayl, column(4, Brightness::Light), vayl_radius};
constexpr ThemeVariant vayl_dark{Theme::Vayl, column(5, Brightness::Dark), vayl_radius};

}  // namespace

const ThemeVariant& variant_of(Theme theme, Brightness brightness, bool high_contrast) {
  const bool dark = brightness == Brightness::Dark;
  // Asked before high contrast, which therefore has no effect on Vayl.
  if (theme == Theme::Vayl) return dark ? vayl_dark : vayl_light;
  if (high_contrast) return dark ? moru_high_contrast_dark : moru_high_contrast_light;
  return dark ? moru_dark : moru_light;
}

}  // namespace theme
