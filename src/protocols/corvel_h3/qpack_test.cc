/*
 * Pins the QPACK coder to exact bytes, written as hex. The sections start with 0000, the two empty
 * prefix numbers, followed by the field lines. The tests cover the choice of line form in both
 * directions, the error for each kind of bad input, the size budget to the exact unit, and the
 * integer code at its edges.
 */
#include "corvel_h3/qpack.h"

#include <gtest/gtest.h>

#include "text/hex.h"

namespace corvel_h3::qpack {
namespace {

auto decoded(std::string_view hex, std::uint64_t max_size = 1000) {
  return decode(text::from_hex(hex).value(), max_size);
}

TEST(Qpack, ChoosesTheShortestLine) {
  // In 5f09821003 the name index is 15 + 9 = 24, and 82 announces two bytes of Huffman's code for
  // "201". In ff23 the index is 63 + 35 = 98.
  const std::pair<Header, std::string> lines[] = {
      {{":method", "CONNECT"}, "cf"},
      {{"content-type", "application/json"}, "ee"},
      {{":status", "100"}, "ff00"},
      {{"x-frame-options", "sameorigin"}, "ff23"},
      {{":status", "201"}, "5f09821003"},
      {{":authority", ""}, "5080"},
      // The codes of RFC 7541 appendix C.4.
      {{":authority", "www.example.com"}, "508cf1e3c2e5f23a6ba0ab90f4ff"},
      {{"custom-key", "custom-value"}, "2f0125a849e95ba97d7f8925a849e95bb8e8b4bf"},
      {{"~", "\xff"}, "217e01ff"}};
  for (const auto& [header, line] : lines) {
    EXPECT_EQ(text::to_hex(encode({&header, 1})), "0000" + line);
    EXPECT_EQ(decoded("0000" + line), Headers{header});
  }
}

TEST(Qpack, NamesLoseTheirCaseAndValuesKeepIt) {
  // The value "get" must come back as it was, and not match the table's "GET".
  EXPECT_EQ(decode(encode(Headers{{"ETag", "A"}, {"X-Custom", "B"}, {":method", "get"}}), 1000),
            (Headers{{"etag", "A"}, {"x-custom", "B"}, {":method", "get"}}));
}

TEST(Qpack, ReadsTheExampleOfTheStandard) {
  EXPECT_EQ(decoded("0000510b2f696e6465782e68746d6c"), (Headers{{":path", "/index.html"}}));
}

TEST(Qpack, RefusesWhatItCannotRead) {
  // ff24 and 5f54 both name index 99, one past the table's end. In 5181ff the coded string is
  // eight set bits, more padding than Huffman's code allows.
  const std::pair<std::string_view, Error> sections[] = {
      {"00", Error::Truncated},
      {"0000510b2f", Error::Truncated},
      {"000051", Error::Truncated},
      {"0000ffffffffffffffffffff01", Error::Truncated},
      {"0000ff8080808080808080808000", Error::Truncated},
      {"0000ff24", Error::InvalidStaticIndex},
      {"00005f5400", Error::InvalidStaticIndex},
      {"000091", Error::DynamicReference},
      {"00004100", Error::DynamicReference},
      {"000010", Error::DynamicReference},
      {"00000000", Error::DynamicReference},
      {"00005181ff", Error::HeaderListTooLarge}};
  for (auto [section, error] : sections)
    EXPECT_EQ(decoded(section), std::unexpected(error)) << section;
}

TEST(Qpack, EachFieldIsCharged) {
  // 0xd1 stands for ":method: GET", which costs 7 + 3 + 32 = 42; two of them cost 84.
  EXPECT_TRUE(decoded("0000d1", 42));
  EXPECT_EQ(decoded("0000d1", 41), std::unexpected(Error::HeaderListTooLarge));
  EXPECT_EQ(decoded("0000d1d1", 83), std::unexpected(Error::HeaderListTooLarge));
  // 10 + 15 + 32 = 57 counts the decoded value, although only 12 coded bytes arrive.
  EXPECT_TRUE(decoded("0000508cf1e3c2e5f23a6ba0ab90f4ff", 57));
  EXPECT_FALSE(decoded("0000508cf1e3c2e5f23a6ba0ab90f4ff", 56));
}

TEST(Qpack, Integers) {
  // 31 fills the five-bit prefix exactly and needs a zero byte after it. The largest value uses
  // all ten further bytes.
  for (const auto& [value, form] : {std::pair<std::uint64_t, std::string>{10, "0a"},
                                    {31, "1f00"},
                                    {1337, "1f9a0a"},
                                    {UINT64_MAX, "1fe0ffffffffffffffff01"}}) {
    std::vector<std::uint8_t> bytes;
    encode_int(value, 0, 5, bytes);
    EXPECT_EQ(text::to_hex(bytes), form);
    octets::ByteReader in(bytes);
    EXPECT_EQ(decode_int(in, 5), value);
  }
}

}  // namespace
}  // namespace corvel_h3::qpack
