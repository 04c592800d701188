#include "managed_policy/redaction.h"

#include <algorithm>
#include <optional>

#include "managed_policy/credentials.h"
#include "managed_policy/policy_file.h"
#include "plist/plist.h"
#include "text/bytes.h"
#include "text/trim.h"
#include "text/utf8.h"
#include "url/passwords.h"

namespace managed_policy {
namespace {

constexpr std::string_view omitted = "<!-- Contents omitted: the file could not be redacted. -->\n";
constexpr std::string_view searched =
    "<!-- Not a valid plist: credentials were masked by text search. -->\n";

// The texts of a file's credentials, to be masked wherever they occur.
class Credentials {
 public:
  explicit Credentials(const plist::Value& list) {
    collect_credential_values(list, texts_);
    std::erase_if(texts_, [](const std::string& text) { return text::trim(text).empty(); });
    // A longer one first: it may contain another.
    std::ranges::sort(texts_, [](const std::string& a, const std::string& b) {
      return a.size() != b.size() ? a.size() > b.size() : a < b;
    });
    texts_.erase(std::ranges::unique(texts_).begin(), texts_.end());
  }

  // False when that would take too long, as with the made-up credentials of a hostile file.
  bool mask_in(std::string& text) const {
    constexpr std::size_t most_work = std::size_t{1} << 30;
    if (texts_.size() > most_work / (text.size() + 1)) return false;
    for (const std::string& credential : texts_) {
      std::string escaped = credential;
      replace_all(escaped, "&", "&amp;");
      replace_all(escaped, "<", "&lt;");
      replace_all(escaped, ">", "&gt;");
      replace_all(text, credential, mask);
      if (escaped != credential) replace_all(text, escaped, mask);
    }
    return true;
  }

 private:
  std::vector<std::string> texts_;
};

std::string mask_comments(std::string_view text) {
  std::string masked;
  while (true) {
    std::size_t start = text.find("<!--");
    if (start == std::string_view::npos) return masked += text;
    start += 4;
    std::size_t end = std::min(text.find("-->", start), text.size());
    masked += text.substr(0, start);
    masked += mask_credential_values(text.substr(start, end - start));
    text.remove_prefix(end);
  }
}

// Masked by what the text looks like. Declared entities could hold anything, as could a text in an
// encoding that is not known here.
std::string masked_by_search(std::string_view text) {
  if (text.contains("<!ENTITY") || text.contains('\0')) return std::string(omitted);
  return std::string(searched) + mask_credential_values(text);
}

std::string redacted_xml(plist::Value list, const Credentials& credentials) {
  redact_credentials(list);
  auto xml = plist::to_xml(list);
  return xml && credentials.mask_in(*xml) ? *std::move(xml) : std::string(omitted);
}

// The file's own text, if what it says has no credentials any more.
std::optional<std::string> masked_in_place(std::string text) {
  text = mask_comments(text);
  auto list = plist::parse(text);
  if (!list || redact_credentials(*list)) return std::nullopt;
  return text;
}

std::string redact(std::string_view file) {
  auto list = plist::parse(file);
  bool is_binary = plist::is_binary(file);
  if (!list) return is_binary ? std::string(omitted) : masked_by_search(text::lossy_utf8(file));

  Credentials credentials(*list);
  if (is_binary || !plist::is_xml(file)) return redacted_xml(*std::move(list), credentials);

  std::string text = text::lossy_utf8(file);
  if (!credentials.mask_in(text)) return std::string(omitted);
  redact_credentials(*list);
  // A value that cannot be read may have a credential in it.
  if (plist::first_unreadable(*list)) return masked_by_search(text);
  auto in_place = masked_in_place(std::move(text));
  return in_place ? *std::move(in_place) : redacted_xml(*std::move(list), credentials);
}

}  // namespace

std::string redact_local_policy_source(std::span<const std::uint8_t> file) {
  return url::without_passwords(mask_hex_secrets(redact(text::characters_of(file))));
}

std::string redact_profile_listing(std::string_view listing) {
  std::string masked;
  while (!listing.empty()) {
    const std::string_view line = listing.substr(0, listing.find('\n'));
    masked += mask_credential_values(line);
    listing.remove_prefix(line.size());
    if (!listing.empty()) listing.remove_prefix(1), masked += '\n';
  }
  return url::without_passwords(mask_hex_secrets(masked));
}

error::Result<std::vector<LocalPolicySettings>> get_local_policy_for_diag(
    std::span<const std::uint8_t> file) {
  return get_unique_mdm_configs(file);
}

}  // namespace managed_policy
