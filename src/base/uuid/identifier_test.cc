#include "uuid/identifier.h"

#include <gtest/gtest.h>

#include <bit>
#include <unordered_set>

using uuid::Uuid;

namespace {

constexpr Uuid sample{{0x8f, 0x14, 0xe4, 0x5f, 0xce, 0xea, 0x46, 0x7f,  //
                       0xa2, 0xf4, 0x5e, 0x3b, 0x1c, 0x0d, 0x9a, 0x77}};

}  // namespace

TEST(Uuid, WritesLowerCaseAndReadsEveryForm) {
  EXPECT_EQ(sample.to_text(), "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77");
  EXPECT_EQ(sample.to_simple_text(), "8f14e45fceea467fa2f45e3b1c0d9a77");
  EXPECT_EQ(Uuid().to_text(), "00000000-0000-0000-0000-000000000000");
  for (std::string_view text : {
           "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",
           "8F14E45F-CEEA-467F-A2F4-5E3B1C0D9A77",
           "8f14e45fceea467fa2f45e3b1c0d9a77",
           "{8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77}",
           "urn:uuid:8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",
       }) {
    EXPECT_EQ(Uuid::from_text(text), sample) << text;
  }
}

TEST(Uuid, RefusesOtherTexts) {
  for (std::string_view text : {
           "",
           "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a7",
           "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a777",
           " 8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",
           "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a7g",
           "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a-7",
           "8f14e45fc-eea-467f-a2f4-5e3b1c0d9a77",
           "8f14e45f-ceea-467f-a2f4+5e3b1c0d9a77",
           "{8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",
           "{8f14e45fceea467fa2f45e3b1c0d9a77}",
       }) {
    EXPECT_FALSE(Uuid::from_text(text)) << text;
  }
}

TEST(Uuid, RandomOnesAreOfVersion4AndDiffer) {
  std::unordered_set<Uuid> seen;
  std::array<std::uint8_t, 16> any{}, all;
  all.fill(0xff);
  for (int i = 0; i < 1000; ++i) {
    Uuid uuid = Uuid::random();
    EXPECT_EQ(uuid.to_text()[14], '4');
    EXPECT_NE(std::string("89ab").find(uuid.to_text()[19]), std::string::npos);
    for (std::size_t b = 0; b < 16; ++b) {
      any[b] |= uuid.bytes[b];
      all[b] &= uuid.bytes[b];
    }
    seen.insert(uuid);
  }
  EXPECT_EQ(seen.size(), 1000);
  // Every other bit takes both values: 122 are random.
  int random_bits = 0;
  for (std::size_t b = 0; b < 16; ++b)
    random_bits += std::popcount(static_cast<std::uint8_t>(any[b] & ~all[b]));
  EXPECT_EQ(random_bits, 122);
}
