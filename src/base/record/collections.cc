/*
 * Reads, writes, prints, compares and copies sets and maps without knowing their types. The
 * containers come as void pointers; the virtual list(), clear() and insert() reach into them, and
 * element(), key() and mapped() give the Type that handles each part. Work on an existing
 * container starts by listing it into an Entries.
 */
#include "record/collections.h"

#include <algorithm>
#include <set>

namespace record {

void Entries::add(const void* key, const void* mapped) { entries_.push_back({key, mapped}); }

// ---- Sets ----

bool SetType::read(Reader& reader, const json::Node& node, void* set) const {
  if (node.kind != json::Kind::array) return reader.wrong_type(node, "a sequence");
  if (!reader.enter(node)) return false;
  // Cleared only after the checks above, so a node of the wrong kind leaves the set as it was. An
  // item that fails later leaves those before it in the set.
  clear(set);
  for (const json::Node* item = &node + 1; item != node.next(); item = item->next()) {
    if (!insert(set, reader, *item)) return false;
  }
  return true;
}

void SetType::write(json::Writer& writer, const void* set) const {
  Entries entries;
  list(set, entries);
  writer.begin_array();
  for (const auto& entry : entries) element().write(writer, entry.key);
  writer.end_array();
}

void SetType::debug(DebugText& text, const void* set) const {
  Entries entries;
  list(set, entries);
  text += "{";
  std::string_view separator;
  for (const auto& entry : entries) {
    text += std::exchange(separator, ", ");
    element().debug(text, entry.key);
  }
  text += "}";
}

bool SetType::equal(const void* a, const void* b) const {
  Entries in_a;
  Entries in_b;
  list(a, in_a);
  list(b, in_b);
  // Compares by position, which is enough because both sides are listed in the order of their
  // type.
  return std::ranges::equal(in_a, in_b, [&](const auto& left, const auto& right) {
    return element().equal(left.key, right.key);
  });
}

void SetType::assign(void* to, const void* from) const {
  Entries entries;
  // `to` and `from` must be different sets: the entries point into `from`, and clearing it would
  // leave them dangling.
  list(from, entries);
  clear(to);
  for (const auto& entry : entries) insert(to, entry.key);
}

// ---- Maps ----

bool MapType::read(Reader& reader, const json::Node& node, void* map) const {
  if (node.kind != json::Kind::object) return reader.wrong_type(node, "a map");
  if (!reader.enter(node)) return false;
  Members members(node, false);
  return read_members(reader, members, map);
}

bool MapType::read_members(Reader& reader, Members& members, void* map) const {
  clear(map);
  while (members.next()) {
    // The key is read first and gets a new value, which is then filled in place; null means that
    // the key could not be read.
    void* value = insert(map, reader, members.key());
    if (!value) return false;
    if (!mapped().read(reader, members.value(), value)) {
      reader.add_to_path(members.key().text());
      return false;
    }
  }
  // An object that broke off still has its members read; reader.cut() then decides whether that
  // will do.
  return !members.object().unfinished || reader.cut();
}

void MapType::write(json::Writer& writer, const void* map) const {
  writer.begin_object();
  write_members(writer, map);
  writer.end_object();
}

void MapType::write_members(json::Writer& writer, const void* map) const {
  Entries entries;
  list(map, entries);
  for (const auto& entry : entries) {
    writer.key();
    key().write(writer, entry.key);
    mapped().write(writer, entry.mapped);
  }
}

void MapType::debug(DebugText& text, const void* map) const {
  Entries entries;
  list(map, entries);
  text += "{";
  std::string_view separator;
  for (const auto& entry : entries) {
    text += std::exchange(separator, ", ");
    key().debug(text, entry.key);
    text += ": ";
    mapped().debug(text, entry.mapped);
  }
  text += "}";
}

bool MapType::equal(const void* a, const void* b) const {
  Entries in_a;
  Entries in_b;
  list(a, in_a);
  list(b, in_b);
  return std::ranges::equal(in_a, in_b, [&](const auto& left, const auto& right) {
    return key().equal(left.key, right.key) && mapped().equal(left.mapped, right.mapped);
  });
}

void MapType::assign(void* to, const void* from) const {
  Entries entries;
  // As with sets, `from` must not be `to`, or clear() would destroy what the entries point to.
  list(from, entries);
  clear(to);
  for (const auto& entry : entries) mapped().assign(insert(to, entry.key), entry.mapped);
}

template <Ordered T>
  requires std::is_same_v<typename T::value_type, std::string>
const Type& TypeOf<T>::get() {
  return Constant<SetOf<T>>::get();
}

// Another ordered set of strings, such as one with std::greater, picks the same declaration in the
// header and needs a line like this to link.
template struct TypeOf<std::set<std::string>>;

}  // namespace record
