/*
 * Brings the host of a URL into one written form or says what is wrong with it. parse_host takes
 * text in brackets for an IPv6 address. A web host is unescaped, put in lower case and checked; if
 * its last label is a number, its labels go to parse_ipv4. Hosts of other schemes are checked
 * against fewer characters and escaped, and their numbers are not interpreted.
 */
#include "url/host.h"

#include <algorithm>
#include <vector>

#include "text/ascii.h"
#include "text/number.h"
#include "url/escape.h"

namespace url {
namespace {

constexpr std::string_view never_in_hosts = "\t\n\r #/:<>?@[\\]^|";

bool is_control(char c) { return static_cast<unsigned char>(c) < 0x20 || c == 0x7f; }
bool is_not_ascii(char c) { return static_cast<unsigned char>(c) >= 0x80; }

// 10, 0x0a and 012.
std::optional<std::uint64_t> parse_number(std::string_view text) {
  int base = 10;
  if (text.starts_with("0x")) {
    text.remove_prefix(2);
    base = 16;
  } else if (text.size() > 1 && text.starts_with('0')) {
    text.remove_prefix(1);
    base = 8;
  }
  // A bare "0x" counts as 0, while an empty label is no number, so 1..2 is refused as an address.
  if (text.empty()) return base == 16 ? std::optional<std::uint64_t>(0) : std::nullopt;
  return text::parse_natural(text, base);
}

std::vector<std::string_view> labels_of(std::string_view domain) {
  if (domain.ends_with('.')) domain.remove_suffix(1);
  std::vector<std::string_view> labels;
  // With "<=" even an empty domain gives one empty label, so parse_host can use labels.back().
  for (std::size_t begin = 0; begin <= domain.size();) {
    std::size_t dot = std::min(domain.find('.', begin), domain.size());
    labels.push_back(domain.substr(begin, dot - begin));
    begin = dot + 1;
  }
  return labels;
}

// No top-level domain is a number: such a host can only be an address.
bool ends_in_number(std::string_view last_label) {
  return !last_label.empty() && (std::ranges::all_of(last_label, text::is_digit) ||
                                 (last_label.starts_with("0x") && parse_number(last_label)));
}

// The last number fills all bytes that are left: 127.1 is 127.0.0.1.
std::expected<std::string, SyntaxError> parse_ipv4(const std::vector<std::string_view>& labels) {
  auto failure = std::unexpected(SyntaxError::address);
  if (labels.size() > 4) return failure;
  std::uint64_t address = 0;
  for (std::size_t i = 0; i < labels.size(); ++i) {
    auto number = parse_number(labels[i]);
    // Each number but the last fills one byte. In 1.2.3 the last has index 2 and fills two, which
    // gives 1.2.0.3.
    std::size_t bytes = i + 1 < labels.size() ? 1 : 4 - i;
    // The limit depends on the bytes to fill: 256 is refused in 256.1 but taken in 1.256, which is
    // 1.0.1.0.
    if (!number || *number >= std::uint64_t{1} << (8 * bytes)) return failure;
    address = address << (8 * bytes) | *number;
  }
  auto byte = [&](int shift) { return static_cast<std::uint8_t>(address >> shift); };
  return ip::Address(byte(24), byte(16), byte(8), byte(0)).to_text();
}

}  // namespace

std::expected<std::string, SyntaxError> parse_host(std::string_view text, bool is_web) {
  if (text.starts_with('[')) {
    if (!text.ends_with(']')) return std::unexpected(SyntaxError::address);
    auto address = ip::Address::from_text(text.substr(1, text.size() - 2));
    if (!address || !address->is_v6()) return std::unexpected(SyntaxError::address);
    return "[" + address->to_text() + "]";
  }
  auto is_refused = [&](char c) {
    return never_in_hosts.contains(c) || (is_web && (is_control(c) || is_not_ascii(c) || c == '%'));
  };
  // Unescaping comes before the check, so that "%2F" is refused as the slash it stands for. A "%"
  // that is still there afterwards is refused too.
  std::string host = is_web ? text::to_lower(unescape(text)) : std::string(text);
  if (std::ranges::any_of(host, is_refused)) return std::unexpected(SyntaxError::host);
  if (!is_web) return escape(host, "");
  if (host.empty()) return std::unexpected(SyntaxError::no_host);
  auto labels = labels_of(host);
  if (ends_in_number(labels.back())) return parse_ipv4(labels);
  return host;
}

}  // namespace url
