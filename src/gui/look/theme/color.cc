/*
 * Calculates with colours packed as 0xAARRGGBB. A shift selects the channel: 24 for alpha, 16 for
 * red, 8 for green and 0 for blue. Channels are worked on as doubles and rounded only when they
 * are packed again; over() is a blend() whose progress is the alpha of the upper colour.
 */
#include "theme/color.h"

#include <cmath>

namespace theme {
namespace {

double channel(Color color, int shift) { return (color.argb >> shift) & 0xFF; }

double luminance(Color color) {
  auto linear = [&](int shift) {
    const double value = channel(color, shift) / 255;
    // Undoes the sRGB curve, because the weights below apply to linear light.
    return value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
  };
  return 0.2126 * linear(16) + 0.7152 * linear(8) + 0.0722 * linear(0);
}

}  // namespace

Color Color::with_alpha(double opacity) const {
  // The limits keep the value within eight bits, so the shift below loses nothing. An opacity of
  // 0.5 gives 127.5, rounded to 128.
  const auto value = static_cast<std::uint32_t>(std::lround(std::clamp(opacity, 0.0, 1.0) * 255));
  return {(argb & 0x00FFFFFF) | value << 24};
}

Color blend(Color from, Color to, double progress) {
  std::uint32_t mixed = 0;
  for (int shift = 0; shift < 32; shift += 8) {
    // A progress outside 0 to 1 goes beyond both colours, hence the limits below.
    const double value = std::lerp(channel(from, shift), channel(to, shift), progress);
    mixed |= static_cast<std::uint32_t>(std::lround(std::clamp(value, 0.0, 255.0))) << shift;
  }
  return {mixed};
}

Color over(Color top, Color bottom) {
  // The upper colour is made opaque first, so its alpha counts only as progress and the result
  // stays opaque. Black with alpha 128 on white gives 0xFF7F7F7F.
  return blend(bottom, {top.argb | 0xFF000000}, top.alpha() / 255.0);
}

double contrast(Color a, Color b) {
  const auto [darker, lighter] = std::minmax(luminance(a), luminance(b));
  return (lighter + 0.05) / (darker + 0.05);
}

}  // namespace theme
