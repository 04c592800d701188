/*
 * Checks how the edge's error codes are read and how the MTU inside the tunnel follows from that
 * of the path.
 */
#include <gtest/gtest.h>

#include "exolane_vayl_client/error_code.h"
#include "exolane_vayl_client/inner_mtu.h"

namespace exolane_vayl_client {
namespace {

TEST(ErrorCode, IsReadExactly) {
  EXPECT_EQ(error_code_from_header_value("vnet-rejected"), ErrorCode::VnetRejected);
  // A tab counts as text, so the last of these is an unknown token and not NotText.
  for (std::string token : {"VNET-REJECTED", "vnet-rejected ", "", "a\tb"})
    EXPECT_EQ(error_code_from_header_value(token).error().to_text(),
              "unknown VAYL error token: " + token);
  for (auto bytes : {"\x7f", "\x80", "a\nb"})
    EXPECT_EQ(error_code_from_header_value(bytes).error().kind, ParseError::NotText);
  EXPECT_EQ(error_code_from_transport_code(255).error().to_text(),
            "unknown VAYL transport error code: 0xff");
}

TEST(InnerMtu, StaysInItsRange) {
  // 1320 - 53 = 1267 lies within the range. 0 - 53 is negative, as the subtraction is done in int,
  // and is raised to 1200 instead of wrapping around.
  for (auto [path, inner] : {std::pair{0, 1200}, {1253, 1200}, {1320, 1267}, {65535, 1420}})
    EXPECT_EQ(inner_mtu_from_pmtu(std::uint16_t(path)), inner);
}

}  // namespace
}  // namespace exolane_vayl_client
