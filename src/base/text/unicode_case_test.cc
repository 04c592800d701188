/*
 * Checks lowering in several scripts, with a stray byte that must stay.
 */
#include "text/unicode_case.h"

#include <gtest/gtest.h>

TEST(UnicodeCase, LowersEveryScript) {
  EXPECT_EQ(text::to_lower_unicode("Straße İzmir ÀÞŸ ĀĂĴ ЖЁ ΑΣ ẞ Ꮿ \U0001E921 漢字 \xff Z"),
            "straße i\u0307zmir àþÿ āăĵ жё ασ ß ꮿ \U0001E943 漢字 \xff z");
}
