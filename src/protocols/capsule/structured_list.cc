/*
 * Parses a header value as a list of structured fields (RFC 8941) in one pass, with each method
 * taking its part off the front of rest_. Only the text of tokens and strings is kept. Numbers,
 * booleans, byte sequences and inner lists are checked for their syntax, then stand as a default
 * BareItem. The first error ends the parse through TRY.
 */
#include "capsule/structured_list.h"

#include <algorithm>

#include "error/try.h"
#include "http/field_syntax.h"
#include "text/ascii.h"

namespace capsule {
namespace {

using error::Result;

bool is_key_start(char c) { return (c >= 'a' && c <= 'z') || c == '*'; }
bool is_key_character(char c) {
  return is_key_start(c) || text::is_digit(c) || c == '_' || c == '-' || c == '.';
}
bool is_token_character(char c) { return http::is_token_character(c) || c == ':' || c == '/'; }
bool is_base64_character(char c) {
  return text::is_alphanumeric(c) || c == '+' || c == '/' || c == '=';
}

// The algorithms of section 4.2.
class Parser {
 public:
  explicit Parser(std::string_view value) : rest_(value) {}

  Result<std::vector<ListMember>> list() {
    std::vector<ListMember> members;
    skip_spaces();
    if (rest_.empty()) return members;
    do {
      rest_ = http::trim_blanks(rest_);
      ListMember& member = members.emplace_back();
      // After a comma a member must follow, so "a," fails here with "invalid item" on the empty
      // rest.
      member.item = TRY(take('(') ? inner_list() : bare_item());
      member.parameters = TRY(parameters());
      rest_ = http::trim_blanks(rest_);
    } while (take(','));
    if (!rest_.empty()) return std::unexpected("trailing characters after list member");
    return members;
  }

 private:
  // The zero at the end belongs to none of the character classes, so callers need no test of their
  // own for the end.
  char peek() const { return rest_.empty() ? '\0' : rest_.front(); }
  bool take(char wanted) {
    if (!rest_.starts_with(wanted)) return false;
    rest_.remove_prefix(1);
    return true;
  }
  std::string_view take_while(bool (*belongs)(char)) {
    const std::string_view taken(rest_.begin(), std::ranges::find_if_not(rest_, belongs));
    rest_.remove_prefix(taken.size());
    return taken;
  }
  void skip_spaces() {
    while (take(' ')) {
    }
  }

  // Starts behind the opening parenthesis. Items are checked and dropped, but they must be
  // followed by a space or the closing parenthesis, so "(a" fails at the end of the input.
  Result<BareItem> inner_list() {
    for (skip_spaces(); !take(')'); skip_spaces()) {
      TRY(bare_item());
      TRY(parameters());
      if (peek() != ' ' && peek() != ')') return std::unexpected("unterminated inner list");
    }
    return BareItem();
  }

  Result<std::map<std::string, BareItem>> parameters() {
    std::map<std::string, BareItem> all;
    while (take(';')) {
      skip_spaces();
      if (!is_key_start(peek())) return std::unexpected("invalid parameter key");
      const std::string key(take_while(is_key_character));
      BareItem value;  // true, unless it says more
      if (take('=')) value = TRY(bare_item());
      // A repeated key replaces the earlier value.
      all[key] = std::move(value);
    }
    return all;
  }

  Result<BareItem> bare_item() {
    // The first character decides the type, and what matches no other type is tried as a number.
    if (text::is_letter(peek()) || peek() == '*')
      return BareItem{BareItem::Kind::token, std::string(take_while(is_token_character))};
    if (take('"')) return string();
    bool is_valid = false;
    if (take('?')) {
      is_valid = take('0') || take('1');
    } else if (take(':')) {
      // Only the characters and the closing colon are checked, not the padding or the length.
      take_while(is_base64_character);
      is_valid = take(':');
    } else {
      is_valid = number();
    }
    if (!is_valid) return std::unexpected("invalid item");
    return BareItem();
  }

  bool number() {
    take('-');
    const std::size_t digits = take_while(text::is_digit).size();
    // Integers have up to 15 digits, decimals up to 12 before the point and 1 to 3 behind it. So
    // "1.5" passes, while "1." and "-" do not.
    if (!take('.')) return digits >= 1 && digits <= 15;
    const std::size_t fraction = take_while(text::is_digit).size();
    return digits >= 1 && digits <= 12 && fraction >= 1 && fraction <= 3;
  }

  Result<BareItem> string() {
    BareItem item{BareItem::Kind::string, {}};
    // Each pass ends by removing the character that peek() showed, while a backslash is taken
    // within the pass: \"b\" gives "b" with its quotes.
    for (; !take('"'); rest_.remove_prefix(1)) {
      const bool is_escaped = take('\\');
      const char c = peek();
      // This also catches the end of the input, where peek() gives zero, and bytes above ASCII,
      // whether char is signed or not. So there is a character to remove after each pass.
      if (c < ' ' || c > '~' || (is_escaped && c != '"' && c != '\\'))
        return std::unexpected("invalid string");
      item.text += c;
    }
    return item;
  }

  std::string_view rest_;
};

}  // namespace

Result<std::vector<ListMember>> parse_structured_list(std::string_view value) {
  return Parser(value).list();
}

}  // namespace capsule
