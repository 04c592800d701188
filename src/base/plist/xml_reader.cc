/*
 * Reads the XML form of a property list in one forward pass. read() takes the first tag, value()
 * picks a reader by its name, and array() and dictionary() call value() again for what they hold;
 * text_of() collects the text that the functions above the class convert. They share the position
 * `at_`. Broken XML goes to fail(), which moves `at_` to the end so that the loops stop; a
 * well-formed value that can't be converted only becomes an Unreadable in its place.
 */
#include <charconv>
#include <limits>
#include <optional>

#include "plist/text_reader.h"
#include "text/base64.h"
#include "text/number.h"
#include "text/utf8.h"

namespace plist {
namespace {

constexpr std::string_view blanks = " \t\r\n";

std::string_view trim(std::string_view text) {
  // In a text of blanks alone both searches give npos: min() turns the first into the size, and
  // npos + 1 wraps to 0, so the result is empty.
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  return text.substr(0, text.find_last_not_of(blanks) + 1);
}

// XML has one line break, whatever the file's are.
void append_lines(std::string& out, std::string_view text) {
  // Turns a, CR LF, b, CR, c into a, LF, b, LF, c. A CR written as a reference does not pass
  // through here and stays.
  for (std::size_t end; (end = text.find('\r')) != std::string_view::npos;) {
    out.append(text.substr(0, end)) += '\n';
    text.remove_prefix(text.substr(end).starts_with("\r\n") ? end + 2 : end + 1);
  }
  out += text;
}

Value integer(std::string_view text) {
  bool is_negative = text.starts_with('-');
  if (is_negative || text.starts_with('+')) text.remove_prefix(1);
  bool is_hexadecimal = text.starts_with("0x") || text.starts_with("0X");
  auto number =
      is_hexadecimal ? text::parse_natural(text.substr(2), 16) : text::parse_natural(text);
  if (!number) return Unreadable{"not an integer of 64 bits"};
  // Minus zero is returned as unsigned too, which keeps the rule of Value that only negative
  // numbers are signed.
  if (!is_negative || *number == 0) return *number;
  // The magnitude may be 2^63, one more than the largest int64_t: 0 - 2^63 wraps to 2^63, which
  // the cast makes the smallest int64_t.
  if (*number > std::uint64_t{1} << 63) return Unreadable{"not an integer of 64 bits"};
  return static_cast<std::int64_t>(0 - *number);
}

Value real(std::string_view text) {
  // from_chars() takes a minus but no plus. It must use up the whole text, so 1.5x is refused, as
  // is 1e999, which is out of range for a double.
  if (text.starts_with('+')) text.remove_prefix(1);
  double value = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) return Unreadable{"not a number"};
  return value;
}

Value date(std::string_view text) {
  auto date = timing::DateTime::from_text(text);
  if (!date || date->offset().count() != 0) return Unreadable{"not a date in UTC"};
  return *date;
}

Value data(std::string text) {
  std::erase_if(text, [](char c) { return blanks.contains(c); });
  auto bytes = text::from_base64(text, text::Base64::optional_padding);
  if (!bytes) return Unreadable{"not Base64"};
  return *std::move(bytes);
}

// Reads the part of XML that property lists use. Declarations of entities are passed over. A text
// that is not well-formed fails as a whole: what its author meant by the rest is not known.
class XmlReader : TextReader {
 public:
  explicit XmlReader(std::string_view text) : TextReader(text) {}

  std::expected<Value, Error> read() {
    if (text_.starts_with("\ufeff")) at_ = 3;
    // After this fault `at_` is at the end, so next_tag() gives a tag of kind none and the steps
    // below read nothing; outcome() then returns the fault and not the root.
    if (!text::is_utf8(text_)) fail("the text is not UTF-8");
    Tag tag = next_tag();
    bool is_wrapped = tag.kind == Tag::opening && tag.name == "plist";
    Value root = value(is_wrapped ? next_tag() : tag, 0);
    if (is_wrapped) expect_end_of("plist");
    skip_between_tags();
    if (!has_failed() && at_ != text_.size()) fail("something follows the property list");
    return outcome(std::move(root));
  }

 private:
  struct Tag {
    enum Kind : std::uint8_t { none, opening, closing, empty } kind = none;  // none after a fault
    std::string_view name;
  };

  // ---- Values ----

