/*
 * Selects the Type object for a C++ type at compile time, through specialisations of TypeOf. Each
 * kind of container has two layers: a base class that implements the operations on void pointers,
 * and a small final template that knows the real type and answers a few virtual questions about
 * it, such as where the elements lie. Calls enter through the base, go down to the template for
 * the storage, and continue with the Type of the content.
 */
#pragma once

// TypeOf for the types of the language and its library. Containers are known by their members, so
// that <map>, <set>, <memory>, <tuple> and <chrono> are compiled only where they are used. What
// does not depend on the element type is in the base classes, compiled once.

#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

#include "record/parts.h"
#include "record/type.h"

namespace record {

// ---- Scalars, compiled once, as are optional ones and lists of them ----

template <class T>
concept Scalar = std::is_arithmetic_v<T> || std::is_same_v<T, std::string>;

// Only declares get; the definitions and the list of compiled types are in scalars.cc, so a new
// scalar type has to be added there.
template <Scalar T>
struct TypeOf<T> {
  static const Type& get();
};

// Preferred over the general specialisation for std::optional further down because its constraint
// makes it more specialised. The one for std::vector below works in the same way.
template <Scalar T>
struct TypeOf<std::optional<T>> {
  static const Type& get();
};

template <Scalar T>
struct TypeOf<std::vector<T>> {
  static const Type& get();
};

template <>
struct TypeOf<json::Value> {
  static const Type& get();
};

// ---- Values that may be missing, and pointers ----

class OptionalType : public Type {
 public:
  bool read(Reader& reader, const json::Node& node, void* value) const final;
  void write(json::Writer& writer, const void* value) const final;
  void debug(DebugText& text, const void* value) const final;
  bool equal(const void* a, const void* b) const final;
  void assign(void* to, const void* from) const final;
  bool is_optional() const final { return true; }
  bool is_set(const void* value) const final { return content(value) != nullptr; }
  // A flattened record that does not read is not set, without an error.
  bool read_members(Reader& reader, Members& members, void* value) const final;
  void write_members(json::Writer& writer, const void* value) const final;

 protected:
  // Protected, so that nobody can delete an object through a pointer to this class.
  ~OptionalType() = default;

  virtual const Type& inner() const = 0;
  virtual const void* content(const void* value) const = 0;  // null when not set
  // Replaces any content with a new value and returns its address, ready to be filled.
  virtual void* emplace(void* value) const = 0;
  virtual void reset(void* value) const = 0;
};

template <class T>
class OptionalOf final : public Typed<std::optional<T>, OptionalType> {
  using Typed<std::optional<T>, OptionalType>::get;
  const Type& inner() const override { return type_of<T>(); }
  const void* content(const void* value) const override {
    // The address lies inside the optional itself and holds until the next emplace or reset.
    return get(value) ? &*get(value) : nullptr;
  }
  void* emplace(void* value) const override { return &get(value).emplace(); }
  void reset(void* value) const override { get(value).reset(); }
};

template <class T>
struct TypeOf<std::optional<T>> : Constant<OptionalOf<T>> {};

// Treats a pointer as the value it points to: equality compares targets, and assignment makes a
// new one. Ownership is never shared by these operations.
class PointerType : public Type {
 public:
  bool read(Reader& reader, const json::Node& node, void* value) const final;
  void write(json::Writer& writer, const void* value) const final;
  void debug(DebugText& text, const void* value) const final;
  bool equal(const void* a, const void* b) const final;
  void assign(void* to, const void* from) const final;
  // An empty pointer counts as not set, yet is_optional is not overridden here as it is in
  // OptionalType.
  bool is_set(const void* value) const final { return target(value) != nullptr; }
  bool read_members(Reader& reader, Members& members, void* value) const final;
  void write_members(json::Writer& writer, const void* value) const final;

 protected:
  ~PointerType() = default;

