// No credential of a property list may be found in its redacted text, nor in that of a list that
// was cut off.

#include <algorithm>
#include <cstdlib>

#include "managed_policy/credentials.h"
#include "managed_policy/redaction.h"
#include "plist/plist.h"
#include "text/bytes.h"

namespace {

// Shorter ones, and those with other characters, may be a part of the markup.
bool is_distinct(std::string_view text) {
  auto is_plain = [](char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); };
  return text.size() >= 6 && std::ranges::all_of(text, is_plain) &&
         !std::string_view(
              "integer string version encoding credentials search omitted contents "
              "redacted propertylist")
              .contains(text);
}

std::string redacted(std::string_view file) {
  return managed_policy::redact_local_policy_source(text::bytes_of(file));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  std::string_view file(data, size);
  std::string whole = redacted(file);
  std::string half = redacted(file.substr(0, size - size / 4));
  auto list = plist::parse(file);
  if (!list) return 0;
  std::vector<std::string> credentials;
  managed_policy::collect_credential_values(*list, credentials);
  for (std::string_view credential : credentials) {
    if (!is_distinct(credential)) continue;
    if (whole.contains(credential)) std::abort();
    // Where the credential stands once, right behind its key, half a file tells enough.
    std::size_t at = file.find(credential);
    if (at == std::string_view::npos || file.find(credential, at + 1) != std::string_view::npos) {
      continue;
    }
    std::string_view before = file.substr(0, at);
    bool is_plain = before.ends_with("<key>auth_client_secret</key><string>");
    if (is_plain && half.contains(credential)) std::abort();
  }
  return 0;
}