  Value value(const Tag& tag, int depth) {
    if (tag.kind == Tag::closing) fail("a value is missing");
    if (tag.kind == Tag::closing || tag.kind == Tag::none) return {};
    if (tag.name == "dict" || tag.name == "array") {
      // Passing over the element keeps the rest of the list readable. skip() has a stack of its
      // own and does not recurse, so nesting beyond the limit is no deeper in calls.
      if (depth == deepest_nesting) return skip(tag), nested_too_deeply;
      if (tag.name == "dict") return dictionary(tag, depth + 1);
      return array(tag, depth + 1);
    }
    if (tag.name == "true" || tag.name == "false") return skip(tag), Value(tag.name == "true");

    // Null stands for string and data, which are handled apart: a string keeps its blanks, and
    // data() takes the text over to edit it.
    Value (*read)(std::string_view) = tag.name == "integer" ? integer
                                      : tag.name == "real"  ? real
                                      : tag.name == "date"  ? date
                                                            : nullptr;
    if (!read && tag.name != "string" && tag.name != "data") {
      return skip(tag), Unreadable{"of an unknown type"};
    }
    Text content = text_of(tag);
    if (!content.fault.empty()) return Unreadable{content.fault};
    if (tag.name == "string") return std::move(content.text);
    return read ? read(trim(content.text)) : data(std::move(content.text));
  }

  Value array(const Tag& start, int depth) {
    Array elements;
    if (start.kind == Tag::empty) return elements;
    // value() consumes an element with its end tag, so next_tag() finds either the next element or
    // the end of this one. After a fault ends() is true as well.
    for (Tag tag = next_tag(); !ends(tag, "array"); tag = next_tag()) {
      elements.push_back(value(tag, depth));
    }
    return elements;
  }

  Value dictionary(const Tag& start, int depth) {
    Dictionary members;
    if (start.kind == Tag::empty) return members;
    std::optional<Text> key;  // of the next value
    // Needs `key` to be set. A fault in the key takes the place of its value, under whatever text
    // the key did give.
    auto add = [&](Value value) {
      members.add(std::move(key->text),
                  key->fault.empty() ? std::move(value) : Unreadable{key->fault});
      key.reset();
    };
    for (Tag tag = next_tag(); !ends(tag, "dict"); tag = next_tag()) {
      if (tag.name == "key") {
        // Two keys in a row: key a, key b, true gives a an Unreadable and b the true.
        if (key) add(Unreadable{"missing"});
        key = text_of(tag);
      } else {
        // A value with no key is still read, to move past it, and is filed under an empty key as
        // Unreadable.
        if (!key) key = {.fault = "without a key"};
        add(value(tag, depth));
      }
    }
    if (key) add(Unreadable{"missing"});
    return members;
  }

  // ---- Tags ----

  // Whether the element ends here, or the text cannot be read further.
  bool ends(const Tag& tag, std::string_view element) {
    if (tag.kind == Tag::closing && tag.name != element) fail("an end tag does not fit");
    return tag.kind == Tag::closing || tag.kind == Tag::none;
  }

  void expect_end_of(std::string_view element) {
    if (!ends(next_tag(), element)) fail("there is more than one value");
  }

  // The next tag, where no text may stand.
  Tag next_tag() {
    skip_between_tags();
    if (at_ == text_.size()) return fail("the text ends too early"), Tag();
    if (text_[at_] != '<') return fail("there is text outside of a value"), Tag();
    return read_tag();
  }

  Tag read_tag() {
    std::size_t start = ++at_;
    bool is_closing = rest().starts_with('/');
    if (is_closing) ++start;
    // A ">" may stand in the value of an attribute.
    while ((at_ = text_.find_first_of("\"'>", at_)) < text_.size() && text_[at_] != '>') {
      // Jumps from a quote to its partner. Without one `at_` becomes npos, the next search gives
      // npos again, and the check below reports the tag.
      at_ = text_.find(text_[at_], at_ + 1);
      if (at_ != std::string_view::npos) ++at_;
    }
    if (at_ >= text_.size()) return fail("a tag has no end"), Tag();
    // Leaves `at_` behind the tag. Attributes are cut off at the first blank, so plist
    // version="1.0" gives the name plist.
    std::string_view tag = text_.substr(start, at_++ - start);
    bool is_empty = !is_closing && tag.ends_with('/');
    if (is_empty) tag.remove_suffix(1);
    return {is_closing ? Tag::closing
            : is_empty ? Tag::empty
                       : Tag::opening,
            tag.substr(0, tag.find_first_of(blanks))};
  }

  // Passes over what stands in an element, and its end tag.
  void skip(const Tag& tag) {
    std::vector<std::string_view> open;
    if (tag.kind == Tag::opening) open.push_back(tag.name);
    while (!open.empty() && !has_failed()) {
      at_ = std::min(text_.find_first_of("<&", at_), text_.size());
      if (at_ == text_.size()) return fail("the text ends too early");
      if (Text unused; text_[at_] == '&') {
        add_reference(unused);
      } else if (!skip_markup() && !skip_past("<![CDATA[", "]]>")) {
        Tag inner = read_tag();
        if (inner.kind == Tag::opening) {
          open.push_back(inner.name);
        } else if (ends(inner, open.back())) {
          open.pop_back();
        }
      }
    }
  }

