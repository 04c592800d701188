#pragma once

#include <string_view>
#include <vector>

#include "record/type.h"
#include "record/variant_name.h"

namespace record {

// One value in the description of an enumeration.
struct EnumerationValue {
  std::int64_t number;
  std::string_view name;                // the enumerator's, for logs
  std::vector<std::string_view> texts;  // all are read, the first is written
  std::string_view display;             // for people
  bool stands_for_others = false;

  EnumerationValue& also(std::string_view text);
  // Any text that no value has is read as this one.
  EnumerationValue& or_any_other() { return stands_for_others = true, *this; }
};

class Enumeration : public Type {
 public:
  bool read(Reader& reader, const json::Node& node, void* value) const final;
  void write(json::Writer& writer, const void* value) const final;
  void debug(DebugText& text, const void* value) const final;
  bool equal(const void* a, const void* b) const final { return number(a) == number(b); }
  void assign(void* to, const void* from) const final { set(to, number(from)); }

  // A number that the description leaves out is a broken invariant.
  const EnumerationValue& operator[](std::int64_t number) const;
  const EnumerationValue* find(std::string_view text) const;
  const EnumerationValue* with_number(std::int64_t number) const;

 protected:
  Enumeration() = default;
  ~Enumeration() = default;

  virtual std::int64_t number(const void* value) const = 0;
  virtual void set(void* value, std::int64_t number) const = 0;

  EnumerationValue& add(std::int64_t number, const char* pretty_function, std::string_view text,
                        std::string_view display);

 private:
  std::vector<EnumerationValue> values_;
};

// The description of an enumeration, filled by the body of DESCRIBE_ENUMERATION.
template <class T>
class EnumerationOf final : public Typed<T, Enumeration> {
 public:
  explicit EnumerationOf(void (*describe)(EnumerationOf&)) { describe(*this); }

  template <T enumerator>
  EnumerationValue& value(std::string_view text, std::string_view display = {}) {
    return this->add(static_cast<std::int64_t>(enumerator), __PRETTY_FUNCTION__, text, display);
  }

 private:
  using Typed<T, Enumeration>::get;
  std::int64_t number(const void* value) const override {
    return static_cast<std::int64_t>(get(value));
  }
  void set(void* value, std::int64_t number) const override { get(value) = static_cast<T>(number); }
};

}  // namespace record
