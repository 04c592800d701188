/*
 * Makes and checks key names. Both ways to a non-empty name, generate and from_text, pass through
 * fault_of, so a name that holds text has the full form.
 */
#include "device_keys/key_name.h"

#include <array>

#include "platform/random.h"
#include "text/hex.h"

namespace device_keys {

namespace {

constexpr std::string_view prefix = "vayl-tpm-";
constexpr std::size_t random_bytes = 16;

// Returns the first fault, or null for a good name. The results must be literals, since
// KeyNameError keeps only a view of them.
const char* fault_of(std::string_view name) {
  if (name.contains('\0')) return "key name contains interior null byte";
  if (!name.starts_with(prefix)) return "key name must start with 'vayl-tpm-'";
  name.remove_prefix(prefix.size());
  if (name.size() != 2 * random_bytes)
    return "key name random suffix must be 32 lowercase hex chars";
  if (name.find_first_not_of("0123456789abcdef") != std::string_view::npos) {
    return "key name random suffix must be lowercase hex";
  }
  return nullptr;
}

}  // namespace

VaylKeyName VaylKeyName::generate() {
  std::array<std::uint8_t, random_bytes> suffix = {};
  platform::fill_random(suffix);
  // Sixteen random bytes give 32 digits, so the check passes; value() would throw if the two ever
  // disagreed.
  return from_text(std::string(prefix) + text::to_hex(suffix)).value();
}

std::expected<VaylKeyName, KeyNameError> VaylKeyName::from_text(std::string_view text) {
  if (const char* fault = fault_of(text)) return std::unexpected(KeyNameError{fault});
  VaylKeyName name;
  name.name_ = text;
  return name;
}

}  // namespace device_keys
