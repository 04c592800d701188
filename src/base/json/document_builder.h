#pragma once

#include <algorithm>
#include <utility>

#include "json/document.h"

namespace json {

// A text with more values is refused: each takes many times the memory of its text.
inline constexpr std::size_t most_nodes = 1'000'000;

// Makes a document, value by value in the order of the text. The keys of an object are added as
// strings before their values; count_member() counts the element or member that has begun.
class DocumentBuilder {
 public:
  // `source` is what error positions are counted in; empty when there is no text.
  DocumentBuilder(Format format, std::string_view source, std::size_t expected_nodes) {
    document_.format_ = format;
    document_.source_ = source;
    document_.nodes_.reserve(expected_nodes);
  }

  Node& add(Kind kind, std::size_t before, std::size_t after) {
    Node& node = document_.nodes_.emplace_back();
    node.kind = kind;
    node.level = node.deepest = level_;
    node.before = static_cast<std::uint32_t>(before);
    node.after = static_cast<std::uint32_t>(after);
    return node;
  }

  void add_string(std::string_view text, std::size_t before, std::size_t after) {
    Node& node = add(Kind::string, before, after);
    node.characters = text.data();
    node.size = static_cast<std::uint32_t>(text.size());
  }

  void add_integer(std::int64_t value, std::size_t before, std::size_t after) {
    if (value < 0) {
      add(Kind::negative, before, after).negative = value;
    } else {
      add(Kind::natural, before, after).natural = static_cast<std::uint64_t>(value);
    }
  }

  // Until it is closed, an array or object keeps in `span` which one it stands in.
  void open(Kind kind, std::size_t before) {
    add(kind, before, before).span = innermost_;
    innermost_ = static_cast<std::uint32_t>(document_.nodes_.size() - 1);
    if (level_ < 255) ++level_;
    document_.nodes_.back().deepest = level_;
  }

  void close(std::size_t after) {
    Node& node = document_.nodes_[innermost_];
    node.after = static_cast<std::uint32_t>(after);
    innermost_ =
        std::exchange(node.span, static_cast<std::uint32_t>(document_.nodes_.size()) - innermost_);
    if (innermost_ == none) {
      level_ = 0;
      return;
    }
    Node& around = document_.nodes_[innermost_];
    around.deepest = std::max(around.deepest, node.deepest);
    level_ = around.level < 255 ? around.level + 1 : 255;
  }

  bool is_full() const { return document_.nodes_.size() >= most_nodes; }
  bool is_open() const { return innermost_ != none; }
  bool just_opened() const { return innermost_ == document_.nodes_.size() - 1; }
  bool in_object() const { return document_.nodes_[innermost_].kind == Kind::object; }
  void count_member() { ++document_.nodes_[innermost_].size; }

  // Characters that live as long as the document.
  char* keep(std::size_t size) {
    if (size > room_) {
      room_ = std::max<std::size_t>(size, 1024);
      free_ = document_.kept_texts_.emplace_back(room_).data();
    }
    room_ -= size;
    return std::exchange(free_, free_ + size);
  }

  // Ends the document where its text breaks off.
  void break_off(std::string message, std::size_t place) {
    add(Kind::broken, place, place);
    while (is_open()) {
      document_.nodes_[innermost_].unfinished = true;
      close(place);
    }
    document_.fault_ = std::move(message);
    document_.fault_place_ = static_cast<std::uint32_t>(place);
  }

  Document finish() && { return std::move(document_); }

 private:
  static constexpr std::uint32_t none = 0xffffffff;

  Document document_;
  std::uint32_t innermost_ = none;
  std::uint8_t level_ = 0;
  char* free_ = nullptr;
  std::size_t room_ = 0;
};

}  // namespace json
