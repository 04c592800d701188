/*
 * Converts numbers, booleans, strings and generic JSON values between memory, JSON nodes and debug
 * text. The classes are local to this file; other code reaches them through TypeOf<T>::get, whose
 * templates are defined further down and compiled there for a fixed set of types. A read checks
 * the node's kind, range or completeness before it stores anything, so a refused node leaves the
 * old value as it was.
 */
#include <array>
#include <bit>
#include <utility>

#include "json/value.h"
#include "record/standard_types.h"
#include "text/number.h"

namespace record {
namespace {

template <class T>
std::string_view name_of() {
  if constexpr (std::is_floating_point_v<T>) return sizeof(T) == 8 ? "f64" : "f32";
  // The index is the log2 of the size in bytes, plus 4 for signed types: a 2-byte signed type
  // gives 1 + 4 = 5, which is "i16". The order of the names must therefore stay as it is.
  constexpr std::array names = {"u8", "u16", "u32", "u64", "i8", "i16", "i32", "i64"};
  return names[std::countr_zero(sizeof(T)) + (std::is_signed_v<T> ? 4 : 0)];
}

template <class T>
class IntegerType final : public Leaf<T> {
  using Leaf<T>::get;
  bool read(Reader& reader, const json::Node& node, void* value) const override {
    // std::in_range compares by mathematical value, so the test holds whatever the signedness of T
    // and comes before a cast that could change the number.
    if (node.kind == json::Kind::natural && std::in_range<T>(node.natural)) {
      get(value) = static_cast<T>(node.natural);
    } else if (node.kind == json::Kind::negative && std::in_range<T>(node.negative)) {
      get(value) = static_cast<T>(node.negative);
    } else if (node.kind == json::Kind::natural || node.kind == json::Kind::negative) {
      // An integer outside the range of T, such as 256 for u8, has the right type but a wrong
      // value. Anything that is no integer, a real like 1.0 included, is a wrong type instead.
      return reader.wrong_value(node, name_of<T>());
    } else {
      return reader.wrong_type(node, name_of<T>());
    }
    return true;
  }
  void write(json::Writer& writer, const void* value) const override {
    // Signed and unsigned values go separate ways because no single 64-bit type holds both the
    // lowest i64 and the highest u64.
    if constexpr (std::is_signed_v<T>) {
      writer.integer(get(value));
    } else {
      writer.natural(get(value));
    }
  }
  void debug(DebugText& text, const void* value) const override {
    // std::to_string promotes the 8-bit types to int, so they are shown as numbers and not as
    // characters.
    text.value(std::to_string(get(value)));
  }
};

template <class T>
class RealType final : public Leaf<T> {
  using Leaf<T>::get;
  bool read(Reader& reader, const json::Node& node, void* value) const override {
    switch (node.kind) {
      // Integers are welcome where a real is expected. A double holds them exactly up to 2^53;
      // beyond that, low digits may be rounded away.
      case json::Kind::natural:
        get(value) = static_cast<T>(node.natural);
        return true;
      case json::Kind::negative:
        get(value) = static_cast<T>(node.negative);
        return true;
      case json::Kind::real:
        get(value) = static_cast<T>(node.real);
        return true;
      default:
        return reader.wrong_type(node, name_of<T>());
    }
  }
  void write(json::Writer& writer, const void* value) const override { writer.real(get(value)); }
  void debug(DebugText& text, const void* value) const override {
    std::string digits;
    text::append_real(digits, get(value));
    text.value(digits);
  }
};

class BooleanType final : public Leaf<bool> {
  bool read(Reader& reader, const json::Node& node, void* value) const override {
    if (node.kind != json::Kind::boolean) return reader.wrong_type(node, "a boolean");
    get(value) = node.boolean;
    return true;
  }
  void write(json::Writer& writer, const void* value) const override { writer.boolean(get(value)); }
  void debug(DebugText& text, const void* value) const override {
    text.value(get(value) ? "true" : "false");
  }
};

class StringType final : public Leaf<std::string> {
  bool read(Reader& reader, const json::Node& node, void* value) const override {
    if (node.kind != json::Kind::string) return reader.wrong_type(node, "a string");
    get(value) = node.text();
    return true;
  }
  void write(json::Writer& writer, const void* value) const override { writer.string(get(value)); }
  void debug(DebugText& text, const void* value) const override { text.quoted(get(value)); }
};

class GenericType final : public Leaf<json::Value> {
  bool read(Reader& reader, const json::Node& node, void* value) const override {
    // Asked before the copy is made, so that an array or object whose text breaks off does not
    // become a value.
    if (!reader.is_whole(node)) return false;
    get(value) = json::Value(node);
    return true;
  }
  void write(json::Writer& writer, const void* value) const override { get(value).write(writer); }
  void debug(DebugText& text, const void* value) const override {
    text.value(get(value).to_json());
  }
};

}  // namespace

template <Scalar T>
const Type& TypeOf<T>::get() {
  // The test for bool must precede the one for integers, since std::is_integral_v<bool> is true
  // and std::in_range does not accept bool.
  if constexpr (std::is_same_v<T, std::string>) {
    return Constant<StringType>::get();
  } else if constexpr (std::is_same_v<T, bool>) {
    return Constant<BooleanType>::get();
  } else if constexpr (std::is_integral_v<T>) {
    return Constant<IntegerType<T>>::get();
  } else {
    return Constant<RealType<T>>::get();
  }
}

template <Scalar T>
const Type& TypeOf<std::optional<T>>::get() {
  return Constant<OptionalOf<T>>::get();
}

template <Scalar T>
const Type& TypeOf<std::vector<T>>::get() {
  return Constant<ListOf<T>>::get();
}

// The last line has no semicolon because each use supplies it. A type that meets Scalar but is not
// listed below, such as char, compiles against the header and then fails to link.
#define COMPILE_SCALAR(T)                   \
  template struct TypeOf<T>;                \
  template struct TypeOf<std::optional<T>>; \
  template struct TypeOf<std::vector<T>>

// Spelled out without the macro, which would also ask for ListOf<bool>, and that class refuses to
// compile.
template struct TypeOf<bool>;
template struct TypeOf<std::optional<bool>>;
COMPILE_SCALAR(signed char);
COMPILE_SCALAR(unsigned char);
COMPILE_SCALAR(short);
COMPILE_SCALAR(unsigned short);
COMPILE_SCALAR(int);
COMPILE_SCALAR(unsigned);
// long and long long are distinct types even where both have 64 bits, so both are listed:
// std::int64_t may be either, depending on the platform.
COMPILE_SCALAR(long);
COMPILE_SCALAR(unsigned long);
COMPILE_SCALAR(long long);
COMPILE_SCALAR(unsigned long long);
COMPILE_SCALAR(float);
COMPILE_SCALAR(double);
COMPILE_SCALAR(std::string);

const Type& TypeOf<json::Value>::get() { return Constant<GenericType>::get(); }

}  // namespace record
