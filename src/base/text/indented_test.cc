/*
 * Checks the layout of nested debug text, with brackets inside quotes, empty lists and socket
 * addresses kept whole.
 */
#include "text/indented.h"

#include <gtest/gtest.h>

namespace text {
namespace {

TEST(Indented, HasALineForEachPart) {
  EXPECT_EQ(
      indented(
          R"(Ok(Trace { colo: "a, \"(b", hops: [Hop { ttl: 1 }, Hop { ttl: 2 }], errors: [] }))"),
      R"(Ok(
    Trace {
        colo: "a, \"(b",
        hops: [
            Hop {
                ttl: 1,
            },
            Hop {
                ttl: 2,
            },
        ],
        errors: [],
    },
))");
  // The inner brackets belong to the address, so only the outer pair opens a level.
  EXPECT_EQ(indented("[[2001:db8::1]:53]"), "[\n    [2001:db8::1]:53,\n]");
  EXPECT_EQ(indented("Dns"), "Dns");
  EXPECT_EQ(indented("{"), "{\n    ");  // whatever it is given
}

}  // namespace
}  // namespace text
