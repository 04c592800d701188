#include "record/field_list.h"

#include <cstdio>
#include <cstdlib>

namespace record {

void debug_field(DebugText& text, const Field& field, const void* record) {
  bool hidden_before = text.hides();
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

FieldList::FieldList(std::string_view name, const void* prototype, std::size_t size)
    : name_(name.substr(name.rfind(':') + 1)), prototype_(prototype), size_(size) {}

FieldList::~FieldList() = default;

Field& FieldList::add(std::string_view name, const void* member, const Type& type) {
  Field& field = fields_.emplace_back();
  field.name = name;
  field.keys.push_back(name);
  field.offset = static_cast<std::size_t>(static_cast<const std::byte*>(member) -
                                          static_cast<const std::byte*>(prototype_));
  if (field.offset >= size_) refuse("not a member of it", name);
  field.type = &type;
  field.form = &type;
  if (omits_unset_) field.written = Written::if_set;
  return field;
}

void FieldList::refuse(std::string_view fault, std::string_view field) const {
  std::string text = "description of " + std::string(name_) + ": " + std::string(fault) + " " +
                     std::string(field) + "\n";
  std::fputs(text.c_str(), stderr);
  std::abort();
}

}  // namespace record
