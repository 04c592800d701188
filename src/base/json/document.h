#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "json/error.h"

namespace json {

enum class Kind : std::uint8_t {
  null,
  boolean,
  natural,   // an integer from 0 to 2^64 - 1
  negative,  // an integer from -2^63 to -1
  real,
  string,
  array,
  object,
  broken,  // here the text stopped being what it should be: Document::fault()
};

// How many arrays and objects may stand in each other where a text is read into values. What
// readers skip may be nested deeper.
inline constexpr int deepest_nesting = 127;

// One value of a Document. What an array or object holds follows it directly: the elements, or for
// each member its key (a string) and its value, in the order of the text, with repeated keys.
struct Node {
  Kind kind = Kind::null;
  bool unfinished = false;   // the text broke off inside this array or object
  std::uint8_t level = 0;    // how many arrays and objects stand around this value
  std::uint8_t deepest = 0;  // the same at the deepest place in it; 255 stands for all above
  std::uint32_t span = 1;    // the nodes from this one to the one after the value
  std::uint32_t size = 0;    // bytes of a string, elements of an array, members of an object
  std::uint32_t before = 0;  // where in the text a reader stands before the value ...
  std::uint32_t after = 0;   // ... and after it
  union {
    std::uint64_t natural = 0;
    std::int64_t negative;
    double real;
    bool boolean;
    const char* characters;
  };

  std::string_view text() const { return {characters, size}; }
  const Node* next() const { return this + span; }

  // The text is no whole value here: whoever reads this node reports the document's fault.
  bool is_cut() const { return unfinished || kind == Kind::broken; }
};

// The source of the nodes. Readers treat all sources alike, but for some of their error texts.
enum class Format : std::uint8_t { json, toml, value };

// A text as a flat list of its values. Parsing never fails as such: a document whose text breaks
// off holds everything before that place, so that a reader meets the errors in the order of the
// text.
class Document {
 public:
  // Strings without escapes stay views into `text`, which must outlive the document.
  static Document parse(std::string_view text);

  const Node& root() const { return nodes_.front(); }
  Format format() const { return format_; }

  // Set when the text broke off somewhere.
  const std::string* fault() const { return fault_.empty() ? nullptr : &fault_; }
  std::uint32_t fault_place() const { return fault_place_; }

  // An error at a place that a node names.
  Error error(std::string message, std::uint32_t place) const;

 private:
  friend class DocumentBuilder;
  Document() = default;

  std::vector<Node> nodes_;
  std::vector<std::vector<char>> kept_texts_;
  std::string_view source_;
  std::string fault_;
  std::uint32_t fault_place_ = 0;
  Format format_ = Format::json;
};

}  // namespace json
