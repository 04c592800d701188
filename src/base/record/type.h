#pragma once

// The engine's view of a C++ type. describe.h lists the types that have a TypeOf.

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

// The same, and how it is printed, compared and copied.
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
