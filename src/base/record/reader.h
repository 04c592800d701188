#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "json/document.h"

namespace record {

// The state of reading one document: the place and the error. Functions that note an error return
// false, so that readers can `return reader.wrong_type(...)`.
class Reader {
 public:
  explicit Reader(const json::Document& document) : document_(document) {}

  json::Format format() const { return document_.format(); }

  bool fail(std::string message, std::uint32_t place);
  bool wrong_type(const json::Node& found, std::string_view expected);   // "invalid type: ..."
  bool wrong_value(const json::Node& found, std::string_view expected);  // "invalid value: ..."
  bool wrong_length(const json::Node& found, std::size_t length, std::string_view expected);
  bool missing_field(std::string_view field, const json::Node& object);
  bool duplicate_field(std::string_view field, const json::Node& key);
  bool unknown_variant(const json::Node& name, const std::vector<std::string_view>& known);
  // An array goes on after the `wanted` elements.
  bool surplus(const json::Node& array, const json::Node& element, std::size_t wanted);
  bool cut();  // the text breaks off here

  // Says in which member of the document the error arose.
  void add_to_path(std::string_view key);

  const std::string& message() const { return message_; }
  json::Error error() const;

  // Fails when an array or object stands in too many others.
  bool enter(const json::Node& node);

  // Whether all of a value can be read at once, as is needed before it is read in several ways.
  bool is_whole(const json::Node& node);

 private:
  friend class Held;
  friend class Hidden;

  const json::Document& document_;
  std::string message_;
  std::string path_;
  std::uint32_t place_ = 0;
  std::optional<std::uint32_t> held_until_;
  bool hides_values_ = false;
};

// While a Held exists, errors are reported at the end of the value, because the whole value is
// buffered and may be read again as another type.
class Held {
 public:
  Held(Reader& reader, const json::Node& node) : reader_(reader), before_(reader.held_until_) {
    if (!before_) reader.held_until_ = node.after;
  }
  ~Held() { reader_.held_until_ = before_; }
  Held(const Held&) = delete;
  Held& operator=(const Held&) = delete;

 private:
  Reader& reader_;
  std::optional<std::uint32_t> before_;
};

// While it lives, error texts say of which type a value is, but not the value.
class Hidden {
 public:
  Hidden(Reader& reader, bool hides) : reader_(reader), before_(reader.hides_values_) {
    reader.hides_values_ |= hides;
  }
  ~Hidden() { reader_.hides_values_ = before_; }
  Hidden(const Hidden&) = delete;
  Hidden& operator=(const Hidden&) = delete;

 private:
  Reader& reader_;
  bool before_;
};

// The members of an object, for several readers one after the other: a record and what is flattened
// into it.
class Members {
 public:
  // `are_shared`: other readers follow, which must not see the members that this one takes.
  Members(const json::Node& object, bool are_shared) : object_(&object), are_shared_(are_shared) {
    restart();
  }

  // Goes to the next member that nobody has taken. Where the text breaks off there may be a key
  // without a whole value; at the end, object().unfinished tells.
  bool next();
  const json::Node& key() const { return *key_; }
  const json::Node& value() const { return *(key_ + 1); }

  void take();     // later readers do not see the current member
  void restart();  // for the next reader

  const json::Node& object() const { return *object_; }

 private:
  const json::Node* object_;
  const json::Node* key_ = nullptr;
  const json::Node* following_ = nullptr;
  std::size_t index_ = 0;
  std::vector<char> taken_;  // by place in the object
  bool are_shared_;
};

// "`a` or `b`", "one of `a`, `b`, `c`".
std::string list_of_names(const std::vector<std::string_view>& names);

}  // namespace record
