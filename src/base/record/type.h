#pragma once

// What the engine knows of a C++ type: how to read, write, print, compare and move a value of it.
// TypeOf<T>::get() gives it for
//   bool, integers, float, double, std::string, json::Value
//   std::optional                 null or absent when not set
//   std::unique_ptr, shared_ptr   what they point to; never null after reading
//   std::vector, set, map         also the unordered ones; the keys of a map are written as texts
//   std::array, pair, tuple       as arrays of exactly their size
//   std::chrono::nanoseconds      as {"secs", "nanos"}; seconds and milliseconds as their number
//   std::chrono::sys_time         as {"secs_since_epoch", "nanos_since_epoch"}
//   described records, enumerations and unions
//   value types written as text   std::string to_text() const;
//                                 static std::expected<T, E> from_text(std::string_view);
//   value types written as F      F to_form() const;
//                                 static T (or std::expected<T, E>) from_form(F);
// E is a std::string or has to_text(). A value type may also have `std::string to_debug() const`
// and say what its reader expects: `static constexpr std::string_view expectation = "IP address";`.

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "json/document.h"
#include "json/writer.h"
#include "record/debug_text.h"
#include "record/reader.h"
#include "record/record.h"

namespace record {

class RecordType;

// How a value is read and written. Functions that read return false once they have noted an error
// with the reader; the value may then hold anything valid.
class Form {
 public:
  virtual bool read(Reader& reader, const json::Node& node, void* value) const = 0;
  virtual void write(json::Writer& writer, const void* value) const = 0;

  // Whether a record may leave the value out.
  virtual bool is_optional() const { return false; }

  // For a value that is flattened into a record: takes its members from among the record's, and
  // writes them there.
  virtual bool read_members(Reader& reader, Members& members, void* value) const;
  virtual void write_members(json::Writer& writer, const void* value) const;

 protected:
  constexpr Form() = default;
  ~Form() = default;
};

class Type : public Form {
 public:
  virtual void debug(DebugText& text, const void* value) const = 0;
  virtual bool equal(const void* a, const void* b) const = 0;
  virtual void assign(void* to, const void* from) const = 0;
  virtual bool is_set(const void*) const { return true; }
  virtual const RecordType* as_record() const { return nullptr; }

 protected:
  constexpr Type() = default;
  ~Type() = default;
};

template <class T>
const Type& type_of() {
  return TypeOf<T>::get();
}

// A Type for values of T. Templates hold only what must be compiled for each type: one file may
// describe a hundred of them.
template <class T, class Base = Type>
class Typed : public Base {
 protected:
  using Base::Base;
  ~Typed() = default;
  static T& get(void* value) { return *static_cast<T*>(value); }
  static const T& get(const void* value) { return *static_cast<const T*>(value); }
};

// The same for a type that is copied and compared as a whole.
template <class T>
class Leaf : public Typed<T> {
 public:
  void assign(void* to, const void* from) const final { this->get(to) = this->get(from); }
  bool equal(const void* a, const void* b) const final { return this->get(a) == this->get(b); }

 protected:
  ~Leaf() = default;
};

// Gives the one object of an implementation.
template <class Implementation>
struct Constant {
  static const Type& get() {
    static constexpr Implementation type;
    return type;
  }
};

}  // namespace record
