/*
 * Reads the old text form by recursive descent: value() picks a method by the next character, and
 * array() and dictionary() call it again for what they hold. peek() steps over blanks and comments
 * before a token, while string(), data() and escape() move at_ through the characters themselves.
 * A fault in the syntax goes to fail() and ends the loops through has_failed(). Content that is
 * merely wrong becomes Unreadable, and reading goes on behind it.
 */
#include "plist/text_reader.h"
#include "text/ascii.h"
#include "text/hex.h"
#include "text/utf8.h"

namespace plist {
namespace {

bool is_unquoted(char c) {
  return text::is_alphanumeric(c) || std::string_view("_$/:.-").contains(c);
}

// The form from before XML: { name = "a text"; list = (a, b); data = <0fbd77>; }. It has no other
// types: numbers and truth values are texts.
class OldTextReader : TextReader {
 public:
  explicit OldTextReader(std::string_view text) : TextReader(text) {}

  std::expected<Value, Error> read() {
    Value root = value(0);
    if (!has_failed() && peek() != end) fail("something follows the property list");
    return outcome(std::move(root));
  }

 private:
  static constexpr char end = '\0';  // also what a NUL in the text looks like, which is a fault

  // The next character that says something.
  char peek() {
    while (at_ < text_.size()) {
      std::string_view rest = text_.substr(at_);
      if (rest.starts_with("//")) {
        // Stops at the line break, which the next round skips as a blank.
        at_ = std::min(text_.find('\n', at_), text_.size());
      } else if (rest.starts_with("/*")) {
        std::size_t stop = text_.find("*/", at_ + 2);
        if (stop == std::string_view::npos) return fail("a comment has no end"), end;
        at_ = stop + 2;
      } else if (std::string_view(" \t\r\n\f\v").contains(rest[0])) {
        ++at_;
      } else {
        // The failure tells a NUL apart from the real end, for which the same character is
        // returned.
        if (rest[0] == end) fail("there is a NUL in the text");
        return rest[0];
      }
    }
    return end;
  }

  bool take(char c) {
    if (peek() != c) return false;
    ++at_;
    return true;
  }

  Value value(int depth) {
    char first = peek();
    if (first == '{' || first == '(') {
      // skip() is a loop without recursion into value(), so the use of the stack stays limited
      // however deep the text goes.
      if (depth == deepest_nesting) return skip(), nested_too_deeply;
      ++at_;
      return first == '{' ? dictionary(depth + 1) : array(depth + 1);
    }
    return first == '<' ? data() : text_value(string());
  }

  Value array(int depth) {
    Array elements;
    // Looking for the bracket first permits both an empty () and a comma behind the last element,
    // as in (a, ).
    while (!has_failed() && !take(')')) {
      elements.push_back(value(depth));
      if (!take(',') && peek() != ')') fail("expected , or )");
    }
    return elements;
  }

  Value dictionary(int depth) {
    Dictionary members;
    while (!has_failed() && !take('}')) {
      Value key = text_value(string());
      if (!take('=')) fail("expected =");
      Value content = value(depth);
      // The last member may do without its semicolon.
      if (!take(';') && peek() != '}') fail("expected ;");
      if (auto* name = std::get_if<std::string>(&key)) {
        members.add(std::move(*name), std::move(content));
      } else {
        // The key was not UTF-8. Its Unreadable takes the place of the content, which had to be
        // read to get past it.
        members.add("", std::move(key));
      }
    }
    return members;
  }

  // Passes over an array or a dictionary.
  void skip() {
    // Starts at the opening bracket, so the count is 1 before a quote can be met, and the jump to
    // the loop's condition goes on. Quoted texts are left to string(), since brackets inside them
    // must not count.
    std::size_t open = 0;
    do {
      char c = peek();
      if (c == '"' || c == '\'') {
        string();
        continue;
      }
      if (c == end) return fail("the text ends too early");
      if (c == '{' || c == '(') ++open;
      if (c == '}' || c == ')') --open;
      ++at_;
    } while (open > 0);
  }

  Value data() {
    std::size_t stop = text_.find('>', ++at_);
    if (stop == std::string_view::npos) return fail("data has no end"), Value();
    std::string digits(text_.substr(at_, stop - at_));
    // Moves behind the data before its digits are checked, so that wrong digits cost only this
    // value.
    at_ = stop + 1;
    std::erase_if(digits, [](char c) { return std::string_view(" \t\r\n").contains(c); });
    auto bytes = text::from_hex(digits);
    if (!bytes) return Unreadable{"not hexadecimal"};
    return *std::move(bytes);
  }

  std::string string() {
    char quote = peek();
    if (quote != '"' && quote != '\'') {
      // This loop does not ask peek(), so the slashes in a//b are part of the text and begin no
      // comment.
      std::size_t start = at_;
      while (at_ < text_.size() && is_unquoted(text_[at_])) ++at_;
      if (at_ == start) fail(at_ == text_.size() ? "the text ends too early" : "expected a value");
      return std::string(text_.substr(start, at_ - start));
    }
    std::string text;
    const char stops[] = {quote, '\\'};
    for (++at_; !has_failed();) {
      // The array has no NUL at its end, hence the explicit length of 2.
      std::size_t stop = std::min(text_.find_first_of({stops, 2}, at_), text_.size());
      text += text_.substr(at_, stop - at_);
      at_ = stop + 1;
      // Catches a missing quote as well as a backslash that is the last character. escape() relies
      // on this, as it reads the character at at_ without a check.
      if (stop + 1 >= text_.size() && (stop == text_.size() || text_[stop] != quote)) {
        fail("a text has no end");
      } else if (text_[stop] == quote) {
        break;
      } else {
        escape(text);
      }
    }
    return text;
  }

  // Reads an escape sequence behind its backslash.
  void escape(std::string& out) {
    // The two strings run in parallel: the letter at one index has its meaning at the same index.
    // A character that is not listed stands for itself, which covers quotes and the backslash.
    constexpr std::string_view letters = "abfnrtv";
    constexpr std::string_view meanings = "\a\b\f\n\r\t\v";
    char c = text_[at_];
    if (c == 'U' || c == 'u') {
      ++at_;
      return code(out, 4, 16);
    }
    // at_ stays on this digit because it is part of the number: \101 is 1 * 64 + 0 * 8 + 1 = 65,
    // an A.
    if (c >= '0' && c <= '7') return code(out, 3, 8);
    std::size_t letter = letters.find(c);
    out += letter == std::string_view::npos ? c : meanings[letter];
    ++at_;
  }

  void code(std::string& out, std::size_t most_digits, char32_t base) {
    char32_t character = 0;
    for (; most_digits > 0 && at_ < text_.size(); --most_digits, ++at_) {
      std::size_t digit = std::string_view("0123456789abcdef").find(text::to_lower(text_[at_]));
      // This also ends the number at a character that is no digit, for which find gives npos, and
      // at an 8 or 9 in base 8.
      if (digit >= base) break;
      character = character * base + static_cast<char32_t>(digit);
    }
    // Halves of a pair stand in two escapes; joined they would be one character.
    if (character >= 0xd800 && character < 0xe000) character = 0xfffd;
    text::append_character(out, character);
  }
};

}  // namespace

std::expected<Value, Error> parse_old_text(std::string_view text) {
  return OldTextReader(text).read();
}

}  // namespace plist
