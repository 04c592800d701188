/*
 * Pins the JSON form of the short byte texts and what happens at their size limits.
 */
#include "settings/byte_texts.h"

#include <gtest/gtest.h>

#include "record/outcome.h"

namespace settings {
namespace {

TEST(ByteTexts, AreWrittenAsTheirBytes) {
  EXPECT_EQ(record::to_json(*GatewayID::of("ab")), "[97,98]");
  EXPECT_EQ(record::to_json(CustomEndpoint::of({ip::Address(1, 2, 3, 4), 5})),
            "[49,46,50,46,51,46,52,58,53]");
  EXPECT_EQ(
      record::to_json(*TrustedSSID::of("ab")),
      R"({"len":2,"ssid":[97,98,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0]})");
  // 255 cannot occur in UTF-8, so the debug text shows the replacement character.
  EXPECT_EQ(record::shown<GatewayID>("[97,255]"), "\"a\uFFFD\"");
}

TEST(ByteTexts, RefuseWhatDoesNotFit) {
  EXPECT_EQ(GatewayID::of(std::string(65, 'a')).error(), "Gateway IDs are at most 64 bytes long");
  EXPECT_TRUE(GatewayID::of(std::string(64, 'a')));
  EXPECT_EQ(TrustedSSID::of(std::string(33, 'a')).error(), "SSIDs are at most 32 bytes long");
  EXPECT_EQ(TrustedSSID::of(std::string(32, 'a'))->name(), std::string(32, 'a'));
  // Sets `len` directly, since `of` would never produce 33.
  EXPECT_EQ((TrustedSSID{.len = 33}.name().error()), "SSIDs are at most 32 bytes long");
  // The longest address fits; only those of the link have an interface.
  ip::SocketAddress longest{ip::Address(0xfe80, 0, 0, 0, 0xffff, 0xffff, 0xffff, 0xffff), 65535,
                            0xffffffff};
  // `CustomEndpoint::of` does not check the size itself, so this test guards the capacity.
  EXPECT_LE(CustomEndpoint::of(longest).bytes.size(), CustomEndpoint::capacity);
}

}  // namespace
}  // namespace settings
