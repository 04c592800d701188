#pragma once

#include <QFont>

#include "theme/color_tokens.h"

namespace theme {

// Picks a colour of the variant in force whenever it is needed, so that a change of theme reaches
// it:
// `[](auto& colors) { return colors.text.danger; }`.
using ColorOf = Color (*)(const ColorTokens&);

// One step of the type scale. A caller that needs a variation copies it:
// `theme::body12.in([](auto& colors) { return colors.text.secondary; })`.
struct TextStyle {
  static constexpr int bold = 0;  // 600 in the Vayl theme, 500 in the Moru theme

  int size = 14;
  int line_height = 20;
  int weight = 400;
  ColorOf color = [](const ColorTokens& colors) { return colors.text.primary; };
  bool monospace = false;

  constexpr TextStyle in(ColorOf other) const {
    TextStyle copy = *this;
    copy.color = other;
    return copy;
  }
  constexpr TextStyle sized(int new_size, int new_line_height) const {
    TextStyle copy = *this;
    copy.size = new_size;
    copy.line_height = new_line_height;
    return copy;
  }
  constexpr TextStyle weighing(int new_weight) const {
    TextStyle copy = *this;
    copy.weight = new_weight;
    return copy;
  }

  QFont font() const;
};

inline constexpr TextStyle body12{12, 16};
inline constexpr TextStyle body13{13, 20};
inline constexpr TextStyle body14{14, 20};
inline constexpr TextStyle body16{16, 24};
inline constexpr TextStyle bold12{12, 16, TextStyle::bold};
inline constexpr TextStyle bold13{13, 20, TextStyle::bold};
inline constexpr TextStyle bold14{14, 20, TextStyle::bold};
inline constexpr TextStyle bold16{16, 24, TextStyle::bold};
inline constexpr TextStyle bold20{20, 28, TextStyle::bold};
inline constexpr TextStyle heading16{16, 24, 600};
inline constexpr TextStyle heading24{24, 32, 600};
inline constexpr TextStyle heading30{30, 38, 600};

inline constexpr ColorOf secondary_text = [](const ColorTokens& colors) {
  return colors.text.secondary;
};
inline constexpr ColorOf danger_text = [](const ColorTokens& colors) { return colors.text.danger; };

inline constexpr TextStyle body14_secondary = body14.in(secondary_text);
inline constexpr TextStyle error14 = body14.in(danger_text);
inline constexpr TextStyle monospace13{
    13, 20, 400, [](const ColorTokens& colors) { return colors.text.primary; }, true};

}  // namespace theme
