/*
 * Wraps the way a field is read and written without changing its type. One form goes through
 * another type, using a pair of functions: reading builds the other value and converts it into the
 * field, writing converts first and writes the result. The other kind tries a wrapped form and
 * falls back to an older type on reading, while writing always uses the wrapped one. Forms of this
 * second kind can wrap each other, so several older types are tried in turn.
 */
#pragma once

// Forms that the description of a record gives to single fields.

#include "record/value_types.h"

namespace record {

// A field of type T is written as another type. The functions convert T, or what a std::optional T
// holds; null is then not set.
template <class T, class Value, class Parameter, class Result>
class ConvertedForm final : public Form {
  using Other = std::remove_cvref_t<Parameter>;
  // True when the functions take what an optional T holds, as with T std::optional<int> and Value
  // int; false when they take T itself.
  static constexpr bool converts_content = !std::same_as<T, Value>;

 public:
  ConvertedForm(Other (*to)(const Value&), Result (*from)(Parameter)) : to_(to), from_(from) {}

  bool read(Reader& reader, const json::Node& node, void* value) const override {
    if (converts_content && node.kind == json::Kind::null) {
      *static_cast<T*>(value) = T();
      return true;
    }
    Other form{};
    // The conversion into the field starts only after the whole other value was read.
    return type_of<Other>().read(reader, node, &form) && convert(reader, node, form, value);
  }
  void write(json::Writer& writer, const void* value) const override {
    if (const Value* content = content_of(value)) {
      Other form = to_(*content);
      type_of<Other>().write(writer, &form);
    } else {
      writer.null();
    }
  }
  bool is_optional() const override { return converts_content || type_of<Other>().is_optional(); }
  bool read_members(Reader& reader, Members& members, void* value) const override {
    Other form{};
    return type_of<Other>().read_members(reader, members, &form) &&
           convert(reader, members.object(), form, value);
  }
  void write_members(json::Writer& writer, const void* value) const override {
    // Unlike write(), which gives null, an unset field adds no members here.
    if (const Value* content = content_of(value)) {
      Other form = to_(*content);
      type_of<Other>().write_members(writer, &form);
    }
  }

 private:
  static const Value* content_of(const void* value) {
    const T& field = *static_cast<const T*>(value);
    if constexpr (converts_content) {
      return field ? &*field : nullptr;
    } else {
      return &field;
    }
  }
  bool convert(Reader& reader, const json::Node& node, Other& form, void* value) const {
    return accept(reader, node, *static_cast<T*>(value), from_(std::move(form)));
  }

  Other (*to_)(const Value&);
  Result (*from_)(Parameter);
};

// Reads a value in its current form or, when it does not fit, in an older one.
class WithOlderForm : public Form {
 public:
  bool read(Reader& reader, const json::Node& node, void* value) const final;
  void write(json::Writer& writer, const void* value) const final { current_.write(writer, value); }
  bool is_optional() const final { return current_.is_optional(); }

 protected:
  explicit WithOlderForm(const Form& current) : current_(current) {}
  ~WithOlderForm() = default;

  virtual bool read_old(Reader& reader, const json::Node& node, void* value) const = 0;

 private:
  // A reference only: the wrapped form must live as long as this one.
  const Form& current_;
};

template <class T, class Parameter, class Result>
class OlderForm final : public WithOlderForm {
 public:
  OlderForm(const Form& current, Result (*from)(Parameter)) : WithOlderForm(current), from_(from) {}

 private:
  bool read_old(Reader& reader, const json::Node& node, void* value) const override {
    // The older type follows from the parameter of the function, so both Old and const Old& read
    // an Old.
    std::remove_cvref_t<Parameter> old{};
    return type_of<std::remove_cvref_t<Parameter>>().read(reader, node, &old) &&
           accept(reader, node, *static_cast<T*>(value), from_(std::move(old)));
  }

  Result (*from_)(Parameter);
};

}  // namespace record
