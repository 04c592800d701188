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

Union::Union(std::string_view name) : name_(name.substr(name.rfind(':') + 1)) {}

UnionVariant& Union::add(std::size_t index, std::string_view name, void* (*emplace)(void*)) {
  return variants_.emplace_back(UnionVariant{.index = index, .emplace = emplace, .name = name});
}

const UnionVariant& Union::current(const void* value) const {
  auto found = std::ranges::find(variants_, index(value), &UnionVariant::index);
  if (found != variants_.end()) return *found;
  std::fprintf(stderr, "description of %s: a variant is missing\n", name_.c_str());
  std::abort();
}

void Union::finish() {
  for (UnionVariant& variant : variants_) {
    variant.title =
        std::string(kind_of(variant.shape)) + " " + name_ + "::" + std::string(variant.name);
  }
}

const UnionVariant* Union::find(std::string_view tag) const {
  const UnionVariant* for_others = nullptr;
  for (const UnionVariant& variant : variants_) {
    if (variant.has_tag && variant.tag == tag) return &variant;
    if (variant.stands_for_others) for_others = &variant;
  }
  return for_others;
}

bool Union::has_untagged() const { return !std::ranges::all_of(variants_, &UnionVariant::has_tag); }

// ---- Reading ----

bool Union::read(Reader& reader, const json::Node& node, void* value) const {
  if (!has_untagged()) return read_named(reader, node, value);
  if (!reader.is_whole(node)) return false;
  Held held(reader, node);
  if (std::ranges::any_of(variants_, &UnionVariant::has_tag) && read_named(reader, node, value)) {
    return true;
  }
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
  if (variant->shape == Shape::nothing) {
    variant->emplace(value);
    return read_nothing(reader, name);
  }
  if (name.content) return read_content(reader, *variant, *name.content, value);
  return reader.fail("invalid type: unit variant, expected " + std::string(kind_of(variant->shape)),
                     node.after);
}

bool Union::read_members(Reader& reader, Members& members, void* value) const {
  if (!tag_key_.empty()) return read_tagged(reader, members, value);
  if (!has_untagged()) {
    while (members.next()) {
      const UnionVariant* variant = find(members.key().text());
      if (!variant) continue;
      members.take();
      return read_content(reader, *variant, members.value(), value);
    }
    return reader.fail("no variant of enum " + name_ + " found in flattened data",
                       members.object().after);
  }
  for (const UnionVariant& variant : variants_) {
    Members own = members;
    if (!variant.has_tag && read_content(reader, variant, own, value)) return true;
  }
  return reader.fail("data did not match any variant of untagged enum " + name_,
                     members.object().after);
}

// The members may be read by others after this: what is taken here is taken from a copy.
bool Union::read_tagged(Reader& reader, Members members, void* value) const {
  const UnionVariant* variant = nullptr;
  const json::Node* content = nullptr;
  while (members.next()) {
    const std::string_view key = members.key().text();
    if (key == tag_key_) {
      if (variant) return reader.duplicate_field(key, members.key());
      if (!read_tag(reader, members.value(), variant)) return false;
      members.take();
    } else if (!content_key_.empty() && key == content_key_) {
      if (content) return reader.duplicate_field(key, members.key());
      content = &members.value();
    }
  }
  if (members.object().unfinished) return reader.cut();
  if (!variant) return reader.missing_field(tag_key_, members.object());
  if (content_key_.empty()) {
    members.restart();
    return read_content(reader, *variant, members, value);
  }
  if (content) return read_content(reader, *variant, *content, value);
  variant->emplace(value);
  return variant->shape == Shape::nothing || reader.missing_field(content_key_, members.object());
}

// The tag, and then the fields of the variant or its content.
bool Union::read_tagged_array(Reader& reader, const json::Node& array, void* value) const {
  if (!reader.enter(array)) return false;
  if (array.size == 0) return reader.wrong_length(array, 0, "a tagged sequence");
  const json::Node& tag = *(&array + 1);
  const UnionVariant* variant = nullptr;
  if (!read_tag(reader, tag, variant)) return false;
  if (variant->shape == Shape::fields && content_key_.empty()) {
    return variant->parts.type(0).as_record()->read_elements(variant->title, reader, array,
                                                             tag.next(), variant->emplace(value));
  }
  if (variant->shape != Shape::nothing && tag.next() != array.next()) {
    return read_content(reader, *variant, *tag.next(), value);
  }
  variant->emplace(value);
  return variant->shape == Shape::nothing || reader.wrong_length(array, 1, "a tag and its content");
}

// A tag may also be the number of a variant.
bool Union::read_tag(Reader& reader, const json::Node& tag, const UnionVariant*& variant) const {
  if (tag.kind == json::Kind::natural) {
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
  return unknown_variant(reader, tag, known);
}

bool Union::read_content(Reader& reader, const UnionVariant& variant, const json::Node& node,
                         void* value) const {
  void* content = variant.emplace(value);
  switch (variant.shape) {
    case Shape::nothing:
      return variant.stands_for_others || read_nothing(reader, {.content = &node});
    case Shape::one_value:
      return variant.parts.type(0).read(reader, node, variant.parts.at(0, content));
    case Shape::several_values:
      return variant.parts.read(
          reader, node, content,
          variant.title + " with " + std::to_string(variant.parts.size()) + " elements");
    case Shape::fields:
      return variant.parts.type(0).as_record()->read_as(variant.title, reader, node, content);
  }
  return false;
}

// The content's members stand beside the tag, or flattened in a record.
bool Union::read_content(Reader& reader, const UnionVariant& variant, Members& members,
                         void* value) const {
  void* content = variant.emplace(value);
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
    return variant.parts.type(0).as_record()->debug_as(variant.name, text, content(value));
  }
  text += variant.name;
  if (variant.shape == Shape::nothing) return;
  text += "(";
  variant.parts.debug(text, content(value));
  text += ")";
}

bool Union::equal(const void* a, const void* b) const {
  return index(a) == index(b) && current(a).parts.equal(content(a), content(b));
}

void Union::assign(void* to, const void* from) const {
  const UnionVariant& variant = current(from);
  variant.parts.assign(variant.emplace(to), content(from));
}

}  // namespace record
