#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "record/field_forms.h"
#include "record/standard_types.h"

namespace record {

enum class Written : std::uint8_t { always, if_set, never };

struct Field {
  std::string_view name;               // the member's
  std::vector<std::string_view> keys;  // all are read, the first is written
  std::size_t offset = 0;
  const Type* type = nullptr;
  const Form* form = nullptr;  // how it is read and written; most often as its type is
  Written written = Written::always;
  bool has_default = false;
  bool is_required = false;
  bool is_nullable = false;
  bool is_flattened = false;
  bool has_key = true;
  bool is_lenient = false;
  bool is_secret = false;
  bool is_compared = true;

  bool may_be_missing() const {
    return has_default || is_nullable || is_flattened || !has_key ||
           (form->is_optional() && !is_required);
  }
  const void* in(const void* record) const {
    return static_cast<const std::byte*>(record) + offset;
  }
  void* in(void* record) const { return static_cast<std::byte*>(record) + offset; }
};

// The value of a field in a text for logs.
void debug_field(DebugText& text, const Field& field, const void* record);
std::string debug_text(const Field& field, const void* record);

// The options of one field in the description of a record. Without any of them, the field is read
// from and written to the key that is its name, must be there unless it is a std::optional, and is
// always written, as null when not set.
class FieldOptions {
 public:
  explicit FieldOptions(Field& field) : field_(field) {}

  FieldOptions& key(std::string_view key) { return field_.keys.front() = key, *this; }
  FieldOptions& also(std::string_view key);

  // When the key is missing, the field keeps what the struct's definition gives it.
  FieldOptions& or_default() { return field_.has_default = true, *this; }
  // The same, and null is taken for a missing key.
  FieldOptions& nullable() { return field_.is_nullable = true, *this; }
  // The key of a std::optional must be there, though it may hold null.
  FieldOptions& required() { return field_.is_required = true, *this; }
  // A value that cannot be read leaves the default.
  FieldOptions& lenient() { return field_.is_lenient = true, *this; }

  FieldOptions& omit_unset() { return field_.written = Written::if_set, *this; }
  FieldOptions& always_written() { return field_.written = Written::always, *this; }
  FieldOptions& never_written() { return field_.written = Written::never, *this; }

  // The members of this field's value stand among the record's own.
  FieldOptions& flattened() { return field_.is_flattened = true, *this; }
  // The field has no written form: it is copied, compared and printed, neither read nor written.
  FieldOptions& without_key() { return field_.has_key = false, never_written(); }

  FieldOptions& secret() { return field_.is_secret = true, *this; }           // hidden in texts
  FieldOptions& not_compared() { return field_.is_compared = false, *this; }  // by operator==

 protected:
  Field& field_;
};

// The options that depend on the type of the field. They come first in a description.
template <class T>
class FieldOptionsOf : public FieldOptions {
 public:
  using FieldOptions::FieldOptions;

  // The field is written as another type: `Other to(const T&)` and `T from(Other)`, or a
  // std::expected<T, std::string>. For a std::optional<T> the functions may also be those of T.
  template <class Other, class Value, class Parameter, class Result>
  FieldOptionsOf& as(Other (*to)(const Value&), Result (*from)(Parameter)) {
    field_.form = new ConvertedForm<T, Value, Parameter, Result>(to, from);
    return *this;
  }

  // A value that does not read as it should is read as an older form: `T from(OldForm)`, or a
  // std::expected<T, std::string>. May be given several times.
  template <class Parameter, class Result>
  FieldOptionsOf& or_from(Result (*from)(Parameter)) {
    field_.form = new OlderForm<T, Parameter, Result>(*field_.form, from);
    return *this;
  }
};

// Where a member stands in its struct.
struct Extent {
  std::size_t offset;
  std::size_t size;
  std::size_t alignment;
};

// The description of a record, filled by the body of DESCRIBE_RECORD. It must name all members: one
// that is forgotten would be missing from files and from operator== without anybody noticing.
class FieldList {
 public:
  // `prototype` is a new record: where its members stand, and what they hold by default.
  FieldList(std::string_view name, const void* prototype, Extent extent);
  ~FieldList();

  // `member` is the member itself: record.field("name", name);
  template <class T>
  FieldOptionsOf<T> field(std::string_view name, const T& member) {
    return FieldOptionsOf<T>(add(name, &member, sizeof(T), alignof(T), type_of<T>()));
  }

  // Says more of a field that was described above.
  template <class T>
  FieldOptionsOf<T> operator[](const T& member) {
    return FieldOptionsOf<T>(find(&member));
  }

  // The member is no part of the record's value.
  template <class T>
  void leave_out(const T& member) {
    add(&member, sizeof(T), alignof(T));
  }

  // Ends the program if the description names fewer members. Their extents alone do not tell
  // of a member that fits into the padding between others.
  void expect_members(std::size_t count) const;

  void refuse_other_keys() { refuses_other_keys_ = true; }
  void objects_only() { objects_only_ = true; }  // no arrays of the fields in their order
  void omit_unset() { omits_unset_ = true; }     // for all fields that follow
  void secret() { is_secret_ = true; }           // errors never show what was found in its place

 private:
  friend class RecordType;
  Field& add(std::string_view name, const void* member, std::size_t size, std::size_t alignment,
             const Type& type);
  std::size_t add(const void* member, std::size_t size, std::size_t alignment);  // gives its offset
  std::size_t offset_of(const void* member) const;
  Field& find(const void* member);
  void check() const;
  [[noreturn]] void refuse(std::string_view fault, std::string_view field) const;

  std::string_view name_;
  const void* prototype_;
  Extent extent_;
  std::vector<Field> fields_;
  std::vector<Extent> members_;  // in the order of the struct
  bool refuses_other_keys_ = false;
  bool objects_only_ = false;
  bool omits_unset_ = false;
  bool is_secret_ = false;
};

}  // namespace record
