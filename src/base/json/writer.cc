/*
 * Writes JSON piece by piece into a string it does not own. Most values pass through word() or
 * string(), and brackets through begin() and end(). Before a value or an opening bracket,
 * make_room() reserves space and separate() writes the comma and line break. The flags for a due
 * key, a due value and an empty container carry the state from one call to the next, so the order
 * of calls shapes the text.
 */
#include "json/writer.h"

#include <cmath>
#include <utility>

#include "text/number.h"
#include "text/utf8.h"

namespace json {
namespace {

constexpr std::size_t longest_escape = 6;  // \u001f
constexpr std::size_t longest_real = 32;

void append_escaped(std::string& out, char c) {
  switch (c) {
    case '"':
      out += "\\\"";
      return;
    case '\\':
      out += "\\\\";
      return;
    case '\b':
      out += "\\b";
      return;
    case '\f':
      out += "\\f";
      return;
    case '\n':
      out += "\\n";
      return;
    case '\r':
      out += "\\r";
      return;
    case '\t':
      out += "\\t";
      return;
    default:
      break;
  }
  constexpr std::string_view hex = "0123456789abcdef";
  // A plain char may be negative, which would spoil the index. The byte 0x1f gives 1 and 15, so
  // the text ends in 1f.
  auto code = static_cast<unsigned char>(c);
  out += "\\u00";
  out += hex[code >> 4];
  out += hex[code & 15];
}

// Appends a text in double quotes, and escapes what JSON does not allow in there.
void append_quoted(std::string& out, std::string_view value) {
  out += '"';
  const char* end = value.data() + value.size();
  const char* written = value.data();  // everything before it is in `out`
  // Bytes that may stay are only stepped over, and copied as one run when a byte needs replacing
  // or the text ends.
  for (const char* at = written; at != end;) {
    auto c = static_cast<unsigned char>(*at);
    if (c >= 0x20 && c < 0x80 && c != '"' && c != '\\') {
      ++at;
    } else if (std::size_t length = c < 0x80 ? 0 : text::character_size({at, end})) {
      at += length;
    } else {
      out.append(written, at);
      if (c < 0x80) {
        append_escaped(out, *at);
      } else {
        // Only one byte is skipped for each replacement, so the next byte gets its own chance to
        // begin a character.
        out += "\uFFFD";
      }
      written = ++at;
    }
  }
  out.append(written, end);
  out += '"';
}

}  // namespace

void Writer::integer(std::int64_t value) { word(std::to_string(value)); }
void Writer::natural(std::uint64_t value) { word(std::to_string(value)); }

void Writer::real(double value) {
  // Must return before separate(), as null() writes its own separator.
  if (!std::isfinite(value)) return null();
  make_room(longest_real);
  separate();
  text::append_real(out_, value);
}

void Writer::real(float value) {
  if (!std::isfinite(value)) return null();
  make_room(longest_real);
  separate();
  text::append_real(out_, value);
}

void Writer::string(std::string_view text) {
  bool is_key = key_due_;
  // The worst case is a text of control characters, where each byte becomes six. An invalid byte
  // needs only three.
  make_room(longest_escape * text.size());
  separate();
  append_quoted(out_, text);
  if (!is_key) return;
  out_ += layout_ == Layout::pretty ? ": " : ":";
  key_due_ = false;
  // Makes the next separate() write nothing, so the value stays on the line of its key.
  value_due_ = true;
}

void Writer::refuse(std::string_view reason) {
  if (refusal_.empty()) refusal_ = reason;
  null();
}

// For a value of at most `size` bytes and all that may stand around it.
void Writer::make_room(std::size_t size) {
  if (!grow_) return;
  size += 8 + 2 * static_cast<std::size_t>(depth_);  // quotes, comma, line break, indentation
  if (out_.capacity() - out_.size() < size) grow_(out_, size);
}

void Writer::begin(char bracket) {
  make_room(1);
  // Comes before the depth grows, because the bracket is indented as an element of the container
  // around it.
  separate();
  out_ += bracket;
  ++depth_;
  first_ = true;
}

void Writer::end(char bracket) {
  make_room(1);
  // The depth drops first, so that the closing bracket lines up with the line that opened it. An
  // empty container gets no line break and stays {} or [].
  --depth_;
  if (!first_) break_line();
  out_ += bracket;
  // The closed container is now an element of the one around it, so the next element there needs a
  // comma.
  first_ = false;
}

void Writer::word(std::string_view text) {
  // A key must be a string in JSON, so the integer 5 written as a key becomes "5" in quotes.
  if (key_due_) return string(text);
  make_room(text.size());
  separate();
  out_ += text;
}

// Writes what stands between the value before and the next one.
void Writer::separate() {
  // The exchange comes first so that the flag is cleared at any depth. At depth 0 there is no
  // neighbour to part from.
  if (std::exchange(value_due_, false) || depth_ == 0) return;
  if (!first_) out_ += ',';
  first_ = false;
  break_line();
}

void Writer::break_line() {
  if (layout_ == Layout::compact) return;
  out_ += '\n';
  out_.append(static_cast<std::size_t>(depth_) * 2, ' ');
}

}  // namespace json