  virtual const Type& inner() const = 0;
  // Null when the pointer is empty.
  virtual const void* target(const void* value) const = 0;
  virtual void* create(void* value) const = 0;  // points it to a new value
  virtual void reset(void* value) const = 0;
};

// Removes const from the target type, so that a std::shared_ptr<const std::string> can have its
// string filled in after creation, while its users still see a constant.
template <class Pointer>
class PointerOf final : public Typed<Pointer, PointerType> {
  using Target = std::remove_const_t<typename Pointer::element_type>;
  using Typed<Pointer, PointerType>::get;
  const Type& inner() const override { return type_of<Target>(); }
  const void* target(const void* value) const override { return get(value).get(); }
  void* create(void* value) const override {
    // The parentheses matter: they start plain types at zero instead of leaving them
    // uninitialised.
    auto* target = new Target();
    get(value).reset(target);
    // Returned directly, because get() of a pointer to const would give an address that cannot be
    // written through.
    return target;
  }
  void reset(void* value) const override { get(value).reset(); }
};

// Recognises smart pointers by element_type and a reset that takes a raw pointer. std::unique_ptr
// and std::shared_ptr qualify; std::weak_ptr does not, as its reset takes no argument.
template <class T>
  requires requires(T pointer, typename T::element_type* target) { pointer.reset(target); }
struct TypeOf<T> : Constant<PointerOf<T>> {};

// ---- Lists ----

class ListType : public Type {
 public:
  bool read(Reader& reader, const json::Node& node, void* value) const final;
  void write(json::Writer& writer, const void* value) const final;
  void debug(DebugText& text, const void* value) const final;
  bool equal(const void* a, const void* b) const final;
  void assign(void* to, const void* from) const final;

 protected:
  ~ListType() = default;

  // A view of a list without its element type: with a stride of 4, element 3 begins 12 bytes after
  // first. It owns nothing and is void once the list is resized.
  struct Elements {
    std::byte* first;
    std::size_t count;
    std::size_t stride;
    void* operator[](std::size_t index) const { return first + index * stride; }
  };

  virtual const Type& element() const = 0;
  // Takes a constant list but hands out writable addresses, since one function serves reading and
  // writing. Only callers that were given a mutable list may write through them.
  virtual Elements elements(const void* value) const = 0;
  // Makes a list of new elements at once: growing one would compile to several times as much code.
  virtual void resize(void* value, std::size_t size) const = 0;
};

template <class T>
class ListOf final : public Typed<std::vector<T>, ListType> {
  static_assert(!std::is_same_v<T, bool>, "std::vector<bool> has no elements to point to");
  using Typed<std::vector<T>, ListType>::get;
  const Type& element() const override { return type_of<T>(); }
  ListType::Elements elements(const void* value) const override {
    const auto& list = get(value);
    // A vector's elements are contiguous, so sizeof(T) is the distance between them. For an empty
    // list the count is 0 and first is not used.
    return {reinterpret_cast<std::byte*>(const_cast<T*>(list.data())), list.size(), sizeof(T)};
  }
  void resize(void* value, std::size_t size) const override {
    // The old elements end up in the temporary and die with it. T needs a default constructor but
    // neither copying nor moving.
    std::vector<T>(size).swap(get(value));
  }
};

template <class T>
struct TypeOf<std::vector<T>> : Constant<ListOf<T>> {};

// Pairs, tuples and arrays of a fixed size.
class TupleType : public Type {
 public:
  bool read(Reader& reader, const json::Node& node, void* value) const final;
  void write(json::Writer& writer, const void* value) const final;
  void debug(DebugText& text, const void* value) const final;
  bool equal(const void* a, const void* b) const final;
  void assign(void* to, const void* from) const final;

 protected:
  ~TupleType() = default;

  // Lists the members in order, together with their place in the given object.
  virtual Parts parts(const void* value) const = 0;
  virtual bool is_array() const = 0;
};

template <class T>
class TupleOf final : public Typed<T, TupleType> {
  Parts parts(const void* value) const override {
    const T& tuple = Typed<T, TupleType>::get(value);
    Parts parts;
    // Of the types meant here only std::array has data(). Its parts can be visited in a loop,
    // while those of pairs and tuples differ in type and need an index known at compile time.
    if constexpr (requires { tuple.data(); }) {
      for (const auto& part : tuple) parts.add(value, part);
    } else {
      // The fold over the comma adds the parts from index 0 upwards, which fixes their order in
      // the JSON array. The using declaration lets get<index> be parsed as a template.
      [&]<std::size_t... index>(std::index_sequence<index...>) {
        using std::get;
        (parts.add(value, get<index>(tuple)), ...);
      }(std::make_index_sequence<std::tuple_size_v<T>>());
    }
    return parts;
  }
  bool is_array() const override {
    // The same test as in parts, so the brackets and the error text agree with the kind of type.
    return requires(T tuple) { tuple.data(); };
  }
};

// Matches whatever has a std::tuple_size, as pairs, tuples and arrays do. Vectors, optionals and
// smart pointers have none, so the specialisations do not compete.
template <class T>
  requires requires { std::tuple_size<T>::value; }
struct TypeOf<T> : Constant<TupleOf<T>> {};

}  // namespace record
