/*
 * Checks whether a DNS search suffix can be applied and words the first fault found. fault_of
 * tests the suffix as a whole before it hands the labels one by one to fault_of_label, so the
 * order of the tests decides which message a suffix with several faults gets. An empty message
 * means no fault, and validate_suffix turns any other into an error.
 */
#include <algorithm>

#include "settings/dns.h"
#include "text/ascii.h"
#include "text/trim.h"
#include "text/utf8.h"

namespace settings {
namespace {

constexpr std::size_t longest_suffix = 253;
constexpr std::size_t longest_label = 63;

bool is_forbidden(std::string_view character) {
  // Strings compare as unsigned bytes, so this works on a whole UTF-8 character: U+0085 is C2 85
  // and falls between 7F and C2 9F.
  bool is_control = character < " " || (character >= "\x7f" && character <= "\u009f");
  return is_control || character == "," || character == ";" || text::trim(character).empty();
}

bool has_forbidden(std::string_view suffix) {
  while (!suffix.empty()) {
    // At least one byte is taken, so the loop ends even if the size comes out as 0.
    std::size_t size = std::max<std::size_t>(text::character_size(suffix), 1);
    if (is_forbidden(suffix.substr(0, size))) return true;
    suffix.remove_prefix(size);
  }
  return false;
}

bool is_label_character(char c) { return text::is_alphanumeric(c) || c == '-'; }

// Empty when there is none.
std::string fault_of_label(std::string_view label) {
  if (label.empty()) return "suffix must not contain consecutive dots";
  std::string name = "label '" + std::string(label) + "' ";
  if (label.starts_with('-') || label.ends_with('-')) {
    return name + "must not start or end with a hyphen";
  }
  if (label.size() > longest_label) return name + "exceeds maximum length of 63 characters";
  if (!std::ranges::all_of(label, is_label_character)) {
    return name + "contains characters outside [a-zA-Z0-9-]";
  }
  return "";
}

std::string fault_of(std::string_view suffix) {
  if (suffix.empty()) return "suffix must not be empty";
  if (suffix.size() > longest_suffix) {
    return "suffix length " + std::to_string(suffix.size()) + " exceeds maximum of 253 characters";
  }
  if (has_forbidden(suffix)) {
    return "suffix contains invalid characters (control characters, whitespace, commas, or "
           "semicolons are not permitted)";
  }
  // Must precede the split into labels, where the empty first label of ".a" would be reported as
  // consecutive dots.
  if (suffix.starts_with('.') || suffix.ends_with('.')) {
    return "suffix must not start or end with '.'";
  }
  while (true) {
    std::size_t dot = suffix.find('.');
    // Without a further dot, substr takes the whole remainder, so the last label is checked before
    // the loop ends.
    std::string fault = fault_of_label(suffix.substr(0, dot));
    if (!fault.empty() || dot == std::string_view::npos) return fault;
    suffix.remove_prefix(dot + 1);
  }
}

}  // namespace

std::expected<void, std::string> DnsSearchSuffix::validate_suffix(std::string_view suffix) {
  std::string fault = fault_of(suffix);
  if (!fault.empty()) return std::unexpected(std::move(fault));
  return {};
}

}  // namespace settings
