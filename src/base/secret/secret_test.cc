/*
 * Checks that secrets are wiped, moved, compared and encoded as their header promises. The array
 * forms of new and delete are replaced for the whole test program, so that release() can copy a
 * watched block just before it is freed. A test calls watch() while the text is alive and
 * afterwards compares `released` with zeros.
 */
#include "secret/secret.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "secret/base64.h"
#include "text/format.h"

using secret::Bytes;
using secret::Text;

// Whoever includes the header that formats everything still cannot format a secret.
static_assert(fmt::is_formattable<text::Base64Error>());
static_assert(!fmt::is_formattable<Text>() && !fmt::is_formattable<Bytes>());
static_assert(!std::is_convertible_v<Text, std::string_view>);

namespace {
constexpr std::string_view plain = "correct horse battery staple";
}

// ---- What memory holds when it is released: looked at on its way to free(). ----
// The thread sanitizer brings operators of its own.
#if !__has_feature(thread_sanitizer)

namespace {

const void* watched = nullptr;
std::optional<std::string> released;

void release(void* memory) {
  // Copies plain.size() bytes, so a watched text must be at least that long. The copy has to come
  // before free(), after which the block may not be read. The string allocates with the plain
  // operator new, so this does not call itself.
  if (memory && memory == watched) released.emplace(static_cast<const char*>(memory), plain.size());
  std::free(memory);
}

void watch(const Text& text) {
  watched = text.reveal().data();
  released.reset();
}

const std::string wiped(plain.size(), '\0');

}  // namespace

void* operator new[](std::size_t size) { return std::malloc(size); }
void operator delete[](void* memory) noexcept { release(memory); }
void operator delete[](void* memory, std::size_t) noexcept { release(memory); }

TEST(Secret, IsWipedWhenItGoes) {
  {
    Text text(plain);
    watch(text);
    EXPECT_EQ(text.reveal(), plain);
    EXPECT_FALSE(released);
  }
  EXPECT_EQ(released, wiped);
}

TEST(Secret, IsWipedWhenAnotherTakesItsPlace) {
  Text text(plain);
  watch(text);
  // Assignment swaps the blocks, and the old one goes with the temporary, so it is already
  // released on the next line.
  text = Text("another");
  EXPECT_EQ(released, wiped);
  EXPECT_EQ(text.reveal(), "another");
}

TEST(Secret, MovesWithoutACopy) {
  Text first(plain);
  watch(first);
  {
    Text second = std::move(first);
    EXPECT_EQ(second.reveal().data(), watched);
    // The move left a null pointer and size 0 behind, which reveal() shows as an empty text.
    EXPECT_EQ(first.reveal(), "");  // NOLINT(bugprone-use-after-move)
    EXPECT_FALSE(released);
  }
  EXPECT_EQ(released, wiped);
}

#endif

TEST(Secret, LeavesNothingInTheStringItIsTakenFrom) {
  // Five characters fit inside the string object, while 56 need a heap block, so both places a
  // string can keep its text are covered.
  for (std::string source : {std::string("short"), std::string(plain) + std::string(plain)}) {
    std::string expected = source;
    Text text = Text::take(source);
    EXPECT_EQ(text.reveal(), expected);
    EXPECT_EQ(source, "");
    std::string_view memory(source.data(), expected.size());
    EXPECT_TRUE(std::ranges::all_of(memory, [](char c) { return c == '\0'; }));
  }
}

TEST(Secret, ComparesAndHidesItsContent) {
  EXPECT_EQ(Text(plain), Text(plain));
  EXPECT_NE(Text("abc"), Text("abd"));
  EXPECT_NE(Text("abc"), Text("ab"));
  // The first has no block and the second a block of no bytes; both have size 0, and that makes
  // them equal.
  EXPECT_EQ(Text(), Text(""));
  EXPECT_EQ(Text(plain).to_debug(), "REDACTED");
}

TEST(Secret, ConvertsToBase64AndBack) {
  Bytes key(4);
  // Four times 11111011 is cut into 111110, 111111, 101111, 111011, which are "+/v7", and the last
  // byte gives 111110 and 110000, which are "+w".
  std::ranges::fill(key.reveal(), 0xfb);
  EXPECT_EQ(secret::to_base64(key).reveal(), "+/v7+w==");
  EXPECT_EQ(secret::to_base64(key, text::Base64::url).reveal(), "-_v7-w");
  EXPECT_EQ(secret::from_base64(Text("+/v7+w==")), key);
  EXPECT_FALSE(secret::from_base64(Text("+/v7+w")));
}
