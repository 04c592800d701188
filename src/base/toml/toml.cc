/*
 * Turns a TOML text into a json::Document: toml++ parses it, then the resulting table is walked.
 * Converter::add chooses by the type of a node and recurses through tables and arrays, while place
 * turns the library's lines and columns into byte offsets for the builder. A text that the library
 * refuses breaks the builder off with the library's message and place.
 */
#include "toml/toml.h"

// Without exceptions the library's parse returns a result that holds either the table or the
// error, which the function below tests. The library reads these macros, so they must stand before
// its include.
#define TOML_EXCEPTIONS 0
#define TOML_HEADER_ONLY 1
#include <toml++/toml.h>

#include <algorithm>
#include <sstream>
#include <string>
#include <vector>

#include "json/document_builder.h"

namespace toml {
namespace {

class Converter {
 public:
  Converter(std::string_view text, json::DocumentBuilder& out) : text_(text), out_(out) {
    // A line begins after each line feed: "a\nb" gives 0 and 2, so line n is found at index n - 1.
    for (std::size_t i = 0; i < text.size(); ++i) {
      if (text[i] == '\n') lines_.push_back(i + 1);
    }
  }

  // Errors name the first character of a value, counting from 1: its place is after that character.
  std::size_t place(source_position position) const {
    if (position.line == 0 || position.line > lines_.size()) return text_.size();
    std::size_t at = lines_[position.line - 1];
    for (source_index column = 1; column < position.column && at < text_.size(); ++column) {
      // A column is a whole character, so UTF-8 continuation bytes are passed together with their
      // first byte: é counts once, not twice.
      do ++at;
      while (at < text_.size() && (text_[at] & 0xc0) == 0x80);
    }
    return std::min(at + 1, text_.size());
  }

  void add(const node& value) {
    std::size_t at = place(value.source().begin);
    if (const table* members = value.as_table()) {
      add_table(*members, at);
    } else if (const array* elements = value.as_array()) {
      out_.open(json::Kind::array, at);
      for (const node& element : *elements) {
        out_.count_member();
        add(element);
      }
      out_.close(at);
    } else if (auto text = value.value_exact<std::string_view>()) {
      add_string(*text, at);
    } else if (auto integer = value.value_exact<std::int64_t>()) {
      // value_exact does not convert, so `rate = 1` arrives as an integer and not as a real or a
      // boolean.
      out_.add_integer(*integer, at, at);
    } else if (auto real = value.value_exact<double>()) {
      out_.add(json::Kind::real, at, at).real = *real;
    } else if (auto truth = value.value_exact<bool>()) {
      out_.add(json::Kind::boolean, at, at).boolean = *truth;
    } else {
      add_time(value, at);
    }
  }

 private:
  void add_string(std::string_view text, std::size_t at) {
    // The library's table and the text of a date-time are gone before the document is finished, so
    // the characters move to room that the builder gives.
    char* kept = out_.keep(text.size());
    std::ranges::copy(text, kept);
    out_.add_string({kept, text.size()}, at, at);
  }

  // The library sorts the members by key; readers meet them in the order of the text.
  void add_table(const table& members, std::size_t at) {
    std::vector<std::pair<const key*, const node*>> ordered;
    for (auto&& [key, value] : members) ordered.emplace_back(&key, &value);
    // With `port = 1` and then `old_port = 2` for one field, sorted keys would bring old_port
    // first, and the wrong line would be named as the duplicate.
    std::ranges::stable_sort(
        ordered, {}, [&](const auto& member) { return place(member.first->source().begin); });
    out_.open(json::Kind::object, at);
    for (auto [key, value] : ordered) {
      add_string(key->str(), place(key->source().begin));
      out_.count_member();
      add(*value);
    }
    out_.close(at);
  }

  void add_time(const node& value, std::size_t at) {
    std::ostringstream text;
    value.visit([&](const auto& any) {
      // The lambda is also compiled for tables, arrays and other values; the condition keeps the
      // stream to dates and times.
      if constexpr (is_chronological<decltype(any)>) text << any.get();
    });
    out_.open(json::Kind::object, at);
    add_string("a date-time", at);
    out_.count_member();
    add_string(text.str(), at);
    out_.close(at);
  }

  std::string_view text_;
  json::DocumentBuilder& out_;
  std::vector<std::size_t> lines_ = {0};  // where each begins
};

}  // namespace

json::Document parse(std::string_view text) {
  json::DocumentBuilder out(json::Format::toml, text, text.size() / 8 + 8);
  Converter converter(text, out);
  // The second argument tells the library's function from this one.
  if (parse_result result = parse(text, std::string_view())) {
    converter.add(result.table());
  } else {
    out.break_off(std::string(result.error().description()),
                  converter.place(result.error().source().begin));
  }
  return std::move(out).finish();
}

}  // namespace toml
