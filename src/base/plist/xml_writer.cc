/*
 * Writes a Value as an XML property list, indented by tabs. to_xml() first refuses a value that
 * holds an Unreadable, then a fresh XmlWriter adds the header and visits the value. The add()
 * overloads recurse through containers and append to `out_`, with `depth_` as the number of tabs.
 */
#include <cmath>

#include "plist/plist.h"
#include "text/base64.h"
#include "text/number.h"

namespace plist {
namespace {

class XmlWriter {
 public:
  std::string write(const Value& root) {
    out_ = R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
)";
    add(root);
    out_ += "</plist>\n";
    return std::move(out_);
  }

 private:
  void add(const Value& value) {
    std::visit([this](const auto& content) { add(content); }, value);
  }

  void add(const Unreadable&) {}  // to_xml() has refused it
  void add(bool value) { line(value ? "<true/>" : "<false/>"); }
  void add(std::uint64_t value) { element("integer", std::to_string(value)); }
  void add(std::int64_t value) { element("integer", std::to_string(value)); }
  void add(const timing::DateTime& value) { element("date", value.to_text()); }
  void add(const Data& value) { element("data", text::to_base64(value)); }
  void add(const std::string& value) { element("string", value); }

  void add(double value) {
    std::string digits;
    text::append_real(digits, value);
    // NaN gets a fixed word, which from_chars() in the XML reader takes back.
    element("real", std::isnan(value) ? "nan" : digits);
  }

  void add(Uid uid) {
    // A Uid becomes a dictionary with one member; parse_xml() gives that dictionary back, not a
    // Uid.
    Dictionary members;
    members.add("CF$UID", uid.number);
    add(members);
  }

  void add(const Array& elements) {
    if (elements.empty()) return line("<array/>");
    line("<array>");
    ++depth_;
    for (const Value& element : elements) add(element);
    --depth_;
    line("</array>");
  }

  void add(const Dictionary& members) {
    if (members.size() == 0) return line("<dict/>");
    line("<dict>");
    ++depth_;
    for (const auto& [key, value] : members) {
      element("key", key);
      add(value);
    }
    --depth_;
    line("</dict>");
  }

  // Adds its text as it is, so it is for tags alone; text that comes from the value goes through
  // element().
  void line(std::string_view text) { out_.append(depth_, '\t').append(text) += '\n'; }

  // Escapes the text but not the name: a<b & c is written as a&lt;b &amp; c.
  void element(std::string_view name, std::string_view text) {
    out_.append(depth_, '\t').append("<").append(name) += '>';
    for (char c : text) {
      switch (c) {
        case '&':
          out_ += "&amp;";
          break;
        case '<':
          out_ += "&lt;";
          break;
        case '>':
          out_ += "&gt;";
          break;
        case '\r':  // would be read as a line break
          out_ += "&#13;";
          break;
        default:
          out_ += c;
      }
    }
    out_.append("</").append(name) += ">\n";
  }

  std::string out_;
  std::size_t depth_ = 0;
};

}  // namespace

std::expected<std::string, Error> to_xml(const Value& value) {
  // The check has to come first: add() writes nothing for an Unreadable, which would leave a key
  // without its value.
  if (const Unreadable* fault = first_unreadable(value)) {
    return std::unexpected(Error{.message = "a value is " + std::string(fault->reason)});
  }
  return XmlWriter().write(value);
}

}  // namespace plist
