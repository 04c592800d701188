/*
 * Finds credentials in policy data and puts the mask in their place. A parsed property list is
 * walked as a tree and judged by its keys. Other text is scanned for the same key names, and there
 * the mask covers everything up to the next key. Hexadecimal runs are judged by length alone.
 */
#include "managed_policy/credentials.h"

#include <algorithm>
#include <array>

#include "text/ascii.h"

namespace managed_policy {
namespace {

constexpr std::array<std::string_view, 2> credential_keys = {"auth_client_secret",
                                                             "vayl_connector_token"};
constexpr std::string_view blanks = " \t\r\n\f\v";

bool is_credential(std::string_view key) {
  return std::ranges::find(credential_keys, key) != credential_keys.end();
}

bool is_word(char c) { return text::is_alphanumeric(c) || c == '_'; }

// Accepts <key> and a tag with attributes, but not <keys> or </key>.
bool is_key_tag(std::string_view text) {
  return text.starts_with("<key") && text.size() > 4 &&
         (text[4] == '>' || blanks.contains(text[4]));
}

// How many characters at this place name a credential. Where a key is not written in plain letters
// nobody can tell, so that it counts as one.
std::size_t credential_name_at(std::string_view text, std::size_t at) {
  std::string_view rest = text.substr(at);
  for (std::string_view key : credential_keys) {
    if (!rest.starts_with(key)) continue;
    // The name must stand as a whole word: auth_client_secret2 is another key and does not count.
    bool begins = at == 0 || !is_word(text[at - 1]);
    bool ends = rest.size() == key.size() || !is_word(rest[key.size()]);
    return begins && ends ? key.size() : 0;
  }
  if (!is_key_tag(rest)) return 0;
  std::size_t end = std::min(rest.find('<', 1), rest.size());
  // An entity, a comment, CDATA or a processing instruction can hide letters of the name, as in
  // auth&#95;client_secret. A plain key gives 0 here, and its name is matched when the scan
  // reaches it.
  bool is_plain = !rest.substr(0, end).contains('&') && !rest.substr(end).starts_with("<!") &&
                  !rest.substr(end).starts_with("<?");
  return is_plain ? 0 : end;
}

// Where the next key begins that is not commented out, or the end.
std::size_t next_key(std::string_view text, std::size_t at) {
  while ((at = text.find('<', at)) != std::string_view::npos) {
    std::string_view rest = text.substr(at);
    if (is_key_tag(rest)) return at;
    // A key inside a comment does not end a value. If the comment is never closed, the search ends
    // and the value reaches to the end of the text.
    at = rest.starts_with("<!--") ? text.find("-->", at) : at + 1;
  }
  return text.size();
}

}  // namespace

bool redact_credentials(plist::Value& value) {
  bool is_changed = false;
  if (auto* elements = std::get_if<plist::Array>(&value)) {
    // The call stands on the right of |=, so that it runs for every element even after a change
    // was found.
    for (plist::Value& element : *elements) is_changed |= redact_credentials(element);
  } else if (auto* members = std::get_if<plist::Dictionary>(&value)) {
    for (auto& [key, content] : *members) {
      if (!is_credential(key)) {
        // Under a credential's key anything is replaced, lists and dictionaries included. Only a
        // text that already is the mask stays, so that a second pass reports no change.
        is_changed |= redact_credentials(content);
      } else if (const std::string* text = content.as_string(); !text || *text != mask) {
        content = std::string(mask);
        is_changed = true;
      }
    }
  }
  return is_changed;
}

void collect_credential_values(const plist::Value& value, std::vector<std::string>& texts) {
  if (const plist::Array* elements = value.as_array()) {
    for (const plist::Value& element : *elements) collect_credential_values(element, texts);
  } else if (const plist::Dictionary* members = value.as_dictionary()) {
    for (const auto& [key, content] : *members) {
      const std::string* text = content.as_string();
      if (text && is_credential(key)) {
        texts.push_back(*text);
      } else {
        // A list or dictionary under a credential's key has no text of its own, so it is searched
        // like any other.
        collect_credential_values(content, texts);
      }
    }
  }
}

std::string mask_credential_values(std::string_view text) {
  constexpr std::string_view key_end = "</key>";
  std::string masked;
  masked.reserve(text.size());
  for (std::size_t at = 0; at < text.size();) {
    std::size_t name = credential_name_at(text, at);
    if (name == 0) {
      masked += text[at++];
      continue;
    }
    std::size_t start = std::min(text.find_first_not_of(blanks, at + name), text.size());
    // Keeps the closing tag, with blanks before it allowed. Thus
    // <key>auth_client_secret</key><string>s</string><key>b becomes
    // <key>auth_client_secret</key>REDACTED<key>b. Without that tag the value begins right after
    // the name.
    start = text.substr(start).starts_with(key_end) ? start + key_end.size() : at + name;
    masked += text.substr(at, start - at);
    at = next_key(text, start);
    std::string_view value = text.substr(start, at - start);
    masked += value.find_first_not_of(blanks) == std::string_view::npos ? value : mask;
  }
  return masked;
}

std::string mask_hex_secrets(std::string_view text) {
  constexpr std::size_t shortest_secret = 64;
  std::string masked;
  masked.reserve(text.size());
  while (!text.empty()) {
    std::size_t digits = text.find_first_not_of("0123456789abcdefABCDEF");
    digits = std::min(digits, text.size());
    // A run of 63 digits is kept, one of 64 becomes the mask.
    masked += digits < shortest_secret ? text.substr(0, digits) : mask;
    // Copies the character that ended the run and steps over it, so that the loop moves on even
    // when the run was empty.
    if (digits < text.size()) masked += text[digits++];
    text.remove_prefix(digits);
  }
  return masked;
}

// Searches only the original text, so a replacement that contains the sought text is not replaced
// again. The sought text must not be empty, because each round moves on by its length.
void replace_all(std::string& text, std::string_view from, std::string_view to) {
  std::size_t found = text.find(from);
  if (found == std::string::npos) return;
  std::string replaced;
  std::size_t at = 0;
  for (; found != std::string::npos; found = text.find(from, at)) {
    replaced.append(text, at, found - at).append(to);
    at = found + from.size();
  }
  text = replaced.append(text, at);
}

}  // namespace managed_policy
