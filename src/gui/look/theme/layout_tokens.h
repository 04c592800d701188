#pragma once

namespace theme {

// Distances in logical pixels; each is named after its value.
inline constexpr struct {
  int space0 = 0, space1 = 1, space2 = 2, space4 = 4, space6 = 6, space8 = 8, space10 = 10,
      space12 = 12;
  int space14 = 14, space16 = 16, space20 = 20, space24 = 24, space32 = 32, space36 = 36,
      space40 = 40;
  int space44 = 44, space48 = 48, space56 = 56, space64 = 64, space80 = 80, space96 = 96,
      space112 = 112;
  int space128 = 128, space256 = 256;
} spacing;

// The heights of controls.
inline constexpr struct {
  int xs = 20, sm = 26, base = 36, lg = 40;
} height;

// The radii of corners. Only `md` depends on the theme.
struct Radius {
  double sm = 4;    // check boxes
  double base = 6;  // buttons, fields, tooltips, switches
  double md = 8;    // cards, tables
  double lg = 12;   // dialogs, toasts
  double full = 9999;
};

}  // namespace theme
