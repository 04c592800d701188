#pragma once

#include "theme/color_tokens.h"
#include "theme/layout_tokens.h"

namespace theme {

// The two looks of the app: Vayl for consumers, Moru for organisations and until the product is
// known.
enum class Theme { Vayl, Moru };

// A theme in the light or dark, and all that components read of it. There are six, which live for
// ever.
struct ThemeVariant {
  Theme theme = Theme::Moru;
  ColorTokens colors;
  Radius radius;
};

// Vayl has no high contrast of its own; its ordinary variants serve there.
const ThemeVariant& variant_of(Theme theme, Brightness brightness, bool high_contrast = false);

}  // namespace theme
