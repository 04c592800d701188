// The form of a header map in records.

#include "http/headers.h"
#include "record/describe.h"

namespace http {
namespace {

// Maps headers to an object whose members are strings or arrays of strings. The read side adds
// every value through HeaderMap::append, so records obey the same syntax and limits as headers
// from elsewhere.
class HeaderMapType final : public record::Typed<HeaderMap> {
  bool read(record::Reader& reader, const json::Node& node, void* value) const override {
    if (node.kind != json::Kind::object) return reader.wrong_type(node, "a map");
    record::Members members(node, false);
    return reader.enter(node) && read_members(reader, members, value);
  }

  bool read_members(record::Reader& reader, record::Members& members, void* value) const override {
    record::Hidden hidden(reader, true);
    // Empties the target first. A read that fails midway leaves the headers added up to then, not
    // the old ones.
    HeaderMap& headers = get(value) = {};
    while (members.next()) {
      const json::Node& content = members.value();
      if (content.kind == json::Kind::array) {
        if (!reader.enter(content)) return false;
        // Nodes lie in one row: the first item follows its array directly, and next() steps to the
        // following sibling. An empty array adds nothing, so its name does not show up in the map.
        for (const json::Node* item = &content + 1; item != content.next(); item = item->next()) {
          if (!append(reader, headers, members.key(), *item)) return false;
        }
        // Checked after the loop, so that the items that did arrive are already in the map.
        if (content.unfinished) return reader.cut();
      } else if (!append(reader, headers, members.key(), content)) {
        return false;
      }
    }
    return !members.object().unfinished || reader.cut();
  }

  // Appends rather than sets, so that the strings of an array gather under one name.
  static bool append(record::Reader& reader, HeaderMap& headers, const json::Node& name,
                     const json::Node& value) {
    if (value.kind != json::Kind::string) return reader.wrong_type(value, "a string");
    auto appended = headers.append(name.text(), value.text());
    return appended || reader.fail(std::string(to_text(appended.error())), value.after);
  }

  void write(json::Writer& writer, const void* value) const override {
    writer.begin_object();
    write_members(writer, value);
    writer.end_object();
  }

  void write_members(json::Writer& writer, const void* value) const override {
    for (const Header& header : get(value)) {
      writer.key(header.name);
      // A lone value is written as a bare string, so ["a"] comes back as "a" after a read and a
      // write. The array is for two values or more, since a name in the map has at least one.
      if (header.values.size() == 1) {
        writer.string(header.values.front().bytes());
        continue;
      }
      writer.begin_array();
      for (const HeaderValue& each : header.values) writer.string(each.bytes());
      writer.end_array();
    }
  }

  // Leaves out the names and their number too, not just the values.
  void debug(record::DebugText& text, const void*) const override { text += "\"<redacted>\""; }
  bool equal(const void* a, const void* b) const override { return get(a).equals(get(b)); }
  void assign(void* to, const void* from) const override { get(to) = get(from); }
};

}  // namespace

const record::Type& HeaderMap::record_type() { return record::Constant<HeaderMapType>::get(); }

}  // namespace http
