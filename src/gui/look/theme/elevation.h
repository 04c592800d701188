#pragma once

#include <array>

#include "theme/color_tokens.h"

namespace theme {

// A blurred copy of a shape under it.
struct Shadow {
  Color color;
  double down = 0;
  double blur = 0;
  double spread = 0;
};

// Under the thumb of a switch, in the order in which they are painted.
inline std::array<Shadow, 2> thumb_shadow(Brightness brightness) {
  if (brightness == Brightness::Dark) return {{{{0x1AFFFFFF}, 0, 1, 0.5}, {{0x4D000000}, 1, 2}}};
  return {{{{0x1F000000}, 0, 1, 0.5}, {{0x14000000}, 1, 2}}};
}

// Under open lists and menus, and under dialogs and toasts.
inline constexpr Shadow popup_shadow{{0x1A1D1D1D}, 2, 10};
inline constexpr Shadow dialog_shadow{{0x1A1D1D1D}, 2, 20};

}  // namespace theme
