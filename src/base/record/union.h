#pragma once

#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "record/parts.h"
#include "record/variant_name.h"

namespace record {

// One variant in the description of a union.
struct UnionVariant {
  enum class Shape : std::uint8_t { nothing, one_value, several_values, fields };

  std::string_view tag;                      // the written name
  std::string_view name;                     // for logs and error texts
  std::size_t index = 0;                     // in the std::variant
  void (*construct)(void* place) = nullptr;  // makes a value of this variant
  Parts parts;                               // the values that it carries, counted from its struct
  bool is_whole = false;                     // the one value is the variant itself
  bool has_tag = true;                       // without one the variant is told by its content
  bool stands_for_others = false;

  // Known when all is described.
  Shape shape = Shape::nothing;
  std::string title;  // what readers of the content say they expected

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
  // A tag must be the name of a variant; otherwise its number, counted from 0, is taken too.
  void refuse_numbers() { takes_numbers_ = false; }

  void secret() { is_secret_ = true; }  // errors never show what was found in its place

  bool read(Reader& reader, const json::Node& node, void* value) const final;
  void write(json::Writer& writer, const void* value) const final;
  void debug(DebugText& text, const void* value) const final;
  bool equal(const void* a, const void* b) const final;
  void assign(void* to, const void* from) const final;
  bool read_members(Reader& reader, Members& members, void* value) const final;
  void write_members(json::Writer& writer, const void* value) const final;

 protected:
  explicit Union(std::string_view name);
  ~Union();

  void finish();  // when all variants are described
  // Makes a sample of the variant, to see where its values stand.
  UnionVariant& add(std::string_view tag, void (*construct)(void*), void* sample,
                    const char* pretty_name);

  virtual std::size_t index(const void* value) const = 0;
  virtual const void* content(const void* value) const = 0;  // the struct of the current variant
  virtual void destroy(void* value) const = 0;

 private:
  void* emplace(const UnionVariant& variant, void* value) const;  // gives the variant's struct
  const UnionVariant& current(const void* value) const;
  const UnionVariant* find(std::string_view tag) const;

  bool read_named(Reader& reader, const json::Node& node, void* value) const;
  bool read_named_member(Reader& reader, Members& members, void* value) const;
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
  bool has_tagged_ = false;
  bool has_untagged_ = false;
  bool is_secret_ = false;
  bool takes_numbers_ = true;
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
    constexpr auto construct = [](void* place) noexcept { new (place) T(std::in_place_type<V>); };
    UnionVariant& variant = this->add(tag, construct, &sample_, pretty_name<V>());
    if constexpr (sizeof...(values) > 0) {
      const V& content = *static_cast<const V*>(this->content(&sample_));
      (variant.parts.add(&content, content.*values), ...);
    } else if constexpr (!std::is_empty_v<V>) {
      variant.parts.add(type_of<V>(), 0);
      variant.is_whole = true;
    }
    return variant;
  }

  // A variant without a tag is told by its content: such variants are tried in order, after those
  // with a tag.
  template <class V, class... Values>
  UnionVariant& untagged(Values V::*... values) {
    UnionVariant& variant = this->variant<V>({}, values...);
    variant.has_tag = false;
    return variant;
  }

 private:
  using Typed<T, Union>::get;
  std::size_t index(const void* value) const override { return get(value).index(); }
  const void* content(const void* value) const override {
    return std::visit([](const auto& content) -> const void* { return &content; }, get(value));
  }
  void destroy(void* value) const override { get(value).~T(); }

  T sample_;
};

}  // namespace record
