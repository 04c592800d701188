#include "huffman/huffman.h"

#include <gtest/gtest.h>

#include <optional>

#include "text/bytes.h"

namespace {

std::string encoded(std::string_view text) {
  std::string code(huffman::encoded_size(text), '\0');
  EXPECT_EQ(huffman::encode(text, text::writable_bytes_of(code)), code.size());
  return code;
}

std::optional<std::string> decoded(std::string_view code) {
  std::string text;
  if (!huffman::decode(text::bytes_of(code), text)) return std::nullopt;
  return text;
}

TEST(Huffman, AgreesWithTheExamplesOfTheStandard) {
  const std::pair<std::string_view, std::string_view> examples[] = {
      {"", ""},
      {"www.example.com", "\xf1\xe3\xc2\xe5\xf2\x3a\x6b\xa0\xab\x90\xf4\xff"},
      {"custom-value", "\x25\xa8\x49\xe9\x5b\xb8\xe8\xb4\xbf"},
      {"302", "\x64\x02"},
      {"\n", "\xff\xff\xff\xf3"},
  };
  for (auto [text, code] : examples) {
    EXPECT_EQ(encoded(text), code);
    EXPECT_EQ(decoded(code), text);
  }
}

TEST(Huffman, EveryPairOfBytesComesBack) {
  for (int pair = 0; pair < 65536; ++pair) {
    const std::string text = {static_cast<char>(pair >> 8), static_cast<char>(pair)};
    ASSERT_EQ(decoded(encoded(text)), text);
  }
}

TEST(Huffman, RefusesBadEndings) {
  EXPECT_EQ(decoded("\x1f"), "a");
  EXPECT_FALSE(decoded("\x1e")) << "a padding bit is clear";
  EXPECT_FALSE(decoded("\x1f\xff")) << "more than seven bits of padding";
  EXPECT_FALSE(decoded("\xff\xff\xff\xff")) << "the end-of-string symbol";
}

}  // namespace
