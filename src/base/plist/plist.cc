/*
 * Chooses the reader for a property list and holds what the readers share, such as the check of
 * texts and the place of an error. Both forms of parse() end in one function, which tries the
 * binary form, then XML, and leaves the rest, even empty input, to the old text form.
 */
#include "plist/plist.h"

#include <algorithm>
#include <limits>

#include "plist/readers.h"
#include "text/bytes.h"
#include "text/utf8.h"

namespace plist {

std::expected<Value, Error> parse(std::string_view bytes) {
  if (bytes.size() >= std::numeric_limits<std::uint32_t>::max()) {
    return std::unexpected(Error{.message = "the property list is larger than 4 GiB"});
  }
  auto list = is_binary(bytes) ? parse_binary(bytes)
              : is_xml(bytes)  ? parse_xml(bytes)
                               : parse_old_text(bytes);
  // Deeper down an Unreadable stays where it is. At the top nothing else is left to return, so its
  // reason becomes the error.
  const Unreadable* nothing = list ? std::get_if<Unreadable>(&*list) : nullptr;
  if (nothing)
    return std::unexpected(Error{.message = "the value is " + std::string(nothing->reason)});
  return list;
}

std::expected<Value, Error> parse(std::span<const std::uint8_t> bytes) {
  return parse(text::characters_of(bytes));
}

bool is_binary(std::string_view bytes) { return bytes.starts_with("bplist"); }

bool is_xml(std::string_view bytes) {
  // A byte order mark decides alone, whatever follows it.
  if (bytes.starts_with("\ufeff")) return true;
  std::size_t first = bytes.find_first_not_of(" \t\r\n");
  return first != std::string_view::npos && bytes[first] == '<';
}

// Searches depth first, in the order of the list. The result points into the value and must not
// outlive it.
const Unreadable* first_unreadable(const Value& value) {
  const Unreadable* first = std::get_if<Unreadable>(&value);
  if (const Array* array = value.as_array()) {
    for (auto at = array->begin(); at != array->end() && !first; ++at)
      first = first_unreadable(*at);
  } else if (const Dictionary* members = value.as_dictionary()) {
    for (auto at = members->begin(); at != members->end() && !first; ++at) {
      first = first_unreadable(at->value);
    }
  }
  return first;
}

std::unexpected<Error> error_at(std::string_view text, std::size_t place, std::string message) {
  std::string_view passed = text.substr(0, place);
  return std::unexpected(
      Error{.message = std::move(message),
            .line = static_cast<unsigned>(1 + std::ranges::count(passed, '\n')),
            .column = static_cast<unsigned>(passed.size() - (passed.rfind('\n') + 1) + 1)});
}

Value text_value(std::string text) {
  if (!text::is_utf8(text)) return Unreadable{"not UTF-8"};
  return text;
}

}  // namespace plist
