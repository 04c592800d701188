#pragma once

#include <QString>
#include <optional>
#include <vector>

// How the columns of a table share its width, in logical pixels.
namespace tables {

struct TableColumn {
  QString label;
  std::optional<double> least_width = {};  // else the usual one
  int flex = 1;                            // its share of the width
  bool resizable = true;                   // by its edge in the header
};

inline constexpr double usual_least_width = 64;

// Shares `available` by flex. A column does not get narrower than its least width, unless all of
// them together are too wide: then they shrink alike, so that nothing is cut off.
std::vector<double> share_width(const std::vector<TableColumn>& columns, double available);

// Moves the boundary after column `index` by `distance`. Only its two neighbours change, within
// their least widths.
void move_boundary(std::vector<double>& widths, const std::vector<double>& least, std::size_t index,
                   double distance);

}  // namespace tables
