/*
 * Builds the description of a record from the addresses of members in a prototype and checks it
 * against the layout of the struct. Each member is turned into an offset, which later finds its
 * field again and reaches the same member in other records. Extents are kept for described and
 * left-out members alike, sorted by offset, so that gaps and overlaps show. A description found
 * faulty ends the program with a message.
 */
#include "record/field_list.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace record {

void debug_field(DebugText& text, const Field& field, const void* record) {
  bool hidden_before = text.hides();
  // Hiding is inherited: inside a secret value, fields that are not secret themselves stay hidden
  // too.
  text.hide(hidden_before || field.is_secret);
  field.type->debug(text, field.in(record));
  text.hide(hidden_before);
}

std::string debug_text(const Field& field, const void* record) {
  DebugText text;
  debug_field(text, field, record);
  return text.take();
}

FieldOptions& FieldOptions::also(std::string_view key) {
  field_.keys.push_back(key);
  return *this;
}

// Shortens a::B to B. Without a colon rfind() gives npos, and npos + 1 is 0, so the whole name
// stays.
FieldList::FieldList(std::string_view name, const void* prototype, Extent extent)
    : name_(name.substr(name.rfind(':') + 1)), prototype_(prototype), extent_(extent) {}

FieldList::~FieldList() = default;

Field& FieldList::add(std::string_view name, const void* member, std::size_t size,
                      std::size_t alignment, const Type& type) {
  // Valid until the next field is added, which may move the vector's contents.
  Field& field = fields_.emplace_back();
  field.name = name;
  field.keys.push_back(name);
  field.offset = add(member, size, alignment);
  field.type = &type;
  field.form = &type;
  if (omits_unset_) field.written = Written::if_set;
  return field;
}

std::size_t FieldList::add(const void* member, std::size_t size, std::size_t alignment) {
  std::size_t offset = offset_of(member);
  members_.insert(std::ranges::upper_bound(members_, offset, {}, &Extent::offset),
                  {offset, size, alignment});
  return offset;
}

std::size_t FieldList::offset_of(const void* member) const {
  return static_cast<std::size_t>(static_cast<const std::byte*>(member) -
                                  static_cast<const std::byte*>(prototype_));
}

// Left-out members have an extent but no field, so they are refused here as well.
Field& FieldList::find(const void* member) {
  auto field = std::ranges::find(fields_, offset_of(member), &Field::offset);
  if (field == fields_.end()) refuse("more is said of a member that is not described", "");
  return *field;
}

// Between members that follow each other there is only the padding that the next one needs.
void FieldList::check() const {
  if (members_.empty() && extent_.size == 1) return;  // an empty struct
  std::size_t end = 0;
  auto expect = [&](std::size_t offset, std::size_t alignment) {
    // Rounds end up to the alignment: with end 5 and alignment 4, the next member must stand at 8.
    if (offset == (end + alignment - 1) / alignment * alignment) return;
    auto before = std::ranges::find(fields_, offset, &Field::offset);
    refuse(offset < end ? "a member is described twice, or is not of the record:"
                        : "a member is missing before",
           before == fields_.end() ? "the end" : before->name);
  };
  for (const Extent& member : members_) {
    expect(member.offset, member.alignment);
    end = member.offset + member.size;
  }
  expect(extent_.size, extent_.alignment);
}

void FieldList::expect_members(std::size_t count) const {
  check();  // which may name the place of what is wrong
  // An int, two chars and an int pass check() without the second char, as it lies where padding
  // could be; only the count shows it.
  if (members_.size() < count)
    refuse("it names " + std::to_string(members_.size()) + " members of", std::to_string(count));
}

void FieldList::refuse(std::string_view fault, std::string_view field) const {
  std::string text = "description of " + std::string(name_) + ": " + std::string(fault) + " " +
                     std::string(field) + "\n";
  std::fputs(text.c_str(), stderr);
  std::abort();
}

}  // namespace record
