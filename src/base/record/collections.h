/*
 * Describes ordered sets and maps as record Types. SetType and MapType hold the algorithms once,
 * on void pointers; SetOf and MapOf are thin templates that cast to the real container and lend
 * them list(), clear() and insert(). Entries carries the addresses of the parts from list() to the
 * algorithms. TypeOf chooses between the two templates by the member types of the container.
 */
#pragma once

#include <vector>

#include "record/standard_types.h"

namespace record {

// The elements of a set, or the entries of a map, in their order.
class Entries {
 public:
  struct Entry {
    // Both point into the container and are valid only until it changes; `mapped` is null for a
    // set.
    const void* key;
    const void* mapped;
  };

  void add(const void* key, const void* mapped = nullptr);

  std::size_t size() const { return entries_.size(); }
  auto begin() const { return entries_.begin(); }
  auto end() const { return entries_.end(); }

 private:
  std::vector<Entry> entries_;
};

class SetType : public Type {
 public:
  bool read(Reader& reader, const json::Node& node, void* set) const final;
  void write(json::Writer& writer, const void* set) const final;
  void debug(DebugText& text, const void* set) const final;
  bool equal(const void* a, const void* b) const final;
  void assign(void* to, const void* from) const final;

 protected:
  // Protected, so nothing outside can delete through a SetType pointer.
  ~SetType() = default;

  virtual const Type& element() const = 0;
  virtual void list(const void* set, Entries& entries) const = 0;
  virtual void clear(void* set) const = 0;
  virtual void insert(void* set, const void* element) const = 0;
  virtual bool insert(void* set, Reader& reader, const json::Node& element) const = 0;
};

template <class Set>
class SetOf final : public Typed<Set, SetType> {
  using Element = typename Set::key_type;
  using Typed<Set, SetType>::get;
  const Type& element() const override { return type_of<Element>(); }
  void list(const void* set, Entries& entries) const override {
    // By reference, as the address must be that of the element in the set and not of a copy.
    for (const Element& element : get(set)) entries.add(&element);
  }
  void clear(void* set) const override { get(set).clear(); }
  void insert(void* set, const void* element) const override {
    get(set).insert(*static_cast<const Element*>(element));
  }
  bool insert(void* set, Reader& reader, const json::Node& node) const override {
    // Read into a local first, so that an item that fails does not touch the set. Element has to
    // be default-constructible.
    Element element{};
    if (!type_of<Element>().read(reader, node, &element)) return false;
    insert(set, &element);
    return true;
  }
};

// Reads objects; of a repeated key the last value counts.
class MapType : public Type {
 public:
  bool read(Reader& reader, const json::Node& node, void* map) const final;
  void write(json::Writer& writer, const void* map) const final;
  void debug(DebugText& text, const void* map) const final;
  bool equal(const void* a, const void* b) const final;
  void assign(void* to, const void* from) const final;
  // Flattened into a record, a map holds the members that are not the record's own.
  bool read_members(Reader& reader, Members& members, void* map) const final;
  void write_members(json::Writer& writer, const void* map) const final;

 protected:
  ~MapType() = default;

  virtual const Type& key() const = 0;
  virtual const Type& mapped() const = 0;
  virtual void list(const void* map, Entries& entries) const = 0;
  virtual void clear(void* map) const = 0;
  virtual void* insert(void* map, const void* key) const = 0;  // a new value for the key
  virtual void* insert(void* map, Reader& reader, const json::Node& key) const = 0;  // or null
};

template <class Map>
class MapOf final : public Typed<Map, MapType> {
  using Key = typename Map::key_type;
  using Typed<Map, MapType>::get;
  const Type& key() const override { return type_of<Key>(); }
  const Type& mapped() const override { return type_of<typename Map::mapped_type>(); }
  void list(const void* map, Entries& entries) const override {
    for (const auto& [key, mapped] : get(map)) entries.add(&key, &mapped);
  }
  void clear(void* map) const override { get(map).clear(); }
  // Erasing first gives a repeated key a fresh value: with a = 1, a = 2 the 1 is gone before the 2
  // is read. Reading over the old value could leave parts of it behind.
  void* insert(void* map, const void* key) const override {
    get(map).erase(*static_cast<const Key*>(key));
    return &get(map)[*static_cast<const Key*>(key)];
  }
  void* insert(void* map, Reader& reader, const json::Node& node) const override {
    // As in SetOf, a key that can't be read leaves the container unchanged.
    Key key{};
    return type_of<Key>().read(reader, node, &key) ? insert(map, &key) : nullptr;
  }
};

// The order of the elements is also the order in which they are written.
template <class T>
concept Ordered = requires { typename T::key_compare; };

// A container without key_compare, such as std::unordered_set, does not match.
template <Ordered T>
struct TypeOf<T> : Constant<SetOf<T>> {};

// std::set<std::string> is compiled once.
template <Ordered T>
  requires std::is_same_v<typename T::value_type, std::string>
struct TypeOf<T> {
  // Only declared here; the definition and its one instantiation are in collections.cc.
  static const Type& get();
};

// A map fits the general specialization for sets too; the extra requirement makes this one more
// constrained, so it wins.
template <Ordered T>
  requires requires { typename T::mapped_type; }
struct TypeOf<T> : Constant<MapOf<T>> {};

}  // namespace record
