/*
 * Splits a node into a variant's name and its content, with messages and a notion of emptiness
 * that depend on whether the format is TOML.
 */
#include "record/variant_name.h"

namespace record {

bool read_variant_name(Reader& reader, const json::Node& node, VariantName& variant) {
  bool is_toml = reader.format() == json::Format::toml;
  if (node.kind == json::Kind::string) {
    variant = {.name = &node};
    return true;
  }
  if (node.kind != json::Kind::object) {
    return is_toml ? reader.fail("wanted string or table", node.before)
                   : reader.wrong_type(node, "string or map");
  }
  if (node.size == 1) {
    // The key is the node right behind its object, and the content is the one that follows the
    // key.
    const json::Node& name = *(&node + 1);
    variant = {.name = &name, .content = name.next()};
    return reader.enter(node);
  }
  if (node.unfinished) return reader.cut();
  if (!is_toml) return reader.wrong_value(node, "map with a single key");
  return reader.fail(node.size == 0 ? "wanted exactly 1 element, found 0 elements"
                                    : "wanted exactly 1 element, more than 1 element",
                     node.before);
}

bool read_nothing(Reader& reader, const VariantName& variant) {
  if (!variant.content) return true;
  const json::Node& node = *variant.content;
  // TOML has no null, so an empty table or array takes its place.
  bool is_nothing =
      reader.format() == json::Format::toml
          ? node.size == 0 && (node.kind == json::Kind::object || node.kind == json::Kind::array)
          : node.kind == json::Kind::null;
  return is_nothing || reader.wrong_type(node, "unit");
}

std::string_view last_word(std::string_view text) {
  // Drops the closing bracket. If no separator is found, npos + 1 wraps to 0 and the whole rest is
  // returned. The text must not be empty.
  text.remove_suffix(1);
  return text.substr(text.find_last_of(":= ") + 1);
}

}  // namespace record
