/*
 * Checks the sharing of widths and the moving of a boundary with plain numbers, without any
 * widget.
 */
#include "tables/column_widths.h"

#include <gmock/gmock.h>

namespace tables {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;

TEST(ColumnWidths, AreShared) {
  const std::vector<TableColumn> columns = {{"Address", 180, 2}, {"Description", 150, 1}};
  EXPECT_THAT(share_width(columns, 552), ElementsAre(368, 184));
  // The shares are 266.7 and 133.3. The second rises to its least width of 150, which makes 416.7
  // in all, and both shrink by 400 / 416.7 = 0.96.
  EXPECT_THAT(share_width(columns, 400),
              ElementsAre(DoubleNear(255.9, 0.1), DoubleNear(144.0, 0.1)));
  EXPECT_THAT(share_width({{"A", {}, 0}, {"B", {}, 0}}, 400), ElementsAre(64, 64));
}

TEST(ColumnWidths, FitANarrowTable) {
  const std::vector<TableColumn> columns = {{"Address", 180, 2}, {"Description", 150, 1}};
  // Both columns need their least widths, 330 together, and are halved to fit into 165.
  EXPECT_THAT(share_width(columns, 165), ElementsAre(90, 75));
}

TEST(ColumnWidths, ABoundaryMovesBetweenItsNeighbours) {
  const std::vector<double> least = {100, 100};
  for (const auto& [distance, left, right] :
       {std::tuple{50.0, 350.0, 250.0}, {500.0, 500.0, 100.0}, {-500.0, 100.0, 500.0}}) {
    std::vector<double> widths = {300, 300, 80};
    move_boundary(widths, least, 0, distance);
    EXPECT_THAT(widths, ElementsAre(left, right, 80));
  }
  // If the right column took its 100, 20 would be left for the other, which needs 100 too: nothing
  // moves.
  std::vector<double> narrow = {60, 60};
  move_boundary(narrow, least, 0, 10);
  EXPECT_THAT(narrow, ElementsAre(60, 60));
}

}  // namespace
}  // namespace tables
