/*
 * Treats a fixed series of values inside one object as the elements of an array. The order of the
 * add() calls is the order of the elements, and the other methods walk that list and leave the
 * work on each value to its type. A read that fails midway leaves the elements before it already
 * stored in the object.
 */
#include "record/parts.h"

namespace record {

void Parts::add(const Type& type, std::size_t offset) { parts_.push_back({&type, offset}); }

bool Parts::read(Reader& reader, const json::Node& node, void* object,
                 std::string_view expected) const {
  if (node.kind != json::Kind::array) return reader.wrong_type(node, expected);
  if (!reader.enter(node)) return false;
  // For TOML the length is checked before any element is read, and the error stands at the start
  // of the array.
  if (reader.format() == json::Format::toml && node.size != size()) {
    return reader.fail("expected tuple with length " + std::to_string(size()), node.before);
  }
  // The first element lies directly behind its array in the node list, and next() steps over
  // whatever an element contains.
  const json::Node* item = &node + 1;
  for (std::size_t i = 0; i < size(); ++i) {
    if (item == node.next()) return reader.wrong_length(node, i, expected);
    if (!type(i).read(reader, *item, at(i, object))) return false;
    item = item->next();
  }
  // The elements must end together with the parts: with two parts, a third element goes to
  // surplus(), while a single one has already failed above with length 1.
  return item == node.next() || reader.surplus(node, *item, size());
}

void Parts::write(json::Writer& writer, const void* object) const {
  writer.begin_array();
  for (std::size_t i = 0; i < size(); ++i) type(i).write(writer, at(i, object));
  writer.end_array();
}

void Parts::debug(DebugText& text, const void* object) const {
  for (std::size_t i = 0; i < size(); ++i) {
    if (i > 0) text += ", ";
    type(i).debug(text, at(i, object));
  }
}

bool Parts::equal(const void* a, const void* b) const {
  for (std::size_t i = 0; i < size(); ++i) {
    if (!type(i).equal(at(i, a), at(i, b))) return false;
  }
  return true;
}

void Parts::assign(void* to, const void* from) const {
  for (std::size_t i = 0; i < size(); ++i) type(i).assign(at(i, to), at(i, from));
}

}  // namespace record
