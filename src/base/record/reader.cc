/*
 * Turns what goes wrong during reading into one message and one place, and lets several readers
 * share the members of an object. The error functions end in fail(), which stores the error and
 * returns false, and error() later joins message, path and place. While a value is held, errors
 * move to its end; while values are hidden, messages name the type alone. Members walks the flat
 * node list, where a key is followed by its value, and skips what an earlier reader took.
 */
#include "record/reader.h"

#include "text/number.h"
#include "text/quote.h"

namespace record {
namespace {

// Enough of a text to recognise it: errors end up in logs, which whoever wrote it must not fill.
std::string shortened(std::string_view text) {
  constexpr std::size_t longest = 200;
  if (text.size() <= longest) return std::string(text);
  // A cut at byte 200 could fall inside a UTF-8 character, so the end moves back to that
  // character's first byte. text[200] exists because texts of up to 200 bytes have already
  // returned.
  std::size_t end = longest;
  while ((text[end] & 0xc0) == 0x80) --end;  // inside a character
  return std::string(text.substr(0, end)) + "...";
}

std::string describe(const json::Node& node, bool hides_value) {
  auto with_value = [&](std::string_view type, std::string_view value) {
    return std::string(type) + (hides_value ? "" : " `" + std::string(value) + "`");
  };
  switch (node.kind) {
    case json::Kind::null:
      return "null";
    case json::Kind::boolean:
      return with_value("boolean", node.boolean ? "true" : "false");
    case json::Kind::natural:
      return with_value("integer", std::to_string(node.natural));
    case json::Kind::negative:
      return with_value("integer", std::to_string(node.negative));
    case json::Kind::real: {
      std::string digits;
      text::append_real(digits, node.real);
      return with_value("floating point", digits);
    }
    case json::Kind::string:
      return hides_value ? "string" : "string " + text::quoted(shortened(node.text()));
    case json::Kind::array:
      return "sequence";
    case json::Kind::object:
      return "map";
    case json::Kind::broken:
      break;
  }
  return "nothing";
}

}  // namespace

bool Reader::fail(std::string message, std::uint32_t place) {
  message_ = std::move(message);
  // A path built for an earlier error does not fit this one; add_to_path() builds it anew as the
  // failure passes outward.
  path_.clear();
  place_ = held_until_.value_or(place);
  return false;
}

bool Reader::wrong_type(const json::Node& found, std::string_view expected) {
  if (found.kind == json::Kind::broken) return cut();
  // Arrays and objects are reported where they begin, other values where they end.
  bool is_container = found.kind == json::Kind::array || found.kind == json::Kind::object;
  return fail(
      "invalid type: " + describe(found, hides_values_) + ", expected " + std::string(expected),
      is_container ? found.before : found.after);
}

bool Reader::wrong_value(const json::Node& found, std::string_view expected) {
  return fail(
      "invalid value: " + describe(found, hides_values_) + ", expected " + std::string(expected),
      found.after);
}

bool Reader::wrong_length(const json::Node& found, std::size_t length, std::string_view expected) {
  return fail("invalid length " + std::to_string(length) + ", expected " + std::string(expected),
              found.after);
}

bool Reader::missing_field(std::string_view field, const json::Node& object) {
  return fail("missing field `" + std::string(field) + "`", object.after);
}

bool Reader::duplicate_field(std::string_view field, const json::Node& key) {
  return fail("duplicate field `" + std::string(field) + "`", key.after);
}

bool Reader::unknown_variant(const json::Node& name, const std::vector<std::string_view>& known) {
  std::string found = hides_values_ ? "" : " `" + shortened(name.text()) + "`";
  return fail("unknown variant" + found + ", expected " + list_of_names(known), name.after);
}

bool Reader::surplus(const json::Node& array, const json::Node& element, std::size_t wanted) {
  if (element.kind == json::Kind::broken) return cut();
  if (format() == json::Format::value)
    return wrong_length(array, array.size, "fewer elements in array");
  // In a held array of three elements where two are wanted, the message is "invalid length 3,
  // expected 2 elements in sequence".
  if (!held_until_) return fail("trailing characters", element.before);
  return wrong_length(
      array, array.size,
      std::to_string(wanted) + (wanted == 1 ? " element" : " elements") + " in sequence");
}

bool Reader::cut() {
  // fail() would otherwise move the error to the end of the held value, but a broken text is
  // reported where it breaks.
  held_until_.reset();
  return fail(*document_.fault(), document_.fault_place());
}

bool Reader::enter(const json::Node& node) {
  return node.level < json::deepest_nesting || fail("recursion limit exceeded", node.before);
}

void Reader::add_to_path(std::string_view key) {
  if (format() != json::Format::toml) return;
  // Keys arrive from the inside out, so each goes in front: port and then server give server.port.
  path_.insert(0, std::string(key) + (path_.empty() ? "" : "."));
}

json::Error Reader::error() const {
  std::string message = path_.empty() ? message_ : message_ + " for key `" + path_ + "`";
  return document_.error(std::move(message), place_);
}

bool Reader::is_whole(const json::Node& node) {
  if (node.is_cut()) return cut();
  return node.deepest <= json::deepest_nesting || fail("recursion limit exceeded", node.before);
}

bool Members::next() {
  while (following_ != object_->next()) {
    key_ = following_;
    if (key_->kind == json::Kind::broken) break;
    // Set before the return, so that the next call goes on behind the value whatever the reader
    // did with it.
    following_ = value().next();
    std::size_t index = index_++;
    // taken_ may be shorter than the object; places beyond its end count as not taken.
    if (index >= taken_.size() || taken_[index] == 0) return true;
  }
  return false;
}

void Members::take() {
  if (!are_shared_) return;
  if (taken_.size() < index_) taken_.resize(index_);
  // next() has already counted the current member, so its place is index_ - 1. This needs a
  // successful next() before it.
  taken_[index_ - 1] = 1;
}

void Members::restart() {
  // Only the position goes back. taken_ stays as it is, because the next reader must not see those
  // members.
  following_ = object_ + 1;
  index_ = 0;
}

std::string list_of_names(const std::vector<std::string_view>& names) {
  std::string list;
  for (std::string_view name : names) {
    if (!list.empty()) list += names.size() == 2 ? " or " : ", ";
    list += "`" + std::string(name) + "`";
  }
  return names.size() > 2 ? "one of " + list : list;
}

}  // namespace record
