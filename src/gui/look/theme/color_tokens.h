#pragma once

#include "theme/color.h"

namespace theme {

enum class Brightness { Light, Dark };

// The colours of a theme variant by their role, written `colors.bg.brand`,
// `colors.text.badge.neutral`:
//
//   bg       what lies behind: `base` for pages and cards, `raised`, `sunken`, `hover`, `muted` (switched off,
//            disabled), `control` (fields), `inverse`, `overlay` (veils), `brand`, and for each kind of message
//            a strong and a subtle colour; `badge` has one for each hue
//   border   lines around cards and fields, and between rows
//   ring     lines around controls; `focus` shows where the keyboard is
//   outline, fill   tooltips and their shadows
//   text     `primary`, `secondary`, `strong`, `disabled`, `inverse`, `on_solid` (on `bg.brand` and
//            `bg.danger`; see `on_solid()` below), `brand` (links), and one for each kind of message
struct ColorTokens {
#define GROUP(name) struct {
#define COLOR(name, ...) Color name;
#define END_GROUP(name) \
  }                     \
  name;
#include "theme/color_tokens.inc"
#undef GROUP
#undef COLOR
#undef END_GROUP
  Brightness brightness = Brightness::Light;
  bool high_contrast = false;

  // The contrast that a text needs: 4.5 in high contrast, else 3.
  double least_contrast() const { return high_contrast ? 4.5 : 3; }

  // For labels on a solid colour such as `bg.brand`: `text.on_solid` where that can be read, else
  // the darkest or lightest text colour.
  Color on_solid(Color background) const;

  // `color`, made darker or lighter until it stands out from what lies behind it.
  Color legible(Color color, Color background) const;
};

// The colours between two variants while the app changes from one to the other. High contrast does
// not pass through in-between colours: it changes half-way.
ColorTokens blend(const ColorTokens& from, const ColorTokens& to, double progress);

}  // namespace theme
