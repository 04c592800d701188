/*
 * Reads the expiry time from the middle one of a token's dot-separated parts, without checking a
 * signature.
 */
#include "browser_sign_in/token.h"

#include "record/describe.h"
#include "text/base64.h"
#include "text/bytes.h"

namespace browser_sign_in {

namespace {

struct Claims {
  std::int64_t exp = 0;  // in seconds since 1970
  RECORD(Claims);
};
DESCRIBE_RECORD(Claims) { record.field("exp", exp); }

}  // namespace

bool is_plausible(const secret::Text& token, timing::WallTime now) {
  const std::string_view text = token.reveal();
  // If there is no first dot, first + 1 wraps round to 0 and the second search is harmless; the
  // next line refuses the token.
  const auto first = text.find('.'), second = text.find('.', first + 1);
  if (first == text.npos || second == text.npos) return false;
  auto payload = text::from_base64(text.substr(first + 1, second - first - 1), text::Base64::url);
  if (!payload) return false;
  auto claims = record::from_json<Claims>(text::characters_of(*payload));
  const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(now.time_since_epoch());
  // Fractions of a second have been cut off: at 1000.9 s an exp of 1001 still counts, at 1001 s no
  // longer.
  return claims && claims->exp > seconds.count();
}

}  // namespace browser_sign_in
