/*
 * Reads, writes, prints, compares and assigns records it knows only as untyped memory, guided by a
 * list of fields. Making the type checks that list and builds a sorted table of keys. Reading
 * matches the members of an object to fields by key, or the elements of an array by position, and
 * both ways go through read_field. Flattened fields come last and choose among the members that
 * were left. A read that returns false may leave the record partly filled.
 */
#include "record/record_type.h"

#include <algorithm>
#include <bitset>

#include "events/log.h"

namespace record {
namespace {

// Fixes the size of the bit set in read_members, so the constructor refuses a longer list.
constexpr std::size_t most_fields = 256;

// Counts the members that no field has taken.
std::size_t count(Members& members) {
  std::size_t count = 0;
  members.restart();
  while (members.next()) ++count;
  return count;
}

void warn_of_ignored(const Field& field, const Reader& reader) {
  LOG_WARN("Ignoring a value that cannot be read")
      .with("field", field.name)
      .with("error", reader.message());
}

}  // namespace

const Type& RecordType::make(FieldList& list) {
  // Has to come first, as the constructor moves the fields out of the list.
  list.check();
  return *new RecordType(list);
}

// The initializers build title_ from name_, has_flattened_ from fields_ and objects_only_ from
// has_flattened_, so the class has to declare these members in this order. A flattened field rules
// out arrays, whose elements have no keys to choose by.
RecordType::RecordType(FieldList& list)
    : name_(list.name_),
      title_("struct " + name_),
      fields_(std::move(list.fields_)),
      prototype_(list.prototype_),
      has_flattened_(std::ranges::any_of(fields_, &Field::is_flattened)),
      refuses_other_keys_(list.refuses_other_keys_),
      objects_only_(list.objects_only_ || has_flattened_),
      is_secret_(list.is_secret_) {
  if (fields_.size() > most_fields) list.refuse("too many fields", "");
  for (const Field& field : fields_) {
    if (field.is_flattened || !field.has_key) continue;
    // All keys of a field lead to the same index, so read_members sees a second key as a
    // repetition of the first.
    for (std::string_view key : field.keys) {
      keys_.push_back({key, static_cast<std::size_t>(&field - fields_.data())});
    }
  }
  // The binary search in find needs this order, and equal keys end up next to each other, where
  // adjacent_find meets them.
  std::ranges::sort(keys_, {}, &Key::text);
  auto twice = std::ranges::adjacent_find(keys_, {}, &Key::text);
  if (twice != keys_.end()) list.refuse("key given twice", twice->text);
}

// Texts mostly hold the keys in the order of the fields.
const Field* RecordType::find(std::string_view key, const Field* expected) const {
  // The expected field may be one past the last, so that is ruled out before it is looked at. A
  // second key or one out of order falls through to the search.
  if (expected != fields_.data() + fields_.size() && expected->keys.front() == key &&
      !expected->is_flattened && expected->has_key) {
    return expected;
  }
  auto found = std::ranges::lower_bound(keys_, key, {}, &Key::text);
  return found != keys_.end() && found->text == key ? &fields_[found->field] : nullptr;
}

// ---- Reading ----

bool RecordType::read(Reader& reader, const json::Node& node, void* record) const {
  return read_as(reader, node, record, title_);
}

bool RecordType::read_as(Reader& reader, const json::Node& node, void* record,
                         std::string_view title) const {
  Hidden hidden(reader, is_secret_);
  if (node.kind == json::Kind::object) {
    Members members(node, has_flattened_);
    return reader.enter(node) && read_members(reader, members, record);
  }
  if (node.kind == json::Kind::array && !objects_only_) {
    // The first element is the node right behind the array. In an empty array that is already
    // array.next(), the end.
    return reader.enter(node) && read_elements(reader, node, &node + 1, record, title);
  }
  return reader.wrong_type(node, title);
}

bool RecordType::read_members(Reader& reader, Members& members, void* record) const {
  std::bitset<most_fields> seen;
  const Field* expected = fields_.data();
  while (members.next()) {
    const Field* field = find(members.key().text(), expected);
    if (!field) {
      if (!pass_over(reader, members)) return false;
      continue;
    }
    auto index = static_cast<std::size_t>(field - fields_.data());
    if (seen[index]) return reader.duplicate_field(field->keys.front(), members.key());
    seen[index] = true;
    members.take();
    if (!read_field(reader, *field, members.value(), record)) return false;
    expected = field + 1;
  }
  // Asked only now, so that an error in an earlier member wins, and before the search for missing
  // fields, as the rest of the text might have held them.
  if (members.object().unfinished) return reader.cut();

  for (std::size_t i = 0; i < fields_.size(); ++i) {
    if (!seen[i] && !fields_[i].may_be_missing()) {
      return reader.missing_field(fields_[i].keys.front(), members.object());
    }
  }
  return !has_flattened_ || read_flattened(reader, members, record);
}

// A key that is none of the record's own.
bool RecordType::pass_over(Reader& reader, const Members& members) const {
  if (refuses_other_keys_) {
    std::vector<std::string_view> known;
    for (const Field& field : fields_) {
      if (field.has_key) known.push_back(field.keys.front());
    }
    return reader.fail("unknown field `" + std::string(members.key().text()) + "`, expected " +
                           list_of_names(known),
                       members.key().after);
  }
  // A member that may belong to a flattened field is held until the end.
  return !has_flattened_ || reader.is_whole(members.value());
}

bool RecordType::read_flattened(Reader& reader, Members& members, void* record) const {
  Held held(reader, members.object());
  for (const Field& field : fields_) {
    if (!field.is_flattened) continue;
    // With 3 members left before and 2 after a failure, the field had taken one and a warning is
    // due. An equal count means that nothing was meant for it, and it is reset without a word.
    const std::size_t left = field.is_lenient ? count(members) : 0;
    members.restart();
    if (!field.form->read_members(reader, members, field.in(record))) {
      if (!field.is_lenient) return false;
      // A member that was taken was meant for the field.
      if (count(members) != left) warn_of_ignored(field, reader);
      field.type->assign(field.in(record), field.in(prototype_));
    }
  }
  return true;
}

bool RecordType::read_elements(Reader& reader, const json::Node& array, const json::Node* element,
                               void* record, std::string_view title) const {
  auto size = static_cast<std::size_t>(std::ranges::count(fields_, true, &Field::has_key));
  std::size_t place = 0;
  for (const Field& field : fields_) {
    if (!field.has_key) continue;
    if (element != array.next()) {
      if (!read_field(reader, field, *element, record)) return false;
      element = element->next();
    } else if (!field.has_default) {
      std::string count = std::to_string(size) + (size == 1 ? " element" : " elements");
      return reader.wrong_length(array, place, std::string(title) + " with " + count);
    }
    ++place;
  }
  return element == array.next() || reader.surplus(array, *element, size);
}

bool RecordType::read_field(Reader& reader, const Field& field, const json::Node& node,
                            void* record) const {
  // Null leaves the field as the record came with it, and does not get to the form.
  if (field.is_nullable && node.kind == json::Kind::null) return true;
  Hidden hidden(reader, field.is_secret);
  if (field.form->read(reader, node, field.in(record))) return true;
  if (field.is_lenient) {
    // Leniency covers wrong values, not a text that breaks off inside one.
    if (node.is_cut()) return reader.cut();
    warn_of_ignored(field, reader);
    field.type->assign(field.in(record), field.in(prototype_));
    return true;
  }
  reader.add_to_path(field.keys.front());
  return false;
}

// ---- Writing, printing, comparing ----

void RecordType::write(json::Writer& writer, const void* record) const {
  writer.begin_object();
  write_members(writer, record);
  writer.end_object();
}

// Apart from write so that members can go into an object that is already open, as a flattened
// record needs.
void RecordType::write_members(json::Writer& writer, const void* record) const {
  for (const Field& field : fields_) {
    const void* value = field.in(record);
    if (field.written == Written::never) continue;
    if (field.written == Written::if_set && !field.type->is_set(value)) continue;
    if (field.is_flattened) {
      field.form->write_members(writer, value);
    } else {
      writer.key(field.keys.front());
      field.form->write(writer, value);
    }
  }
}

void RecordType::debug(DebugText& text, const void* record) const { debug_as(text, record, name_); }

void RecordType::debug_as(DebugText& text, const void* record, std::string_view name) const {
  text += name;
  // The first field gets the opening brace and the others a comma. A record without fields is
  // printed as its bare name, so the closing brace is left out too.
  std::string_view separator = " { ";
  for (const Field& field : fields_) {
    text += std::exchange(separator, ", ");
    text += field.name;
    text += ": ";
    debug_field(text, field, record);
  }
  if (!fields_.empty()) text += " }";
}

bool RecordType::equal(const void* a, const void* b) const {
  return std::ranges::all_of(fields_, [&](const Field& field) {
    return !field.is_compared || field.type->equal(field.in(a), field.in(b));
  });
}

// Copies fields that are not compared as well. Members that the description leaves out keep the
// value they had.
void RecordType::assign(void* to, const void* from) const {
  for (const Field& field : fields_) field.type->assign(field.in(to), field.in(from));
}

}  // namespace record
