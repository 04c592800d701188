#pragma once

#include <QColor>
#include <cstdint>

namespace theme {

// A colour as the tokens give it, 0xAARRGGBB. It converts to Qt's.
struct Color {
  std::uint32_t argb = 0;

  constexpr int alpha() const { return static_cast<int>(argb >> 24); }
  // The same colour with this opacity, from 0 to 1.
  Color with_alpha(double opacity) const;
  // The same colour with its own opacity multiplied.
  Color faded(double factor) const { return with_alpha(alpha() / 255.0 * factor); }

  operator QColor() const { return QColor::fromRgba(argb); }
  friend constexpr bool operator==(Color, Color) = default;
};

inline constexpr Color transparent{0};

// The colour between two, channel by channel: `from` at 0, `to` at 1.
Color blend(Color from, Color to, double progress);

// The colour that is seen where `top`, which may be translucent, lies on an opaque colour.
Color over(Color top, Color bottom);

// How well two opaque colours can be told apart, from 1 to 21, as WCAG 2 defines it.
double contrast(Color a, Color b);

}  // namespace theme
