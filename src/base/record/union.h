#pragma once

#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "record/parts.h"
#include "record/variant_name.h"

namespace record {

// What the description of a union says of one variant.
struct UnionVariant {
  enum class Shape : std::uint8_t { nothing, one_value, several_values, fields };

  std::size_t index = 0;                    // in the std::variant
  void* (*emplace)(void* value) = nullptr;  // makes a value of this variant, gives its struct
  std::string_view name;                    // for logs and error texts
  std::string title;                        // what readers of the content say they expected
  Shape shape = Shape::nothing;
  Parts parts;           // the values that it carries, counted from its struct
  std::string_view tag;  // the written name
  bool has_tag = false;  // without one the variant is told by its content
  bool stands_for_others = false;

  UnionVariant& named(std::string_view other) { return name = other, *this; }
  // Any tag that no variant has is read as this one.
  UnionVariant& or_any_other() { return stands_for_others = true, *this; }
};

class Union : public Type {
 public:
  // In place of {"tag": content}, a key inside the object names the variant: {"type": "tag", ...}.
  void tagged_by(std::string_view key) { tag_key_ = key; }
  // The same with the content under a key of its own: {"type": "tag", "data": content}.
  void tagged_by(std::string_view key, std::string_view content_key) {
    tag_key_ = key;
    content_key_ = content_key;
  }

  bool read(Reader& reader, const json::Node& node, void* value) const final;
  void write(json::Writer& writer, const void* value) const final;
  void debug(DebugText& text, const void* value) const final;
  bool equal(const void* a, const void* b) const final;
  void assign(void* to, const void* from) const final;
  bool read_members(Reader& reader, Members& members, void* value) const final;
  void write_members(json::Writer& writer, const void* value) const final;

 protected:
  explicit Union(std::string_view name);
  ~Union() = default;

  void finish();  // when all variants are described
  UnionVariant& add(std::size_t index, std::string_view name, void* (*emplace)(void*));

  virtual std::size_t index(const void* value) const = 0;
  virtual const void* content(const void* value) const = 0;  // the struct of the current variant

 private:
  const UnionVariant& current(const void* value) const;
  const UnionVariant* find(std::string_view tag) const;
  bool has_untagged() const;

  bool read_named(Reader& reader, const json::Node& node, void* value) const;
  bool read_tagged(Reader& reader, Members members, void* value) const;
  bool read_tagged_array(Reader& reader, const json::Node& array, void* value) const;
  bool read_tag(Reader& reader, const json::Node& tag, const UnionVariant*& variant) const;
  bool read_content(Reader& reader, const UnionVariant& variant, const json::Node& node,
                    void* value) const;
  bool read_content(Reader& reader, const UnionVariant& variant, Members& members,
                    void* value) const;
  void write_content(json::Writer& writer, const UnionVariant& variant, const void* content) const;

  std::string name_;
  std::string_view tag_key_;
  std::string_view content_key_;
  std::vector<UnionVariant> variants_;
};

// The description of a union, filled by the body of DESCRIBE_UNION. A variant is one of the types
// of the std::variant. It carries nothing (an empty struct), the values of the given members, or
// itself.
template <class T>
class UnionOf final : public Typed<T, Union> {
 public:
  UnionOf(std::string_view name, void (*describe)(UnionOf&)) : Typed<T, Union>(name) {
    describe(*this);
    this->finish();
  }

  template <class V, class... Values>
  UnionVariant& variant(std::string_view tag, Values V::*... values) {
    UnionVariant& variant = this->variant<V>(values...);
    variant.tag = tag;
    variant.has_tag = true;
    return variant;
  }

  // A variant without a tag is told by its content: those without are tried in order, after those
  // with a tag.
  template <class V, class... Values>
  UnionVariant& variant(Values V::*... values) {
    using Shape = UnionVariant::Shape;
    T sample;
    const V& content = sample.template emplace<V>();
    UnionVariant& variant = this->add(sample.index(), name_of_type<V>(), [](void* value) -> void* {
      return &static_cast<T*>(value)->template emplace<V>();
    });
    if constexpr (sizeof...(values) > 0) {
      variant.shape = sizeof...(values) == 1 ? Shape::one_value : Shape::several_values;
      (variant.parts.add(&content, content.*values), ...);
    } else if constexpr (!std::is_empty_v<V>) {
      variant.shape = type_of<V>().as_record() ? Shape::fields : Shape::one_value;
      variant.parts.add(&content, content);
    }
    return variant;
  }

 private:
  using Typed<T, Union>::get;
  std::size_t index(const void* value) const override { return get(value).index(); }
  const void* content(const void* value) const override {
    return std::visit([](const auto& content) -> const void* { return &content; }, get(value));
  }
};

}  // namespace record
