/*
 * Holds JSON as a tree that owns its content and converts it in both directions. Parsing builds a
 * Document first and copies its nodes into Values; view() adds a Value to a new Document, and
 * write() sends it to a Writer. These walks recurse through arrays and objects, so parse() checks
 * the depth before it builds the tree.
 */
#include "json/value.h"

#include <algorithm>
#include <limits>
#include <unordered_map>

#include "json/document_builder.h"

namespace json {
namespace {

// Joins several lambdas into one overload set, from which std::visit picks by the type held.
template <class... Cases>
struct Match : Cases... {
  using Cases::operator()...;
};

}  // namespace

// Defined here because Member is still incomplete where the header declares Object, and a vector
// needs the full type for these.
Object::Object() = default;
Object::Object(const Object&) = default;
Object::Object(Object&&) noexcept = default;
Object& Object::operator=(const Object&) = default;
Object& Object::operator=(Object&&) noexcept = default;
Object::~Object() = default;

std::size_t Object::size() const { return members_.size(); }
const Member* Object::begin() const { return members_.data(); }
const Member* Object::end() const { return members_.data() + members_.size(); }

Object::Object(std::initializer_list<Member> members) {
  for (const Member& member : members) (*this)[member.key] = member.value;
}

Object::Object(const Node& node) {
  members_.reserve(node.size);
  // Searching the members for each key would take minutes for a hundred thousand keys.
  constexpr std::uint32_t few = 16;
  // The views point to the text of the nodes, not to the keys in `members_`. The map holds indexes
  // into `members_`.
  std::unordered_map<std::string_view, std::size_t> places;
  // Keys and values alternate. next() steps over a whole value, however much is nested in it.
  for (const Node* key = &node + 1; key != node.next();) {
    const Node* value = key->next();
    if (node.size <= few) {
      (*this)[key->text()] = Value(*value);
    } else if (auto [place, is_new] = places.try_emplace(key->text(), members_.size()); is_new) {
      members_.emplace_back(std::string(key->text()), Value(*value));
    } else {
      // A repeated key keeps its first place and takes the last value: a:1, b:2, a:3 becomes a:3,
      // b:2.
      members_[place->second].value = Value(*value);
    }
    key = value->next();
  }
}

const Value* Object::find(std::string_view key) const {
  auto found = std::ranges::find(members_, key, &Member::key);
  return found == members_.end() ? nullptr : &found->value;
}

Value* Object::find(std::string_view key) {
  // The cast is sound because this object itself isn't const.
  return const_cast<Value*>(std::as_const(*this).find(key));
}

// The reference holds only until a member is added or erased, since the members lie in a vector
// that may move them.
Value& Object::operator[](std::string_view key) {
  if (Value* value = find(key)) return *value;
  return members_.emplace_back(std::string(key), Value()).value;
}

bool Object::erase(std::string_view key) {
  return std::erase_if(members_, [&](const Member& member) { return member.key == key; }) > 0;
}

bool Object::operator==(const Object& other) const {
  // Sorts pointers, not members, so nothing is copied. As keys are unique, equal objects give the
  // same sequence.
  auto by_key = [](const Object& object) {
    std::vector<const Member*> sorted;
    for (const Member& member : object) sorted.push_back(&member);
    std::ranges::sort(sorted, {}, &Member::key);
    return sorted;
  };
  return size() == other.size() &&
         std::ranges::equal(by_key(*this), by_key(other), [](const Member* a, const Member* b) {
           return a->key == b->key && a->value == b->value;
         });
}

std::expected<Value, Error> Value::parse(std::string_view text) {
  Document document = Document::parse(text);
  const Node& root = document.root();
  // Comes before the conversion, which recurses, and before the fault, so a text that is both too
  // deep and broken is reported as too deep.
  if (root.deepest > deepest_nesting) {
    return std::unexpected(document.error("recursion limit exceeded", root.before));
  }
  if (document.fault()) {
    return std::unexpected(document.error(*document.fault(), document.fault_place()));
  }
  // The strings are copied here, so the value outlives the local document.
  return Value(root);
}

// Children start at the next node, and next() leads from one to its sibling until it reaches the
// end of the parent. A broken node becomes null, like a real null.
Value::Value(const Node& node) {
  switch (node.kind) {
    case Kind::null:
    case Kind::broken:
      break;
    case Kind::boolean:
      content_ = node.boolean;
      break;
    case Kind::natural:
      content_ = node.natural;
      break;
    case Kind::negative:
      content_ = node.negative;
      break;
    case Kind::real:
      content_ = node.real;
      break;
    case Kind::string:
      content_ = std::string(node.text());
      break;
    case Kind::array: {
      auto& array = content_.emplace<Array>();
      array.reserve(node.size);
      for (const Node* element = &node + 1; element != node.next(); element = element->next()) {
        array.emplace_back(*element);
      }
      break;
    }
    case Kind::object:
      content_ = Object(node);
      break;
  }
}

Document Value::view() const {
  DocumentBuilder out(Format::value, {}, 16);
  add_to(out);
  return std::move(out).finish();
}

// The places are 0 throughout because there is no source text to point into.
void Value::add_to(DocumentBuilder& out) const {
  std::visit(Match{
                 [&](std::monostate) { out.add(Kind::null, 0, 0); },
                 [&](bool value) { out.add(Kind::boolean, 0, 0).boolean = value; },
                 [&](std::uint64_t value) { out.add(Kind::natural, 0, 0).natural = value; },
                 [&](std::int64_t value) { out.add(Kind::negative, 0, 0).negative = value; },
                 [&](double value) { out.add(Kind::real, 0, 0).real = value; },
                 [&](const std::string& value) { out.add_string(value, 0, 0); },
                 [&](const Array& value) {
                   out.open(Kind::array, 0);
                   for (const Value& element : value) {
                     out.count_member();
                     element.add_to(out);
                   }
                   out.close(0);
                 },
                 [&](const Object& value) {
                   out.open(Kind::object, 0);
                   for (const Member& member : value) {
                     out.count_member();
                     // As after parsing, the key is a string node directly before its value.
                     out.add_string(member.key, 0, 0);
                     member.value.add_to(out);
                   }
                   out.close(0);
                 },
             },
             content_);
}

std::string Value::to_json(Layout layout) const {
  std::string text;
  // The writer appends to `text`, which is returned once the whole value is written.
  Writer writer(text, layout);
  write(writer);
  return text;
}

void Value::write(Writer& writer) const {
  std::visit(Match{
                 [&](std::monostate) { writer.null(); },
                 [&](bool value) { writer.boolean(value); },
                 [&](std::uint64_t value) { writer.natural(value); },
                 [&](std::int64_t value) { writer.integer(value); },
                 [&](double value) { writer.real(value); },
                 [&](const std::string& value) { writer.string(value); },
                 [&](const Array& value) {
                   writer.begin_array();
                   for (const Value& element : value) element.write(writer);
                   writer.end_array();
                 },
                 [&](const Object& value) {
                   writer.begin_object();
                   for (const Member& member : value) {
                     writer.key(member.key);
                     member.value.write(writer);
                   }
                   writer.end_object();
                 },
             },
             content_);
}

std::optional<bool> Value::as_bool() const {
  const bool* value = std::get_if<bool>(&content_);
  return value ? std::optional(*value) : std::nullopt;
}

// Integers that aren't negative are held as unsigned, so both types must be looked at. 2^63 - 1 is
// returned, 2^63 is not.
std::optional<std::int64_t> Value::as_i64() const {
  if (const auto* value = std::get_if<std::int64_t>(&content_)) return *value;
  const auto* value = std::get_if<std::uint64_t>(&content_);
  if (!value || *value > std::numeric_limits<std::int64_t>::max()) return std::nullopt;
  return static_cast<std::int64_t>(*value);
}

std::optional<std::uint64_t> Value::as_u64() const {
  // Needs no look at the signed type, which holds negative numbers only.
  const auto* value = std::get_if<std::uint64_t>(&content_);
  return value ? std::optional(*value) : std::nullopt;
}

std::optional<double> Value::as_double() const {
  if (const auto* value = std::get_if<double>(&content_)) return *value;
  // Integers beyond 2^53 may be rounded here.
  if (const auto* value = std::get_if<std::int64_t>(&content_)) return static_cast<double>(*value);
  if (const auto* value = std::get_if<std::uint64_t>(&content_)) return static_cast<double>(*value);
  return std::nullopt;
}

const Value* Value::find(std::string_view key) const {
  const Object* object = as_object();
  return object ? object->find(key) : nullptr;
}

// The variant compares the type held before the content. A NaN makes a value differ even from
// itself, while 0.0 equals -0.0.
bool Value::operator==(const Value& other) const { return content_ == other.content_; }

}  // namespace json
