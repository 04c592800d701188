/*
 * Pins down which texts count as versions, how they are written back and how they compare.
 */
#include "semver/version.h"

#include <gtest/gtest.h>

namespace semver {
namespace {

TEST(Version, IsReadFromNumbersAndDotsOnly) {
  const std::pair<const char*, const char*> versions[] = {
      {"1.2", "1.2"},
      {"01.002", "1.2"},
      {"+1.2", "1.2"},
      {"18446744073709551615", "18446744073709551615"}};
  // Leading zeros and plus signs are gone afterwards because only the numbers are kept. The last
  // text is the largest 64-bit number; the refused list below has the one after it, which
  // overflows.
  for (auto [text, shown] : versions) {
    auto version = Version::from_text(text);
    ASSERT_TRUE(version) << text;
    EXPECT_EQ(version->to_text(), shown);
  }
  for (const char* text : {"", ".", "1.", ".1", "1..2", "-1", "+", "++1", " 1", "1 ", "2026.9-beta",
                           "18446744073709551616"}) {
    auto version = Version::from_text(text);
    ASSERT_FALSE(version) << text;
    EXPECT_EQ(version.error().to_text(),
              std::string("The input version string was invalid ") + text);
  }
}

TEST(Version, ComparesNumbersAndTakesMissingOnesForZero) {
  auto compare = [](const char* a, const char* b) {
    // Both results are dereferenced unchecked, so only pass texts that parse.
    return *Version::from_text(a) <=> *Version::from_text(b);
  };
  EXPECT_EQ(compare("1.2", "1.2.0.0"), std::strong_ordering::equal);
  // As plain text "1.10" would sort before "1.9"; as numbers 10 is greater than 9.
  EXPECT_EQ(compare("1.10", "1.9"), std::strong_ordering::greater);
  EXPECT_EQ(compare("2", "1.99.99"), std::strong_ordering::greater);
  EXPECT_EQ(compare("1.2", "1.2.0.1"), std::strong_ordering::less);

  EXPECT_TRUE(is_same_version("2026.9", "2026.9.0.0"));
  EXPECT_TRUE(is_same_version("beta", "beta"));
  // The second text is no version, so the texts themselves are compared, and they differ.
  EXPECT_FALSE(is_same_version("2026.9", "2026.9-beta"));
}

}  // namespace
}  // namespace semver
