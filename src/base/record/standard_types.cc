/*
 * Implements the operations on optionals, pointers, lists and tuples once for all element types.
 * Values arrive as void pointers; the virtual functions of the derived templates find or create
 * the storage inside them, and the Type of the content then does the work on it. A failed read
 * returns false straight up through the nesting, and what was stored until then stays in place,
 * except in OptionalType::read_members.
 */
#include "record/standard_types.h"

namespace record {

// Null is taken here and never reaches the inner type. Any other node is read into a newly made
// value, so nothing of the previous content remains, even if the read then fails.
bool OptionalType::read(Reader& reader, const json::Node& node, void* value) const {
  if (node.kind != json::Kind::null) return inner().read(reader, node, emplace(value));
  reset(value);
  return true;
}

void OptionalType::write(json::Writer& writer, const void* value) const {
  if (const void* set = content(value)) {
    inner().write(writer, set);
  } else {
    writer.null();
  }
}

void OptionalType::debug(DebugText& text, const void* value) const {
  if (const void* set = content(value)) {
    text += "Some(";
    inner().debug(text, set);
    text += ")";
  } else {
    text += "None";
  }
}

bool OptionalType::equal(const void* a, const void* b) const {
  const void* in_a = content(a);
  const void* in_b = content(b);
  // With at least one side unset, comparing the addresses is enough: two nulls are equal, and a
  // null differs from the address of a set value.
  return in_a && in_b ? inner().equal(in_a, in_b) : in_a == in_b;
}

// Both sides must be different objects, because emplace replaces the very value that would be
// copied.
void OptionalType::assign(void* to, const void* from) const {
  if (const void* set = content(from)) {
    inner().assign(emplace(to), set);
  } else {
    reset(to);
  }
}

bool OptionalType::read_members(Reader& reader, Members& members, void* value) const {
  // The inner type needs storage to read into, so the value is made first and dropped again if its
  // members do not fit.
  if (!inner().read_members(reader, members, emplace(value))) reset(value);
  return true;
}

void OptionalType::write_members(json::Writer& writer, const void* value) const {
  // Unset means no members at all. There is no null to write, since flattened members have no key
  // of their own.
  if (const void* set = content(value)) inner().write_members(writer, set);
}

// ---- Pointers ----

bool PointerType::read(Reader& reader, const json::Node& node, void* value) const {
  // Null gets no special treatment, so the inner type decides about it: a pointer to an int
  // refuses it, although write turns an empty pointer into null.
  return inner().read(reader, node, create(value));
}

void PointerType::write(json::Writer& writer, const void* value) const {
  if (const void* to = target(value)) {
    inner().write(writer, to);
  } else {
    writer.null();
  }
}

void PointerType::debug(DebugText& text, const void* value) const {
  if (const void* to = target(value)) {
    inner().debug(text, to);
  } else {
    text += "None";
  }
}

bool PointerType::equal(const void* a, const void* b) const {
  const void* to_a = target(a);
  const void* to_b = target(b);
  // Pointers to the same target, or two empty ones, are equal without a look at the content;
  // otherwise the targets are compared by value.
  return to_a == to_b || (to_a && to_b && inner().equal(to_a, to_b));
}

void PointerType::assign(void* to, const void* from) const {
  if (const void* set = target(from)) {
    // Copies the content into a target of its own, so the two pointers share nothing afterwards,
    // even if they are shared pointers.
    inner().assign(create(to), set);
  } else {
    reset(to);
  }
}

bool PointerType::read_members(Reader& reader, Members& members, void* value) const {
  // Unlike an optional, a pointer passes the failure on.
  return inner().read_members(reader, members, create(value));
}

void PointerType::write_members(json::Writer& writer, const void* value) const {
  if (const void* to = target(value)) inner().write_members(writer, to);
}

// ---- Lists ----

bool ListType::read(Reader& reader, const json::Node& node, void* value) const {
  if (node.kind != json::Kind::array) return reader.wrong_type(node, "a sequence");
  if (!reader.enter(node)) return false;
  resize(value, node.size);
  // Must follow resize, which replaces the storage that these addresses point into.
  Elements list = elements(value);
  const Type& type = element();
  // The first element's node comes directly after the array's own. From there next() leads to the
  // following sibling, because an element that is itself an array or object takes up several
  // nodes.
  const json::Node* item = &node + 1;
  for (std::size_t i = 0; i < list.count; ++i) {
    if (!type.read(reader, *item, list[i])) return false;
    item = item->next();
  }
  // Looked at last, so an error in an element that did arrive is reported before the missing end
  // of the array.
  return !node.unfinished || reader.cut();
}

void ListType::write(json::Writer& writer, const void* value) const {
  writer.begin_array();
  Elements list = elements(value);
  for (std::size_t i = 0; i < list.count; ++i) element().write(writer, list[i]);
  writer.end_array();
}

void ListType::debug(DebugText& text, const void* value) const {
  text += "[";
  Elements list = elements(value);
  for (std::size_t i = 0; i < list.count; ++i) {
    if (i > 0) text += ", ";
    element().debug(text, list[i]);
  }
  text += "]";
}

bool ListType::equal(const void* a, const void* b) const {
  Elements in_a = elements(a);
  Elements in_b = elements(b);
  // Also keeps the loop within the bounds of the second list.
  if (in_a.count != in_b.count) return false;
  for (std::size_t i = 0; i < in_a.count; ++i) {
    if (!element().equal(in_a[i], in_b[i])) return false;
  }
  return true;
}

void ListType::assign(void* to, const void* from) const {
  Elements list = elements(from);
  // The target must not be the source, whose elements would be gone after this call.
  resize(to, list.count);
  Elements copies = elements(to);
  for (std::size_t i = 0; i < list.count; ++i) element().assign(copies[i], list[i]);
}

// ---- Pairs, tuples and arrays ----

bool TupleType::read(Reader& reader, const json::Node& node, void* value) const {
  Parts all = parts(value);
  std::string size = std::to_string(all.size());
  // The text completes error messages, for example "expected a tuple of size 2".
  return all.read(reader, node, value,
                  is_array() ? "an array of length " + size : "a tuple of size " + size);
}

void TupleType::write(json::Writer& writer, const void* value) const {
  parts(value).write(writer, value);
}

void TupleType::debug(DebugText& text, const void* value) const {
  text += is_array() ? "[" : "(";
  parts(value).debug(text, value);
  text += is_array() ? "]" : ")";
}

// The parts found in one object serve for the other as well, since objects of one type share their
// layout; assign relies on the same.
bool TupleType::equal(const void* a, const void* b) const { return parts(a).equal(a, b); }

void TupleType::assign(void* to, const void* from) const { parts(from).assign(to, from); }

}  // namespace record
