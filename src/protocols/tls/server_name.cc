/*
 * Decides whether a text can name a server: as an IP address first, and otherwise as a host name,
 * label by label. The text is kept as given, its final dot included.
 */
#include "tls/server_name.h"

#include <algorithm>

#include "text/ascii.h"

namespace tls {
namespace {

bool may_stand_in_label(char c) { return text::is_alphanumeric(c) || c == '-' || c == '_'; }

bool is_host_name(std::string_view text) {
  constexpr std::size_t longest_name = 253, longest_label = 63;
  // Only one dot goes, so "a.." still ends in an empty label and is refused.
  if (text.ends_with('.')) text.remove_suffix(1);
  if (text.size() > longest_name) return false;
  for (;;) {
    std::string_view label = text.substr(0, text.find('.'));
    if (label.empty() || label.size() > longest_label || label.starts_with('-') ||
        label.ends_with('-') || !std::ranges::all_of(label, may_stand_in_label))
      return false;
    // Numbers alone are a mistyped address.
    if (label.size() == text.size()) return !std::ranges::all_of(label, text::is_digit);
    // The label is shorter than the text here, so a dot follows it.
    text.remove_prefix(label.size() + 1);
  }
}

}  // namespace

std::expected<ServerName, InvalidServerName> ServerName::from_text(std::string_view text) {
  ServerName name(text);
  if (auto address = ip::Address::from_text(text)) {
    name.address_ = *address;
  } else if (!is_host_name(text)) {
    return std::unexpected(InvalidServerName());
  }
  return name;
}

}  // namespace tls
