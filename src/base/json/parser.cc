// Strict JSON (RFC 8259) into a Document, without recursion: deep nesting costs no stack.

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "json/document_builder.h"
#include "text/ascii.h"
#include "text/utf8.h"

namespace json {
namespace {

// The characters that may stand in a string as they are and need no second look.
constexpr auto plain = [] {
  // Evaluated at compile time. Bytes from 0x80 on stay false, so string() stops at them and has
  // them checked as UTF-8.
  std::array<bool, 256> table{};
  for (int c = 0x20; c < 0x80; ++c) table[static_cast<std::size_t>(c)] = c != '"' && c != '\\';
  return table;
}();

// Where char is signed, a byte such as 0xc3 would be a negative index without the cast.
bool is_plain(char c) { return plain[static_cast<unsigned char>(c)]; }

// Moves one cursor over the text and adds nodes to the builder, which also remembers the open
// containers in place of a call stack. The methods that return bool say whether to go on; false
// means that a fault has been recorded or, from next(), that the text has ended properly.
class Parser {
 public:
  Parser(std::string_view text, DocumentBuilder& out)
      : begin_(text.data()), at_(text.data()), end_(text.data() + text.size()), out_(out) {}

  void run() {
    skip_space();
    // For a bracket value() only opens the container; next() then decides whether an element
    // follows or the container closes at once.
    while (value() && next()) {
    }
  }

 private:
  // ---- Structure. ----

  // Reads a scalar, or enters an array or object.
  bool value() {
    if (at_ == end_) return fail("EOF while parsing a value");
    switch (*at_) {
      case '{':
      case '[':
        out_.open(*at_ == '{' ? Kind::object : Kind::array, place());
        ++at_;
        return true;
      case '"':
        return string();
      case 't':
        return word("true", Kind::boolean, true);
      case 'f':
        return word("false", Kind::boolean, false);
      case 'n':
        return word("null", Kind::null, false);
      default:
        return number();
    }
  }

  // Goes on to the next value, closing what ends before it. False at the end of the text.
  bool next() {
    // One turn for each container that closes, so `]]}` is handled in three turns before the next
    // value is looked for.
    for (;;) {
      skip_space();
      // With nothing open the root is complete. Both outcomes are false and end run(), but only
      // leftover characters record a fault.
      if (!out_.is_open()) return at_ != end_ && fail_at_character("trailing characters");
      bool in_object = out_.in_object();
      char closing = in_object ? '}' : ']';
      if (at_ == end_) return fail_in_container();
      if (*at_ != closing) {
        // The first element has no comma before it. In `[,1]` the comma is therefore taken for the
        // start of a value, and number() reports "expected value" at column 2.
        if (!out_.just_opened()) {
          if (*at_ != ',') {
            return fail_at_character(in_object ? "expected `,` or `}`" : "expected `,` or `]`");
          }
          ++at_;
          skip_space();
          // If the text ends after the comma, begin_member() reports that instead.
          if (at_ != end_ && *at_ == closing) return fail_at_character("trailing comma");
        }
        return begin_member();
      }
      ++at_;
      // Closing comes after the step over the bracket, so the place passed is just behind it.
      out_.close(place());
    }
  }

  // Counts the next element; in an object, reads its key.
  bool begin_member() {
    if (at_ == end_) return fail_in_container();
    // Asked before a key or value is added, so the refused element leaves no node and isn't
    // counted.
    if (out_.is_full()) return fail("too many values");
    if (out_.in_object()) {
      if (*at_ != '"') return fail_at_character("key must be a string");
      // The key becomes a string node of its own, directly before the node of its value.
      if (!string()) return false;
      skip_space();
      if (at_ == end_) return fail_in_container();
      if (*at_ != ':') return fail_at_character("expected `:`");
      ++at_;
      skip_space();
    }
    // An object's member counts once its colon has been read: `{"a" 1}` leaves a key node that
    // isn't counted.
    out_.count_member();
    return true;
  }

  // ---- Scalars. ----

  bool word(std::string_view word, Kind kind, bool truth) {
    std::string_view rest(at_, static_cast<std::size_t>(end_ - at_));
    // `tru` at the end of the text is a word cut short, while `trx` is no value at all and is
    // reported at its first letter. What follows a full word is left to next(), which rejects the
    // x in `truex`.
    if (!rest.starts_with(word)) {
      if (!word.starts_with(rest)) return fail_at_character("expected value");
      at_ = end_;
      return fail("EOF while parsing a value");
    }
    std::size_t before = place();
    at_ += word.size();
    out_.add(kind, before, place()).boolean = truth;
    return true;
  }

