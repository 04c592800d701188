/*
 * Checks that types with a `to_text` member or free function format through fmt as their text, and
 * that the ASCII case helpers leave other characters alone.
 */
#include "text/format.h"

#include <gtest/gtest.h>

#include "text/ascii.h"

namespace sample {

struct Version {
  int major;
  std::string to_text() const { return "v" + std::to_string(major); }
};

enum class Colour { red };
std::string_view to_text(Colour) { return "red"; }

enum class Mute { yes };

}  // namespace sample

static_assert(text::Displayable<sample::Version> && text::Displayable<sample::Colour>);
// Were std::string displayable, the formatter template would compete with fmt's own for it.
static_assert(!text::Displayable<sample::Mute> && !text::Displayable<std::string>);

TEST(Format, TakesEveryTypeWithATextForm) {
  EXPECT_EQ(fmt::format("{} {}", sample::Version(3), sample::Colour::red), "v3 red");
  EXPECT_EQ(fmt::format("[{:>5}] [{:<4}]", sample::Version(3), sample::Colour::red),
            "[   v3] [red ]");
}

TEST(Ascii, ChangesAndIgnoresCaseOfAsciiLettersOnly) {
  EXPECT_EQ(text::to_lower("Content-TYPE @[Ü"), "content-type @[Ü");
  EXPECT_EQ(text::to_upper("9f `{ü"), "9F `{ü");
  EXPECT_TRUE(text::equal_ignoring_case("Keep-Alive", "keep-alivE"));
  // These two differ by the bit 0x20 alone, as the two cases of a letter do, but are no letters.
  EXPECT_FALSE(text::equal_ignoring_case("@", "`"));
  EXPECT_FALSE(text::equal_ignoring_case("close", "closed"));
}
