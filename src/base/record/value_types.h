#pragma once

// TypeOf for value types that have a written form of their own: a text, or another type.

#include <concepts>
#include <functional>

#include "record/standard_types.h"
#include "text/displayable.h"

namespace record {

template <class T>
concept WrittenAsText = requires(const T& value, std::string_view text) {
  { value.to_text() } -> std::convertible_to<std::string>;
  T::from_text(text).error();
};

// A secret has no text form, but files and messages must hold it.
template <class T>
concept SecretText = requires(const T& value) {
  { value.reveal() } -> std::same_as<std::string_view>;
};

template <class T>
concept WrittenAsForm = requires(const T& value) { T::from_form(value.to_form()); };

// Gives `value` the result of a conversion: a value, or a std::expected with a text or an error
// that has a text.
template <class T, class Result>
bool accept(Reader& reader, const json::Node& node, T& value, Result result) {
  if constexpr (requires { result.error(); }) {
    if (!result) {
      if constexpr (text::Displayable<decltype(result.error())>) {
        return reader.fail(std::string(text::of(result.error())), node.after);
      } else {
        return reader.fail(std::string(result.error()), node.after);
      }
    }
    value = *std::move(result);
  } else {
    value = std::move(result);
  }
  return true;
}

// The type that readers say they expected in place of a wrong one.
template <class T>
constexpr std::string_view expectation_of(std::string_view otherwise) {
  if constexpr (requires { T::expectation; }) {
    return T::expectation;
  } else {
    return otherwise;
  }
}

template <class T>
class TextOf final : public Leaf<T> {
  using Leaf<T>::get;
  bool read(Reader& reader, const json::Node& node, void* value) const override {
    if (node.kind != json::Kind::string)
      return reader.wrong_type(node, expectation_of<T>("a string"));
    return accept(reader, node, get(value), T::from_text(node.text()));
  }
  void write(json::Writer& writer, const void* value) const override {
    writer.string(get(value).to_text());
  }
  void debug(DebugText& text, const void* value) const override {
    if constexpr (requires { get(value).to_debug(); }) {
      text.value(get(value).to_debug());
    } else {
      text.value(get(value).to_text());
    }
  }
};

template <class T>
class SecretTextOf final : public Leaf<T> {
  using Leaf<T>::get;
  bool read(Reader& reader, const json::Node& node, void* value) const override {
    Hidden hidden(reader, true);
    if (node.kind != json::Kind::string) return reader.wrong_type(node, "a string");
    if constexpr (requires { T::from_text(node.text()); }) {
      return accept(reader, node, get(value), T::from_text(node.text()));
    } else {
      get(value) = T(node.text());
      return true;
    }
  }
  void write(json::Writer& writer, const void* value) const override {
    writer.string(get(value).reveal());
  }
  void debug(DebugText& text, const void* value) const override {
    text.value(get(value).to_debug());
  }
};

// `to` and `from` convert to the written form and back.
template <class T, auto to, auto from>
class FormOf final : public Leaf<T> {
  using Other = std::remove_cvref_t<std::invoke_result_t<decltype(to), const T&>>;
  using Typed<T>::get;
  bool read(Reader& reader, const json::Node& node, void* value) const override {
    Hidden hidden(reader, requires { T::is_secret; });
    Other form{};
    return type_of<Other>().read(reader, node, &form) &&
           accept(reader, node, get(value), from(std::move(form)));
  }
  void write(json::Writer& writer, const void* value) const override {
    const Other& form = std::invoke(to, get(value));
    type_of<Other>().write(writer, &form);
  }
  void debug(DebugText& text, const void* value) const override {
    if constexpr (requires { get(value).to_debug(); }) {
      text.value(get(value).to_debug());
    } else {
      const Other& form = std::invoke(to, get(value));
      type_of<Other>().debug(text, &form);
    }
  }
  bool is_optional() const override { return type_of<Other>().is_optional(); }
  bool is_set(const void* value) const override {
    const Other& form = std::invoke(to, get(value));
    return type_of<Other>().is_set(&form);
  }
  bool read_members(Reader& reader, Members& members, void* value) const override {
    Other form{};
    return type_of<Other>().read_members(reader, members, &form) &&
           accept(reader, members.object(), get(value), from(std::move(form)));
  }
  void write_members(json::Writer& writer, const void* value) const override {
    const Other& form = std::invoke(to, get(value));
    type_of<Other>().write_members(writer, &form);
  }
};

// For a type whose written form only its source file knows. The header declares
// `static const record::Type& record_type();`, and the function returns this.
template <class T, auto to, auto from>
const Type& written_as() {
  return Constant<FormOf<T, to, from>>::get();
}

// A type may have a text for people and yet be written in another form.
template <WrittenAsText T>
  requires(!WrittenAsForm<T>)
struct TypeOf<T> : Constant<TextOf<T>> {};

template <SecretText T>
struct TypeOf<T> : Constant<SecretTextOf<T>> {};

template <WrittenAsForm T>
struct TypeOf<T> : Constant<FormOf<T, &T::to_form, &T::from_form>> {};

}  // namespace record