  // Reads the integer part and keeps it if it fits into 64 bits and no fraction or exponent
  // follows. Otherwise real() converts the whole number again from its start. Characters that
  // begin no value also end up here.
  bool number() {
    const char* start = at_;
    bool minus = *at_ == '-';
    if (minus) ++at_;
    if (at_ == end_) return fail("EOF while parsing a value");
    if (!text::is_digit(*at_))
      return fail_at_character(minus ? "invalid number" : "expected value");

    std::uint64_t digits = 0;
    const char* first = at_;
    // This may wrap around beyond 19 digits. That does no harm: from_chars then computes the value
    // again, and if it doesn't fit, `digits` is not used.
    for (; at_ != end_ && text::is_digit(*at_); ++at_)
      digits = digits * 10 + std::uint64_t(*at_ - '0');
    // `0` and `0.5` pass. `01` is refused after its last digit, hence at column 2.
    if (*first == '0' && at_ - first > 1) return fail("invalid number");
    // 19 digits always fit; what more of them mean is left to the library.
    bool fits = at_ - first <= 19 || std::from_chars(first, at_, digits).ec == std::errc();
    if (at_ != end_ && (*at_ == '.' || *at_ == 'e' || *at_ == 'E')) return real(start);

    std::size_t before = static_cast<std::size_t>(start - begin_);
    if (!minus && fits) {
      out_.add(Kind::natural, before, place()).natural = digits;
    } else if (minus && fits && digits <= std::uint64_t{1} << 63) {
      // Subtracting as unsigned also works for 2^63, whose positive value no int64_t can hold.
      // `-0` comes through here as the integer 0, while `-0.0` becomes a real and keeps its sign.
      out_.add_integer(static_cast<std::int64_t>(0 - digits), before, place());
    } else {
      return real(start);
    }
    return true;
  }

  // A number with a fraction or an exponent, or an integer beyond 64 bits; the digits before the
  // point are read.
  bool real(const char* start) {
    // Tells whether at least one digit was there, so `1.` and `1e+` are refused.
    auto digits = [&] {
      const char* first = at_;
      while (at_ != end_ && text::is_digit(*at_)) ++at_;
      return at_ != first;
    };
    if (at_ != end_ && *at_ == '.') {
      ++at_;
      if (!digits()) return fail_in_number();
    }
    if (at_ != end_ && (*at_ == 'e' || *at_ == 'E')) {
      ++at_;
      if (at_ != end_ && (*at_ == '+' || *at_ == '-')) ++at_;
      if (!digits()) return fail_in_number();
    }
    double value = 0;
    // The syntax has been checked by now, so the conversion can fail only because of the range.
    if (std::from_chars(start, at_, value).ec != std::errc()) {
      // Too large or too small; from_chars does not say which.
      value = std::strtod(std::string(start, at_).c_str(), nullptr);
      // 1e999 becomes infinite and is refused; 1e-999 becomes zero and is accepted.
      if (std::isinf(value)) return fail("number out of range");
    }
    out_.add(Kind::real, static_cast<std::size_t>(start - begin_), place()).real = value;
    return true;
  }

  // Finds the closing quote first and checks the raw bytes on the way; a second pass decodes
  // escapes if there are any. Without escapes the text is a view into the source. Serves keys as
  // well as values.
  bool string() {
    std::size_t before = place();
    const char* start = ++at_;
    bool has_escapes = false;
    for (;;) {
      while (at_ != end_ && is_plain(*at_)) ++at_;
      if (at_ == end_) return fail("EOF while parsing a string");
      if (*at_ == '"') break;
      if (*at_ == '\\') {
        has_escapes = true;
        if (++at_ == end_) return fail("EOF while parsing a string");
        // Skips the byte after the backslash unseen, so that `\"` doesn't end the string. Whether
        // the escape is valid is for unescape() to say, which can rely on a byte after each
        // backslash.
        ++at_;
      } else if (static_cast<unsigned char>(*at_) < 0x20) {
        // Placed before the character, unlike other wrong characters: a line break would otherwise
        // lie before the place of its own error.
        return fail("control character in a string");
      } else if (std::size_t length = text::character_size({at_, end_})) {
        at_ += length;
      } else {
        return fail_at_character("invalid UTF-8 in a string");
      }
    }
    std::string_view text(start, static_cast<std::size_t>(at_ - start));
    // Must come before the cursor leaves the string, because unescape() moves it back to a faulty
    // escape.
    if (has_escapes && !unescape(text)) return false;
    ++at_;
    out_.add_string(text, before, place());
    return true;
  }

