/*
 * Makes and checks codes that each belong to one hour. The time a code grants is not written in it
 * but follows from its age: generate_code picks an hour in the past, and verify searches back from
 * now until it finds that hour. Both must therefore use the same secret, number of seconds and
 * clock.
 */
#include "registration/override_codes.h"

#include <fmt/format.h>
#include <openssl/hmac.h>

#include "async/time.h"
#include "record/describe.h"

namespace registration {

using std::chrono::sys_seconds;

DESCRIBE_RECORD(DisableForTimeOverride) {
  record.field("seconds", seconds);
  record.field("secret", secret);
}

DESCRIBE_RECORD(OverrideCodes) { record.field("disable_for_time", disable_for_time); }

DESCRIBE_RECORD(UninstallProtectionDeviceSecret) { record.field("totp", totp); }

namespace {

constexpr std::chrono::hours step(1);

sys_seconds now() { return std::chrono::floor<std::chrono::seconds>(async::wall_now()); }

// The code of the hour in which `time` lies: TOTP of RFC 6238 with HMAC-SHA-256 and 7 digits.
std::uint32_t hour_code(const secret::Text& secret, sys_seconds time) {
  auto counter = static_cast<std::uint64_t>(time.time_since_epoch() / step);
  std::uint8_t message[8];
  // The counter goes in with its highest byte first, as the standard demands.
  for (int i = 7; i >= 0; --i, counter >>= 8) message[i] = static_cast<std::uint8_t>(counter);

  std::string_view key = secret.reveal();
  std::uint8_t digest[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  HMAC(EVP_sha256(), key.data(), key.size(), message, sizeof message, digest, &size);

  // The offset is at most 15, so the four bytes read end at index 18, within the 32 of SHA-256.
  // The mask drops the top bit, keeping the number within 31 bits.
  const std::uint8_t* at = digest + (digest[size - 1] & 15);
  std::uint32_t number = (at[0] & 127u) << 24 | at[1] << 16 | at[2] << 8 | at[3];
  return number % 10'000'000;
}

}  // namespace

std::optional<std::uint32_t> DisableForTimeOverride::verify(std::uint32_t code) const {
  return verify_at(code, now());
}

std::optional<std::uint32_t> DisableForTimeOverride::verify_at(std::uint32_t code,
                                                               sys_seconds time) const {
  // With 10800 seconds the code of this hour gives 3, that of the last hour 2 and that of the hour
  // before 1. Below 3600 seconds no code is valid.
  for (std::uint32_t hours = seconds / 3600; hours > 0; --hours, time -= step) {
    // Division rounds toward zero, so a time just before the epoch would share counter 0 with the
    // first hour after it.
    if (time < sys_seconds()) break;
    if (code == hour_code(secret, time)) return hours;
  }
  return std::nullopt;
}

std::optional<std::string> OverrideCodes::generate_code(std::uint32_t duration) const {
  if (duration > disable_for_time.seconds) return std::nullopt;
  // To grant 3600 of 10800 seconds, the code is taken from 7200 seconds ago, where verify has one
  // hour left.
  sys_seconds time = now() - std::chrono::seconds(disable_for_time.seconds - duration);
  if (time < sys_seconds()) return std::nullopt;
  // Leading zeros are kept for display; verify compares the number without them.
  return fmt::format("{:07}", hour_code(disable_for_time.secret, time));
}

}  // namespace registration
