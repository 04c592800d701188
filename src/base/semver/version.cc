/*
 * Reads dotted numbers into a list of 64-bit components, writes them back and orders them number
 * by number. A text that does not parse comes back inside the error, and is_same_version() then
 * compares the two texts as they stand.
 */
#include "semver/version.h"

#include <algorithm>
#include <ranges>

#include "text/number.h"

namespace semver {

std::expected<Version, InvalidVersion> Version::from_text(std::string_view text) {
  Version version;
  for (auto part : std::views::split(text, '.')) {
    std::string_view digits(part);
    // Each number may have one plus sign. Only one is removed, so "++1" still reaches
    // parse_natural() with a sign and is refused.
    if (digits.starts_with('+')) digits.remove_prefix(1);
    auto number = text::parse_natural(digits);
    if (!number) return std::unexpected(InvalidVersion{std::string(text)});
    version.components_.push_back(*number);
  }
  // Splitting an empty text gives no parts, so the loop above never ran.
  if (version.components_.empty()) return std::unexpected(InvalidVersion{std::string(text)});
  return version;
}

std::string Version::to_text() const {
  std::string text;
  for (std::uint64_t component : components_)
    text += (text.empty() ? "" : ".") + std::to_string(component);
  return text;
}

std::strong_ordering Version::operator<=>(const Version& other) const {
  const std::size_t size = std::max(components_.size(), other.components_.size());
  auto component = [](const Version& version, std::size_t i) {
    return i < version.components_.size() ? version.components_[i] : 0;
  };
  for (std::size_t i = 0; i < size; ++i) {
    if (auto order = component(*this, i) <=> component(other, i); order != 0) return order;
  }
  return std::strong_ordering::equal;
}

bool is_same_version(std::string_view a, std::string_view b) {
  auto first = Version::from_text(a), second = Version::from_text(b);
  return first && second ? *first == *second : a == b;
}

}  // namespace semver
