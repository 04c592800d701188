/*
 * Checks codes against fixed values at fixed times, then lets generate_code and verify agree with
 * each other under a test clock. The edges covered are partial hours, the epoch, and codes with a
 * leading zero.
 */
#include "registration/override_codes.h"

#include "async/testing.h"
#include "record/outcome.h"

namespace registration {
namespace {

using namespace std::chrono_literals;

// Lies 800 seconds into its hour, whose counter is 472222.
constexpr std::chrono::sys_seconds noon(1'700'000'000s);

DisableForTimeOverride lasting(std::uint32_t seconds) {
  return {.seconds = seconds, .secret = secret::Text("correct horse")};
}

// The codes come from another implementation.
TEST(OverrideCodes, LoseAnHourWithEachHour) {
  DisableForTimeOverride override = lasting(3 * 3600);
  EXPECT_EQ(override.verify_at(7982612, noon), 3u);
  EXPECT_EQ(override.verify_at(3380919, noon), 2u);
  EXPECT_EQ(override.verify_at(9777145, noon), 1u);
  EXPECT_EQ(override.verify_at(323251, noon), std::nullopt);  // too old
  EXPECT_EQ(override.verify_at(323251, noon - 3h), 3u);       // entered as 0323251
  // The last seven digits are right, but input is not reduced to seven digits, so a longer number
  // cannot match.
  EXPECT_EQ(override.verify_at(10'323'251, noon - 3h), std::nullopt);
}

TEST(OverrideCodes, CountWholeHours) {
  // 3599 / 3600 is 0, so not even the current hour is tried; 7199 seconds below give one hour.
  EXPECT_EQ(lasting(3599).verify_at(7982612, noon), std::nullopt);
  EXPECT_EQ(lasting(2 * 3600 - 1).verify_at(7982612, noon), 1u);
  EXPECT_EQ(lasting(2 * 3600 - 1).verify_at(3380919, noon), std::nullopt);
}

TEST(OverrideCodes, DoNotReachBackBeyondTheEpoch) {
  std::chrono::sys_seconds epoch;
  // The time lies in hour 0, the first one tried, so the full 1193046 hours are granted.
  EXPECT_EQ(lasting(~0u).verify_at(1405177, epoch + 3599s), ~0u / 3600);
  // One step back is a second before the epoch, which ends a search of over a million hours.
  EXPECT_EQ(lasting(~0u).verify_at(1, epoch + 3599s), std::nullopt);
}

TEST(OverrideCodes, GrantWhatTheyWereGeneratedFor) {
  async::Runtime runtime({.test_clock = true});
  runtime.set_wall_time(noon);
  OverrideCodes codes{lasting(3 * 3600)};
  EXPECT_EQ(codes.generate_code(3 * 3600), "7982612");
  // A grant of nothing yields the code from three hours ago, which verify no longer accepts.
  EXPECT_EQ(codes.generate_code(0), "0323251");
  EXPECT_EQ(codes.generate_code(3 * 3600 + 1), std::nullopt);
  for (std::uint32_t hours : {1u, 2u, 3u}) {
    auto code = codes.generate_code(hours * 3600);
    EXPECT_EQ(codes.disable_for_time.verify(static_cast<std::uint32_t>(std::stoul(*code))), hours);
  }
  runtime.set_wall_time(timing::WallTime(1h));
  // This code would come from 7200 seconds ago, an hour before the epoch. The next one comes from
  // the epoch itself, hence the code of hour 0.
  EXPECT_EQ(codes.generate_code(3600), std::nullopt);
  EXPECT_EQ(codes.generate_code(2 * 3600), "1405177");
}

TEST(OverrideCodes, AreStoredAsPlainText) {
  std::string_view text = R"({"disable_for_time":{"seconds":7200,"secret":"s3"}})";
  EXPECT_EQ(record::rewritten<OverrideCodes>(text), text);
  EXPECT_EQ(record::rewritten<OverrideCodes>(R"({"disable_for_time":{"seconds":7200}})"),
            "missing field `secret` at line 1 column 36");
  // 4294967296 is one more than 32 bits hold; it is refused, not wrapped to 0.
  EXPECT_EQ(record::rewritten<UninstallProtectionDeviceSecret>(
                R"({"totp":{"seconds":4294967296,"secret":"s3"}})"),
            "invalid value: integer `4294967296`, expected u32 at line 1 column 29");
}

}  // namespace
}  // namespace registration