  // Replaces a text from the source by its meaning. Escapes only ever shrink.
  bool unescape(std::string_view& text) {
    char* kept = out_.keep(text.size());
    char* to = kept;
    const char* end = text.data() + text.size();
    for (const char* from = text.data(); from != end;) {
      if (*from != '\\') {
        *to++ = *from++;
        continue;
      }
      switch (char kind = from[1]) {
        case '"':
        case '\\':
        case '/':
          *to++ = kind;
          break;
        case 'b':
          *to++ = '\b';
          break;
        case 'f':
          *to++ = '\f';
          break;
        case 'n':
          *to++ = '\n';
          break;
        case 'r':
          *to++ = '\r';
          break;
        case 't':
          *to++ = '\t';
          break;
        case 'u':
          if (!unicode_escape(from, end, to)) return false;
          // unicode_escape() has already moved `from`; the step of 2 below is for the short
          // escapes.
          continue;
        default:
          at_ = from + 1;
          return fail_at_character("invalid escape");
      }
      from += 2;
    }
    text = {kept, static_cast<std::size_t>(to - kept)};
    return true;
  }

  // \uXXXX, or two of them for a character beyond the first plane.
  bool unicode_escape(const char*& from, const char* end, char*& to) {
    auto unit = [&](std::uint32_t& value) {
      if (end - from < 6 || from[0] != '\\' || from[1] != 'u') return false;
      auto [stop, error] = std::from_chars(from + 2, from + 6, value, 16);
      if (error != std::errc() || stop != from + 6) return false;
      from += 6;
      return true;
    };
    // Keeps the start of the first escape, because unit() moves `from`; a bad second half is
    // reported there too.
    auto fail_at_escape = [&, start = from](const char* message) {
      at_ = start;
      return fail_at_character(message);
    };
    std::uint32_t code = 0;
    if (!unit(code)) return fail_at_escape("invalid escape");
    if (code >= 0xd800 && code < 0xe000) {
      std::uint32_t second = 0;
      if (code >= 0xdc00 || !unit(second) || second < 0xdc00 || second >= 0xe000) {
        return fail_at_escape("lone surrogate in a string");
      }
      // Each half carries ten bits: d83d and de00 give 0x10000 + 0xf400 + 0x200 = 0x1f600.
      code = 0x10000 + ((code - 0xd800) << 10) + (second - 0xdc00);
    }
    auto put = [&](std::uint32_t bits) { *to++ = static_cast<char>(bits); };
    if (code < 0x80) {
      put(code);
    } else if (code < 0x800) {
      // The first byte takes the upper bits and each later one six more: 0xe9 becomes c3 a9, and
      // 0x20ac below becomes e2 82 ac.
      put(0xc0 | code >> 6);
      put(0x80 | (code & 0x3f));
    } else if (code < 0x10000) {
      put(0xe0 | code >> 12);
      put(0x80 | (code >> 6 & 0x3f));
      put(0x80 | (code & 0x3f));
    } else {
      put(0xf0 | code >> 18);
      put(0x80 | (code >> 12 & 0x3f));
      put(0x80 | (code >> 6 & 0x3f));
      put(0x80 | (code & 0x3f));
    }
    return true;
  }

  // ---- Places and errors. ----

  void skip_space() {
    while (at_ != end_ && (*at_ == ' ' || *at_ == '\n' || *at_ == '\r' || *at_ == '\t')) ++at_;
  }

  std::size_t place() const { return static_cast<std::size_t>(at_ - begin_); }

  bool fail(const char* message) {
    out_.break_off(message, place());
    return false;
  }

  // The place of an error at a character is after it, so that its column is the character's own.
  bool fail_at_character(const char* message) {
    out_.break_off(message, place() + 1);
    return false;
  }

  bool fail_in_container() {
    return fail(out_.in_object() ? "EOF while parsing an object" : "EOF while parsing a list");
  }

  // `1.` ends too early, while `1.x` has a wrong character at column 3.
  bool fail_in_number() {
    return at_ == end_ ? fail("EOF while parsing a value") : fail_at_character("invalid number");
  }

  const char* begin_;
  const char* at_;
  const char* end_;
  DocumentBuilder& out_;
};

}  // namespace

Document Document::parse(std::string_view text) {
  // The number of nodes is an estimate, not a limit: 127 nested arrays take 254 bytes, which gives
  // 254 / 8 + 8 = 39, and still parse.
  DocumentBuilder out(Format::json, text, std::min(text.size() / 8 + 8, most_nodes));
  // Keeps every offset into the text, its end included, below the largest 32-bit number.
  if (text.size() >= std::numeric_limits<std::uint32_t>::max()) {
    out.break_off("the text is longer than 4 GiB", 0);
  } else {
    Parser(text, out).run();
  }
  return std::move(out).finish();
}

}  // namespace json
