/*
 * Keeps pairs of a type and a byte offset, by which values inside an object are reached without
 * knowing the object's type. The template add() works both out from a sample object and a
 * reference into it. After that, the methods accept a pointer to any object of the same layout as
 * the sample.
 */
#pragma once

#include <vector>

#include "record/type.h"

namespace record {

// Values at fixed places in an object that are written as an array of exactly their number.
class Parts {
 public:
  // `part` stands in `object`.
  template <class T>
  void add(const void* object, const T& part) {
    // The distance between the two addresses is the offset: a part 8 bytes into the sample is
    // looked for 8 bytes into the objects passed later.
    add(type_of<T>(), static_cast<std::size_t>(reinterpret_cast<const std::byte*>(&part) -
                                               static_cast<const std::byte*>(object)));
  }
  void add(const Type& type, std::size_t offset);

  std::size_t size() const { return parts_.size(); }
  const Type& type(std::size_t index) const { return *parts_[index].type; }
  const void* at(std::size_t index, const void* object) const {
    return static_cast<const std::byte*>(object) + parts_[index].offset;
  }
  void* at(std::size_t index, void* object) const {
    return static_cast<std::byte*>(object) + parts_[index].offset;
  }

  bool read(Reader& reader, const json::Node& node, void* object, std::string_view expected) const;
  void write(json::Writer& writer, const void* object) const;
  void debug(DebugText& text, const void* object) const;  // "1, 2"
  bool equal(const void* a, const void* b) const;
  void assign(void* to, const void* from) const;

 private:
  struct Part {
    // Not owned: the type passed to add() must outlive this list.
    const Type* type;
    std::size_t offset;
  };
  std::vector<Part> parts_;
};

}  // namespace record
