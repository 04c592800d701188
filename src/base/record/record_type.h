#pragma once

#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "record/field_list.h"

// Counting the members costs time to compile, so only the flavour that runs all tests does it.
#if __has_feature(address_sanitizer)
#include <boost/pfr/tuple_size.hpp>
#endif

namespace record {

// The type of a described record: all records share this code.
class RecordType final : public Type {
 public:
  // Lives as long as the program.
  static const Type& make(FieldList& list);

  bool read(Reader& reader, const json::Node& node, void* record) const override;
  void write(json::Writer& writer, const void* record) const override;
  void debug(DebugText& text, const void* record) const override;
  bool equal(const void* a, const void* b) const override;
  void assign(void* to, const void* from) const override;
  bool read_members(Reader& reader, Members& members, void* record) const override;
  void write_members(json::Writer& writer, const void* record) const override;
  const RecordType* as_record() const override { return this; }

  const std::vector<Field>& fields() const { return fields_; }

  // For a record that is the content of a union's variant, which gives it another name; `first` is
  // the element of an array at which the fields begin.
  bool read_as(Reader& reader, const json::Node& node, void* record, std::string_view title) const;
  bool read_elements(Reader& reader, const json::Node& array, const json::Node* first, void* record,
                     std::string_view title) const;
  void debug_as(DebugText& text, const void* record, std::string_view name) const;

 private:
  struct Key {
    std::string_view text;
    std::size_t field;
  };

  explicit RecordType(FieldList& list);
  const Field* find(std::string_view key, const Field* expected) const;
  bool pass_over(Reader& reader, const Members& members) const;
  bool read_flattened(Reader& reader, Members& members, void* record) const;
  bool read_field(Reader& reader, const Field& field, const json::Node& node, void* record) const;

  std::string name_;
  std::string title_;  // what readers say they expected
  std::vector<Field> fields_;
  std::vector<Key> keys_;  // sorted by text
  const void* prototype_;
  bool has_flattened_;
  bool refuses_other_keys_;
  bool objects_only_;
  bool is_secret_;
};

template <class T>
const Type& describe_record(std::string_view name) {
  const T* prototype = new T();
  FieldList list(name, prototype, {0, sizeof(T), alignof(T)});
  prototype->describe(list);
#if __has_feature(address_sanitizer)
  if constexpr (std::is_aggregate_v<T>) list.expect_members(boost::pfr::tuple_size_v<T>);
#endif
  return RecordType::make(list);
}

}  // namespace record
