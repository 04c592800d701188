/*
 * Gives Dictionary its storage and turns a Value into a JSON document. A dictionary is a plain
 * vector searched from its end, so repeated keys survive and the last one counts. Value::view()
 * hands the value to a JsonView, whose add() overloads visit the variant, recurse through arrays
 * and dictionaries and append what they find to one DocumentBuilder, member by member.
 */
#include "plist/value.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "json/document_builder.h"

namespace plist {

// These stand here because Member holds a Value, which can hold a Dictionary: inside the class
// Member is still incomplete, and copying or destroying the vector needs it whole.
Dictionary::Dictionary() = default;
Dictionary::Dictionary(const Dictionary&) = default;
Dictionary::Dictionary(Dictionary&&) noexcept = default;
Dictionary& Dictionary::operator=(const Dictionary&) = default;
Dictionary& Dictionary::operator=(Dictionary&&) noexcept = default;
Dictionary::~Dictionary() = default;

std::size_t Dictionary::size() const { return members_.size(); }
const Member* Dictionary::begin() const { return members_.data(); }
const Member* Dictionary::end() const { return members_.data() + members_.size(); }
Member* Dictionary::begin() { return members_.data(); }
Member* Dictionary::end() { return members_.data() + members_.size(); }

const Value* Dictionary::find(std::string_view key) const {
  // Linear, from the back: with a = 1, a = 2 the first hit is 2.
  auto reversed = std::views::reverse(members_);
  auto found = std::ranges::find(reversed, key, &Member::key);
  return found == reversed.end() ? nullptr : &found->value;
}

Value* Dictionary::find(std::string_view key) {
  return const_cast<Value*>(std::as_const(*this).find(key));
}

void Dictionary::set(std::string_view key, Value value) {
  // Only the last of several equal keys is replaced, in its place; the earlier ones stay in the
  // vector.
  if (Value* present = find(key)) {
    *present = std::move(value);
  } else {
    add(std::string(key), std::move(value));
  }
}

void Dictionary::add(std::string key, Value value) {
  members_.emplace_back(std::move(key), std::move(value));
}

class JsonView {
 public:
  void add(const Unreadable&) { null(); }
  void add(bool value) { out_.add(json::Kind::boolean, 0, 0).boolean = value; }
  void add(std::uint64_t value) { out_.add(json::Kind::natural, 0, 0).natural = value; }
  void add(std::int64_t value) { out_.add_integer(value, 0, 0); }
  void add(Uid uid) { add(uid.number); }
  void add(const std::string& text) { out_.add_string(text, 0, 0); }

  void add(double value) {
    if (!std::isfinite(value)) return null();
    out_.add(json::Kind::real, 0, 0).real = value;
  }

  void add(const timing::DateTime& date) {
    std::string text = date.to_text();
    // The local text ends with this call, so the builder gets a copy in storage of its own.
    char* kept = out_.keep(text.size());
    std::ranges::copy(text, kept);
    out_.add_string({kept, text.size()}, 0, 0);
  }

  void add(const Data& data) {
    // 65536 bytes still become an array, 65537 become null.
    if (data.size() > largest_data_in_json) return null();
    out_.open(json::Kind::array, 0);
    for (std::uint8_t byte : data) {
      out_.count_member();
      add(std::uint64_t{byte});
    }
    out_.close(0);
  }

  void add(const Array& array) {
    out_.open(json::Kind::array, 0);
    for (const Value& element : array) {
      out_.count_member();
      add(element);
    }
    out_.close(0);
  }

  void add(const Dictionary& members) {
    out_.open(json::Kind::object, 0);
    for (const auto& [key, value] : members) {
      // Counts once for each pair, not for key and value apart.
      out_.count_member();
      add(key);
      add(value);
    }
    out_.close(0);
  }

  void add(const Value& value) {
    std::visit([this](const auto& content) { add(content); }, value);
  }

  json::Document finish() && { return std::move(out_).finish(); }

 private:
  void null() { out_.add(json::Kind::null, 0, 0); }

  json::DocumentBuilder out_{json::Format::value, {}, 16};
};

json::Document Value::view() const {
  JsonView out;
  out.add(*this);
  return std::move(out).finish();
}

}  // namespace plist
