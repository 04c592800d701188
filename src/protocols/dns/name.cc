/*
 * Converts domain names between text and labels that each stand behind a length byte, and
 * compares, joins and hashes them in that form. from_text() makes the whole text ASCII first, then
 * takes one label after another, resolving its escapes, and add_label() checks the limits before
 * it appends. The other methods walk or compare labels_ and rely on its lengths being right. The
 * root's zero byte is not stored, so labels_ holds at most 254 bytes.
 */
#include "dns/name.h"

#include <fmt/format.h>
#include <idn2.h>

#include <algorithm>
#include <ranges>

#include "dns/wire.h"
#include "error/try.h"
#include "text/ascii.h"
#include "text/number.h"

namespace dns {
namespace {

// Bytes from 0x80 up fail whether char is signed or not: they are either negative or above 0x7e.
bool is_printable(char c) { return c > ' ' && c < 0x7f; }

// Printable ASCII skips the conversion, so that underscores, escapes and the case of letters stay
// as they were given.
std::expected<std::string, NameError> to_ascii(std::string_view text) {
  if (std::ranges::all_of(text, is_printable)) return std::string(text);
  // libidn2 takes a C string and would silently drop everything behind a zero byte.
  if (text.contains('\0')) return std::unexpected(NameError::malformed_label);
  char* converted = nullptr;
  if (idn2_to_ascii_8z(std::string(text).c_str(), &converted, IDN2_NONTRANSITIONAL) != IDN2_OK)
    return std::unexpected(NameError::malformed_label);
  std::string ascii = converted;
  idn2_free(converted);
  // The conversion result is held to the same rule as plain input, so no space or control
  // character gets past this point unescaped.
  if (!std::ranges::all_of(ascii, is_printable)) return std::unexpected(NameError::malformed_label);
  return ascii;
}

// Takes what follows a backslash off `text` (RFC 1035, 5.1).
std::expected<char, NameError> take_escaped(std::string_view& text) {
  if (text.empty()) return std::unexpected(NameError::malformed_label);
  char first = text.front();
  // Any byte but a digit stands for itself. A dot taken here never reaches the loop in
  // take_label(), and so does not end the label.
  if (!text::is_digit(first)) {
    text.remove_prefix(1);
    return first;
  }
  auto value = text::parse_natural(text.substr(0, 3));
  // Exactly three digits are needed, and substr() may have returned fewer: "\065" gives 'A', while
  // "\65" and "\256" are refused.
  if (text.size() < 3 || !value || *value > 255) return std::unexpected(NameError::malformed_label);
  text.remove_prefix(3);
  return static_cast<char>(*value);
}

// Takes a label off `text`, but not the dot behind it.
std::expected<std::string, NameError> take_label(std::string_view& text) {
  std::string label;
  while (!text.empty() && text.front() != '.') {
    char next = text.front();
    text.remove_prefix(1);
    label += next == '\\' ? TRY(take_escaped(text)) : next;
  }
  return label;
}

}  // namespace

std::string_view to_text(NameError error) {
  switch (error) {
    case NameError::empty_label:
      return "a label is empty";
    case NameError::label_too_long:
      return "a label is longer than 63 bytes";
    case NameError::name_too_long:
      return "the name is longer than 255 bytes";
    case NameError::malformed_label:
      break;
  }
  return "a label is malformed";
}

std::expected<Name, NameError> Name::from_text(std::string_view text) {
  const std::string ascii = TRY(to_ascii(text));
  Name name;
  // The loop below would find an empty label before this dot. A default Name already is the root.
  if (ascii == ".") return name;
  std::string_view rest = ascii;
  // The body runs once even for an empty text, so that add_label() refuses it as an empty label.
  do {
    TRY(name.add_label(TRY(take_label(rest))));
    // Must be asked before the dot is removed. What take_label() leaves is either nothing or
    // begins with a dot, so the last round decides: "a.b" ends with false, "a.b." with true.
    name.fully_qualified_ = !rest.empty();
    if (!rest.empty()) rest.remove_prefix(1);
  } while (!rest.empty());
  return name;
}

std::string Name::to_text() const {
  std::string text;
  text.reserve(labels_.size());
  for (std::string_view rest = labels_; !rest.empty(); rest = without_first_label(rest)) {
    if (!text.empty()) text += '.';
    for (char c : first_label(rest).substr(1)) {
      if (!is_printable(c)) {
        // Bytes beyond ASCII are escaped as well, so the result is always printable and
        // from_text() reads it back without converting it. A space becomes "\032".
        text += fmt::format("\\{:03}", static_cast<std::uint8_t>(c));
        continue;
      }
      if (c == '.' || c == '\\') text += '\\';
      text += c;
    }
  }
  if (fully_qualified_) text += '.';
  return text;
}

Name Name::reverse_of(const ip::Address& address) {
  std::string text;
  for (std::uint8_t byte : address.bytes() | std::views::reverse) {
    // The address is walked from its last byte, so the low half of an IPv6 byte comes first: 0x2a
    // gives "a.2.". The longest result has 34 short labels, far below the limits, so value()
    // cannot fail.
    text += address.is_v4() ? fmt::format("{}.", byte)
                            : fmt::format("{:x}.{:x}.", byte & 0xf, byte >> 4);
  }
  return from_text(text + (address.is_v4() ? "in-addr.arpa." : "ip6.arpa.")).value();
}

std::size_t Name::label_count() const {
  std::size_t count = 0;
  for (std::string_view rest = labels_; !rest.empty(); rest = without_first_label(rest)) ++count;
  return count;
}

// Lengths end at 63 and letters begin at 65, so labels change their case together with their
// lengths.

bool Name::covers(const Name& name) const {
  // Only whole labels are dropped from the front, so "notcorp" never gets compared as "corp". For
  // the root everything is dropped, and it covers every name.
  std::string_view rest = name.labels_;
  while (rest.size() > labels_.size()) rest = without_first_label(rest);
  return text::equal_ignoring_case(rest, labels_);
}

Name Name::lower_cased() const {
  Name lower = *this;
  for (char& c : lower.labels_) c = text::to_lower(c);
  return lower;
}

bool Name::operator==(const Name& other) const {
  return fully_qualified_ == other.fully_qualified_ &&
         text::equal_ignoring_case(labels_, other.labels_);
}

Name Name::fully_qualified() const {
  Name qualified = *this;
  qualified.fully_qualified_ = true;
  return qualified;
}

std::expected<Name, NameError> Name::followed_by(const Name& suffix) const {
  // Both halves already have valid labels, so only the sum can break a limit. Equality is refused
  // too, because the root's byte still has to fit into 255.
  if (labels_.size() + suffix.labels_.size() >= longest_name)
    return std::unexpected(NameError::name_too_long);
  // Starting from a copy of the suffix makes the result fully qualified exactly if the suffix is.
  Name joined = suffix;
  joined.labels_.insert(0, labels_);
  return joined;
}

std::expected<void, NameError> Name::add_label(std::string_view label) {
  if (label.empty()) return std::unexpected(NameError::empty_label);
  if (label.size() > longest_label) return std::unexpected(NameError::label_too_long);
  // Counts the new length byte, and keeps one byte free for the root: behind 192 bytes a label of
  // 61 still fits, one of 62 does not. Nothing is appended on failure.
  if (labels_.size() + 1 + label.size() >= longest_name)
    return std::unexpected(NameError::name_too_long);
  labels_ += static_cast<char>(label.size());
  labels_ += label;
  return {};
}

}  // namespace dns

std::size_t std::hash<dns::Name>::operator()(const dns::Name& name) const noexcept {
  // labels() has at most 254 bytes and fits without allocating. Whether the name is fully
  // qualified is left out, which is allowed: equal names still hash alike, and "a" and "a." merely
  // collide.
  std::array<char, dns::longest_name> lower;
  auto end = std::ranges::transform(name.labels(), lower.begin(), [](char c) {
               return text::to_lower(c);
             }).out;
  return std::hash<std::string_view>()(std::string_view(lower.begin(), end));
}
