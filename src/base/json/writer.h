#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace json {

enum class Layout : std::uint8_t {
  compact,  // no white space
  pretty,   // a line for each member and element, indented by two spaces a level
};

// Appends one JSON value to a string: a scalar, or what stands between begin_ and end_. Commas,
// line breaks and indentation follow by themselves.
class Writer {
 public:
  // Where a text holds secrets, `grow` makes room for so many more bytes in place of the string
  // itself, which would leave a copy in the memory it had.
  using Grow = void (*)(std::string& out, std::size_t room);

  explicit Writer(std::string& out, Layout layout = Layout::compact, Grow grow = nullptr)
      : out_(out), layout_(layout), grow_(grow) {}

  void begin_object() { begin('{'); }
  void end_object() { end('}'); }
  void begin_array() { begin('['); }
  void end_array() { end(']'); }

  // The next value is the key of a member, and the one after it the member's value.
  void key() { key_due_ = true; }
  void key(std::string_view text) { key(), string(text); }

  void null() { word("null"); }
  void boolean(bool value) { word(value ? "true" : "false"); }
  void integer(std::int64_t value);
  void natural(std::uint64_t value);
  void real(double value);  // null when not finite
  void real(float value);
  // Invalid UTF-8 is replaced by U+FFFD, so that the text is always JSON.
  void string(std::string_view text);

  // In place of a value that has no JSON form: writes null and keeps the first reason.
  void refuse(std::string_view reason);
  const std::string& refusal() const { return refusal_; }  // empty when there was none

 private:
  void make_room(std::size_t size);
  void begin(char bracket);
  void end(char bracket);
  void word(std::string_view text);
  void separate();
  void break_line();

  std::string& out_;
  std::string refusal_;
  int depth_ = 0;
  Layout layout_;
  Grow grow_;
  bool first_ = true;  // nothing stands yet in the innermost array or object
  bool key_due_ = false;
  bool value_due_ = false;  // a key has been written
};

}  // namespace json