  void skip_between_tags() {
    do {
      at_ = std::min(text_.find_first_not_of(blanks, at_), text_.size());
    } while (skip_markup() || skip_document_type());
  }

  bool skip_markup() { return skip_past("<!--", "-->") || skip_past("<?", "?>"); }

  // Whether there was something that begins and ends with these.
  bool skip_past(std::string_view begin, std::string_view end) {
    if (!rest().starts_with(begin)) return false;
    // The search starts behind `begin`, so its characters can't count as part of the end. True is
    // also returned after a fault, so that callers don't try the same place as a tag.
    std::size_t stop = text_.find(end, at_ + begin.size());
    if (stop == std::string_view::npos) return fail("a comment or its like has no end"), true;
    at_ = stop + end.size();
    return true;
  }

  bool skip_document_type() {
    if (!rest().starts_with("<!DOCTYPE")) return false;
    bool in_declarations = false;
    // Quoted parts are jumped over because they may hold brackets of either kind, and comments
    // because they may hold a lone quote.
    for (++at_; (at_ = text_.find_first_of("\"'<>[]", at_)) < text_.size();) {
      char c = text_[at_];
      if (c == '>' && !in_declarations) return ++at_, true;
      if (c == '[' || c == ']') in_declarations = c == '[';
      if (c == '<' && skip_markup()) continue;
      // Once set it stays set; add_reference() then charges an unknown name to its value and not
      // to the whole text.
      declares_entities_ |= rest().starts_with("<!ENTITY");
      if (c == '"' || c == '\'') at_ = text_.find(c, at_ + 1);
      if (at_ != std::string_view::npos) ++at_;
    }
    return fail("the document type has no end"), true;
  }

  // ---- Text ----

  struct Text {
    std::string text;
    std::string_view fault;  // why this is not what the file wants to say
  };

  Text text_of(const Tag& tag) {
    Text content;
    bool is_open = tag.kind == Tag::opening;
    while (is_open && !has_failed()) {
      std::size_t stop = std::min(text_.find_first_of("<&", at_), text_.size());
      append_lines(content.text, text_.substr(at_, stop - at_));
      at_ = stop;
      std::size_t start = at_;
      if (at_ == text_.size()) {
        fail("the text ends too early");
      } else if (text_[at_] == '&') {
        add_reference(content);
      } else if (skip_past("<![CDATA[", "]]>")) {
        // The opening mark has 9 characters and the closing one 3: a section with ab in it is 14
        // long, and 14 - 12 leaves 2. After a fault `at_` is the end of the text, so this length
        // would be wrong.
        if (!has_failed()) append_lines(content.text, text_.substr(start + 9, at_ - start - 12));
      } else if (!skip_markup()) {
        Tag inner = read_tag();
        is_open = inner.kind != Tag::closing;
        if (!is_open && inner.name != tag.name) fail("an end tag does not fit");
        // The inner element is passed over and reading goes on to the right end tag, so only this
        // value is lost.
        if (is_open) {
          content.fault = "a text with tags in it";
          skip(inner);
        }
      }
    }
    return content;
  }

  // Takes the character that stands here as "&amp;" or "&#38;".
  void add_reference(Text& content) {
    // The semicolon must be among these ten characters; #x10ffff; takes nine.
    std::string_view name = text_.substr(at_ + 1, 10);
    std::size_t end = name.find(';');
    name = name.substr(0, end);
    auto character = end == std::string_view::npos ? std::nullopt : referred(name);
    if (character) {
      text::append_character(content.text, *character);
      at_ += name.size() + 2;
    } else if (declares_entities_ && end != std::string_view::npos && !name.starts_with('#')) {
      content.fault = "a text with an entity of the file's own";
      at_ += name.size() + 2;
    } else {
      fail("there is an unknown entity or a lone &");
    }
  }

  static std::optional<char32_t> referred(std::string_view name) {
    if (name == "lt") return '<';
    if (name == "gt") return '>';
    if (name == "amp") return '&';
    if (name == "quot") return '"';
    if (name == "apos") return '\'';
    if (!name.starts_with('#')) return std::nullopt;
    bool is_hexadecimal = name.starts_with("#x");
    auto code = text::parse_natural(name.substr(is_hexadecimal ? 2 : 1), is_hexadecimal ? 16 : 10);
    // UTF-8 has no form for surrogates or for numbers beyond 0x10ffff; zero is refused as well.
    bool is_character =
        code && *code > 0 && *code <= 0x10ffff && (*code < 0xd800 || *code > 0xdfff);
    return is_character ? std::optional(static_cast<char32_t>(*code)) : std::nullopt;
  }

  std::string_view rest() const { return text_.substr(at_); }

  bool declares_entities_ = false;
};

}  // namespace

// The value owns its strings, and the reasons in it are literals, so it may outlive `text`.
std::expected<Value, Error> parse_xml(std::string_view text) { return XmlReader(text).read(); }

}  // namespace plist
