/*
 * Stores headers as a list of names, each with its own values. Values are checked when they are
 * made from bytes, names when they are first appended, and names are kept in lower case.
 * further_values_ counts the values beyond the first of each name; whatever changes the lists must
 * keep it in step, because append relies on it to bound the map. No name stays without a value,
 * and several methods build on that.
 */
#include "http/headers.h"

#include <algorithm>
#include <functional>

#include "http/field_syntax.h"
#include "secret/secret.h"
#include "text/ascii.h"

namespace http {
namespace {

constexpr std::size_t longest_name = 65535;
constexpr std::size_t usual_names = 8;
// Names and further values are limited separately, so a map holds at most 24576 + 32768 = 57344
// values.
constexpr std::size_t most_names = 24576;
constexpr std::size_t most_further_values = 32768;
constexpr std::string_view redacted = "<REDACTED>";

bool is_text(char c) { return (c >= ' ' && c <= '~') || c == '\t'; }

// Takes the list as auto& to serve const and mutable maps alike, and returns the matching kind of
// iterator.
auto find_header(auto& headers, std::string_view name) {
  return std::ranges::find_if(headers, [name](const Header& header) {
    return header.name.size() == name.size() && text::equal_ignoring_case(header.name, name);
  });
}

// The dereference relies on the constant having no control characters; otherwise there would be no
// value to take.
HeaderValue redacted_value() { return *HeaderValue::from_bytes(redacted); }

}  // namespace

// ---- Values ----

std::expected<HeaderValue, SyntaxError> HeaderValue::from_bytes(std::string_view bytes) {
  if (!is_field_value(bytes)) return std::unexpected(SyntaxError::header_value);
  HeaderValue value;
  value.bytes_ = std::make_shared<const secret::Text>(bytes);
  return value;
}

// A value made by default has no bytes and reads as empty.
std::string_view HeaderValue::bytes() const { return bytes_ ? bytes_->reveal() : ""; }

std::expected<std::string_view, SyntaxError> HeaderValue::text() const {
  if (!std::ranges::all_of(bytes(), is_text)) return std::unexpected(SyntaxError::header_text);
  return bytes();
}

// ---- The map ----

std::expected<void, SyntaxError> HeaderMap::append(std::string_view name, HeaderValue value) {
  if (name.size() > longest_name || !is_token(name)) {
    return std::unexpected(SyntaxError::header_name);
  }
  // The limit on names applies only to a new one; a known name can still gain values in a full
  // map.
  auto found = find_header(headers_, name);
  if (found == headers_.end()) {
    if (headers_.size() == most_names) return std::unexpected(SyntaxError::too_many_headers);
    if (headers_.empty()) headers_.reserve(usual_names);
    headers_.emplace_back(text::to_lower(name)).values.push_back(std::move(value));
    return {};
  }
  if (further_values_ == most_further_values) return std::unexpected(SyntaxError::too_many_headers);
  ++further_values_;
  found->values.push_back(std::move(value));
  return {};
}

std::expected<void, SyntaxError> HeaderMap::append(std::string_view name, std::string_view value) {
  auto checked = HeaderValue::from_bytes(value);
  if (!checked) return std::unexpected(checked.error());
  return append(name, *std::move(checked));
}

std::expected<void, SyntaxError> HeaderMap::set(std::string_view name, std::string_view value) {
  // The value is checked before anything changes, so a bad one leaves the old values in place. A
  // new name is checked by append, and one that is found has passed that check before.
  auto checked = HeaderValue::from_bytes(value);
  if (!checked) return std::unexpected(checked.error());
  auto found = find_header(headers_, name);
  if (found == headers_.end()) return append(name, *std::move(checked));
  // A name with three values had added 2 to the count, and one value adds none. As the list is
  // never empty, size() - 1 cannot wrap.
  further_values_ -= found->values.size() - 1;
  found->values = {*std::move(checked)};
  return {};
}

std::optional<std::string_view> HeaderMap::first(std::string_view name) const {
  const auto& all = values(name);
  if (all.empty()) return std::nullopt;
  return all.front().bytes();
}

void HeaderMap::remove(std::string_view name) {
  auto found = find_header(headers_, name);
  if (found == headers_.end()) return;
  further_values_ -= found->values.size() - 1;
  headers_.erase(found);
}

// Refers into the map, so the result holds only until the map changes. For an unknown name it is a
// shared empty list.
const std::vector<HeaderValue>& HeaderMap::values(std::string_view name) const {
  static const std::vector<HeaderValue> none;
  auto found = find_header(headers_, name);
  return found == headers_.end() ? none : found->values;
}

HeaderMap HeaderMap::with_values_redacted() const {
  HeaderMap copy = *this;
  // Keeps the number of values visible, which with_names_only hides. The fill puts new values into
  // the copy, so the bytes shared with this map stay as they are.
  for (Header& header : copy.headers_) std::ranges::fill(header.values, redacted_value());
  return copy;
}

HeaderMap HeaderMap::with_names_only() const {
  HeaderMap copy = *this;
  copy.further_values_ = 0;
  for (Header& header : copy.headers_) header.values = {redacted_value()};
  return copy;
}

bool HeaderMap::equals(const HeaderMap& other) const {
  // Names are unique, so equal sizes and a match for each name here are enough. A name that other
  // lacks gives an empty list, which equals none of ours.
  return size() == other.size() && std::ranges::all_of(headers_, [&](const Header& header) {
           return header.values == other.values(header.name);
         });
}

std::size_t HeaderMap::hash() const {
  std::size_t sum = 0;
  for (const Header& header : headers_) {
    std::size_t hash = std::hash<std::string>()(header.name);
    for (const HeaderValue& value : header.values) {
      hash = hash * 31 + std::hash<std::string_view>()(value.bytes());
    }
    // The sum does not depend on the order of names, so maps that are equal hash alike. Within a
    // name, multiplying by 31 makes the order of values count, as it does in equals.
    sum += hash;
  }
  return sum;
}

}  // namespace http
