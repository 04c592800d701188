/*
 * Works out column widths as plain numbers: either all of them from the flex shares, or two
 * neighbours when their boundary is dragged.
 */
#include "tables/column_widths.h"

#include <numeric>

namespace tables {

std::vector<double> share_width(const std::vector<TableColumn>& columns, double available) {
  int shares = 0;
  for (const auto& column : columns) shares += column.flex;
  // Avoids a division by zero when no column has a flex; each then gets its least width.
  if (shares == 0) shares = static_cast<int>(columns.size());
  std::vector<double> widths;
  for (const auto& column : columns) {
    widths.push_back(
        std::max(available * column.flex / shares, column.least_width.value_or(usual_least_width)));
  }
  const double sum = std::accumulate(widths.begin(), widths.end(), 0.0);
  if (sum > available) {
    // A negative `available` counts as 0, so no width becomes negative.
    for (double& width : widths) width *= std::max(available, 0.0) / sum;
  }
  return widths;
}

void move_boundary(std::vector<double>& widths, const std::vector<double>& least, std::size_t index,
                   double distance) {
  auto least_of = [&](std::size_t column) {
    return column < least.size() ? least[column] : usual_least_width;
  };
  // The sum of the two stays the same. With widths of 300 and 300, least widths of 100 and a
  // distance of 500, the left one stops at 500 and the right one keeps 100.
  const double both = widths.at(index) + widths.at(index + 1);
  const double most = both - least_of(index + 1);
  if (most < least_of(index)) return;  // too narrow for any choice
  widths[index] = std::clamp(widths[index] + distance, least_of(index), most);
  widths[index + 1] = both - widths[index];
}

}  // namespace tables
