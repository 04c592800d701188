/*
 * Reads, writes, prints, compares and copies std::variant types by a table that describes their
 * variants. While the description runs, add() fills the table with the help of a sample object;
 * finish() then derives the shapes and titles on which reading and writing branch, so it has to
 * come last. Reading finds a variant by its tag or tries the untagged ones in turn, and emplace()
 * puts a fresh variant in place before its content is read. A failed read therefore leaves a valid
 * value that the next attempt can replace.
 */
#include "record/union.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "record/record_type.h"

namespace record {
namespace {

using Shape = UnionVariant::Shape;

std::string_view kind_of(Shape shape) {
  switch (shape) {
    case Shape::nothing:
      return "unit variant";
    case Shape::one_value:
      return "newtype variant";
    case Shape::several_values:
      return "tuple variant";
    case Shape::fields:
      return "struct variant";
  }
  return "";
}

}  // namespace

// Keeps what follows the last colon: "record::Status" becomes "Status". Without a colon rfind
// gives npos, and npos + 1 wraps to 0, which keeps the whole name.
Union::Union(std::string_view name) : name_(name.substr(name.rfind(':') + 1)) {}
Union::~Union() = default;

// The sample is switched to the new variant, so that its index can be asked for here and the
// caller can then measure where its members stand. The returned reference points into a vector and
// is good only until the next add().
UnionVariant& Union::add(std::string_view tag, void (*construct)(void*), void* sample,
                         const char* pretty_name) {
  UnionVariant& variant = variants_.emplace_back();
  variant.tag = tag;
  variant.name = last_word(pretty_name);
  variant.construct = construct;
  emplace(variant, sample);
  variant.index = index(sample);
  return variant;
}

// The value must hold a live object, as it is destroyed first. Nothing may fail between the two
// steps, or a dead object would be left behind; UnionOf makes its construct functions noexcept for
// this.
void* Union::emplace(const UnionVariant& variant, void* value) const {
  destroy(value);
  variant.construct(value);
  return const_cast<void*>(content(value));
}

// Compares the index in the std::variant, not the position in variants_, because a description may
// list the variants in another order. A variant that was never described is a programming error
// and ends the process.
const UnionVariant& Union::current(const void* value) const {
  auto found = std::ranges::find(variants_, index(value), &UnionVariant::index);
  if (found != variants_.end()) return *found;
  std::fprintf(stderr, "description of %s: a variant is missing\n", name_.c_str());
  std::abort();
}

// Runs after the description because has_tag, is_whole and the name may still change once add()
// has returned.
void Union::finish() {
  has_tagged_ = std::ranges::any_of(variants_, &UnionVariant::has_tag);
  has_untagged_ = !std::ranges::all_of(variants_, &UnionVariant::has_tag);
  for (UnionVariant& variant : variants_) {
    switch (variant.parts.size()) {
      case 0:
        variant.shape = Shape::nothing;
        break;
      case 1: {
        // A record counts as fields only if it is the variant itself. A variant described by one
        // member stays one_value, even where that member is a record.
        bool is_record = variant.is_whole && variant.parts.type(0).as_record();
        variant.shape = is_record ? Shape::fields : Shape::one_value;
        break;
      }
      default:
        variant.shape = Shape::several_values;
    }
    variant.title =
        std::string(kind_of(variant.shape)) + " " + name_ + "::" + std::string(variant.name);
  }
}

const UnionVariant* Union::find(std::string_view tag) const {
  const UnionVariant* for_others = nullptr;
  for (const UnionVariant& variant : variants_) {
    // Untagged variants have an empty tag, so has_tag must be checked or an empty key would select
    // them. An exact match wins over the variant for other tags, wherever that one stands in the
    // list.
    if (variant.has_tag && variant.tag == tag) return &variant;
    if (variant.stands_for_others) for_others = &variant;
  }
  return for_others;
}

// ---- Reading ----

bool Union::read(Reader& reader, const json::Node& node, void* value) const {
  Hidden hidden(reader, is_secret_);
  // With tags on all variants, the precise error of read_named() is the one reported.
  if (!has_untagged_) return read_named(reader, node, value);
  // Malformed JSON is reported as such before any variant is tried; otherwise it would end up as
  // "did not match any variant".
  if (!reader.is_whole(node)) return false;
  Held held(reader, node);
  if (has_tagged_ && read_named(reader, node, value)) return true;
  for (const UnionVariant& variant : variants_) {
    if (!variant.has_tag && read_content(reader, variant, node, value)) return true;
  }
  return reader.fail("data did not match any variant of untagged enum " + name_, node.after);
}

// A value that names its variant.
bool Union::read_named(Reader& reader, const json::Node& node, void* value) const {
  if (!tag_key_.empty()) {
    if (node.kind == json::Kind::array) return read_tagged_array(reader, node, value);
    if (node.kind != json::Kind::object) return reader.wrong_type(node, "a map");
    return reader.enter(node) && read_tagged(reader, Members(node, true), value);
  }
  VariantName name;
  const UnionVariant* variant = nullptr;
  if (!read_variant_name(reader, node, name) || !read_tag(reader, *name.name, variant))
    return false;
  // A variant without content may be written as its bare name or as {"name": null}; read_nothing()
  // judges what came with the name.
  if (variant->shape == Shape::nothing) {
    emplace(*variant, value);
    return read_nothing(reader, name);
  }
  if (name.content) return read_content(reader, *variant, *name.content, value);
  return reader.fail("invalid type: unit variant, expected " + std::string(kind_of(variant->shape)),
                     node.after);
}

bool Union::read_members(Reader& reader, Members& members, void* value) const {
  if (has_tagged_) {
    bool is_read = tag_key_.empty() ? read_named_member(reader, members, value)
                                    : read_tagged(reader, members, value);
    // The error of the tagged attempt stands only if there are no untagged variants left to try.
    if (is_read || !has_untagged_) return is_read;
  }
  for (const UnionVariant& variant : variants_) {
    // Every attempt works on its own copy and starts at the first member, since
    // read_named_member() may have moved the cursor of the original.
    Members own = members;
    own.restart();
    if (!variant.has_tag && read_content(reader, variant, own, value)) return true;
  }
  return reader.fail("data did not match any variant of untagged enum " + name_,
                     members.object().after);
}

// The first member whose key is the name of a variant.
bool Union::read_named_member(Reader& reader, Members& members, void* value) const {
  while (members.next()) {
    if (const UnionVariant* variant = find(members.key().text())) {
      members.take();
      return read_content(reader, *variant, members.value(), value);
    }
  }
  return reader.fail("no variant of enum " + name_ + " found in flattened data",
                     members.object().after);
}

// The members may be read by others after this: what is taken here is taken from a copy.
bool Union::read_tagged(Reader& reader, Members members, void* value) const {
  const UnionVariant* variant = nullptr;
  const json::Node* content = nullptr;
  // The whole object is scanned first, because the tag may come after the content or the fields.
  // The content is only remembered until the variant is known.
  while (members.next()) {
    const std::string_view key = members.key().text();
    if (key == tag_key_) {
      if (variant) return reader.duplicate_field(key, members.key());
      if (!read_tag(reader, members.value(), variant)) return false;
      // Taken so that the reader of the variant's fields does not meet the tag as one of them.
      members.take();
    } else if (!content_key_.empty() && key == content_key_) {
      if (content) return reader.duplicate_field(key, members.key());
      content = &members.value();
    }
  }
  // Checked before the missing tag: in an object that was cut off, the tag might still have
  // followed.
  if (members.object().unfinished) return reader.cut();
  if (!variant) return reader.missing_field(tag_key_, members.object());
  if (content_key_.empty()) {
    // The scan has used up the members, and fields may stand before the tag.
    members.restart();
    return read_content(reader, *variant, members, value);
  }
  if (content) return read_content(reader, *variant, *content, value);
  emplace(*variant, value);
  return variant->shape == Shape::nothing || reader.missing_field(content_key_, members.object());
}

// The tag, and then the fields of the variant or its content.
bool Union::read_tagged_array(Reader& reader, const json::Node& array, void* value) const {
  if (!reader.enter(array)) return false;
  if (array.size == 0) return reader.wrong_length(array, 0, "a tagged sequence");
  // The nodes of a document lie in one row, so the first element directly follows its array. If
  // tag.next() equals array.next(), the tag was the only element.
  const json::Node& tag = *(&array + 1);
  const UnionVariant* variant = nullptr;
  if (!read_tag(reader, tag, variant)) return false;
  const RecordType* fields =
      variant->parts.size() == 1 ? variant->parts.type(0).as_record() : nullptr;
  // The fields follow the tag in the same array: ["pre_login", 30] gives the first field 30. With
  // a content key the second element is the whole content.
  if (fields && content_key_.empty()) {
    void* content = variant->parts.at(0, emplace(*variant, value));
    return fields->read_elements(reader, array, tag.next(), content, variant->title);
  }
  if (variant->shape != Shape::nothing && tag.next() != array.next()) {
    return read_content(reader, *variant, *tag.next(), value);
  }
  emplace(*variant, value);
  return variant->shape == Shape::nothing || reader.wrong_length(array, 1, "a tag and its content");
}

bool Union::read_tag(Reader& reader, const json::Node& tag, const UnionVariant*& variant) const {
  if (tag.kind == json::Kind::natural && takes_numbers_) {
    // The number is the position in the description, which can differ from the index in the
    // std::variant.
    if (tag.natural < variants_.size()) return variant = &variants_[tag.natural], true;
    return reader.wrong_value(tag, "variant index 0 <= i < " + std::to_string(variants_.size()));
  }
  if (tag.kind != json::Kind::string) return reader.wrong_type(tag, "variant identifier");
  variant = find(tag.text());
  if (variant) return true;
  std::vector<std::string_view> known;
  for (const UnionVariant& each : variants_) {
    if (each.has_tag) known.push_back(each.tag);
  }
  return reader.unknown_variant(tag, known);
}

bool Union::read_content(Reader& reader, const UnionVariant& variant, const json::Node& node,
                         void* value) const {
  void* content = emplace(variant, value);
  switch (variant.shape) {
    case Shape::nothing:
      // The variant for other tags accepts whatever content came with the unknown tag and drops
      // it.
      return variant.stands_for_others || read_nothing(reader, {.content = &node});
    case Shape::one_value:
      return variant.parts.type(0).read(reader, node, variant.parts.at(0, content));
    case Shape::several_values:
      return variant.parts.read(
          reader, node, content,
          variant.title + " with " + std::to_string(variant.parts.size()) + " elements");
    case Shape::fields:
      // The variant's title replaces the record's own, so that errors name the union too.
      return variant.parts.type(0).as_record()->read_as(reader, node, content, variant.title);
  }
  return false;
}

// The content's members stand beside the tag, or flattened in a record.
bool Union::read_content(Reader& reader, const UnionVariant& variant, Members& members,
                         void* value) const {
  void* content = emplace(variant, value);
  // A tagged variant without content leaves the other members alone. An untagged one would have to
  // be a null, which an object is not.
  if (variant.shape == Shape::nothing)
    return variant.has_tag || reader.wrong_type(members.object(), "unit");
  return variant.parts.type(0).read_members(reader, members, variant.parts.at(0, content));
}

// ---- Writing, printing, comparing ----

void Union::write(json::Writer& writer, const void* value) const {
  const UnionVariant& variant = current(value);
  if (!variant.has_tag) {
    write_content(writer, variant, content(value));
  } else if (tag_key_.empty() && variant.shape == Shape::nothing) {
    writer.string(variant.tag);
  } else {
    writer.begin_object();
    write_members(writer, value);
    writer.end_object();
  }
}

void Union::write_members(json::Writer& writer, const void* value) const {
  const UnionVariant& variant = current(value);
  const void* own = content(value);
  // Three layouts meet here: fields beside the tag, content under its own key, and, without a tag
  // key, content under the tag itself.
  bool is_content_beside_tag = !variant.has_tag || (!tag_key_.empty() && content_key_.empty());
  if (variant.has_tag && !tag_key_.empty()) {
    writer.key(tag_key_);
    writer.string(variant.tag);
  }
  if (is_content_beside_tag) {
    if (variant.shape != Shape::nothing) {
      variant.parts.type(0).write_members(writer, variant.parts.at(0, own));
    }
  } else if (tag_key_.empty() || variant.shape != Shape::nothing) {
    writer.key(tag_key_.empty() ? variant.tag : content_key_);
    write_content(writer, variant, own);
  }
}

void Union::write_content(json::Writer& writer, const UnionVariant& variant,
                          const void* content) const {
  switch (variant.shape) {
    case Shape::nothing:
      return writer.null();
    case Shape::several_values:
      return variant.parts.write(writer, content);
    case Shape::one_value:
    case Shape::fields:
      return variant.parts.type(0).write(writer, variant.parts.at(0, content));
  }
}

void Union::debug(DebugText& text, const void* value) const {
  const UnionVariant& variant = current(value);
  if (variant.shape == Shape::fields) {
    return variant.parts.type(0).as_record()->debug_as(text, content(value), variant.name);
  }
  text += variant.name;
  if (variant.shape == Shape::nothing) return;
  text += "(";
  variant.parts.debug(text, content(value));
  text += ")";
}

bool Union::equal(const void* a, const void* b) const {
  // The indexes must be compared first: the parts of a's variant may be applied to b only if b
  // holds the same variant.
  return index(a) == index(b) && current(a).parts.equal(content(a), content(b));
}

void Union::assign(void* to, const void* from) const {
  const UnionVariant& variant = current(from);
  // The two must be different objects, because emplace() destroys what the target held before the
  // parts are copied.
  variant.parts.assign(emplace(variant, to), content(from));
}

}  // namespace record
