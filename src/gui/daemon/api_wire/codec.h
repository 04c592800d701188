// The byte form in which values cross between the app and the library `app_bridge`. It has no tags:
// both ends read exactly the type that the other one writes. A record is its fields in their order,
// so a function's arguments may stand in one record or apart.
//
//   bool, integers, float, double   their bytes, little-endian
//   enumerations                    the index as an int32
//   text, lists, arrays             an int32 count and the elements
//   optional                        0, or 1 and the value
//   unions                          the variant's index as an int32 and its fields
//   types of handles.inc            the id of a record that stays in the library (`crosses_as_handle`)
//
// Each end derives an encoder and a decoder that know what to do with such an id, and may have
// types of its own that write and read themselves (`write_to`, `read_from`).

#pragma once

#include <array>
#include <bit>
#include <boost/pfr.hpp>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "api_wire/forms.h"
#include "api_wire/handles.h"
#include "record/variant_name.h"

namespace api_wire {

static_assert(std::endian::native == std::endian::little);

// The bytes are not what the function takes.
struct DecodeError : std::runtime_error {
  using runtime_error::runtime_error;
};

namespace detail {

template <class T>
concept Scalar = std::is_arithmetic_v<T>;

template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;

template <class T>
inline constexpr bool is_pair = false;
template <class A, class B>
inline constexpr bool is_pair<std::pair<A, B>> = true;

template <class T>
inline constexpr bool is_array = false;
template <class T, std::size_t size>
inline constexpr bool is_array<std::array<T, size>> = true;

template <class T>
concept List = requires(const T& list) {
  typename T::value_type;
  list.begin();
};

template <class... Variants>
constexpr std::variant<Variants...>* as_variant(const std::variant<Variants...>*) {
  return nullptr;
}
template <class T>
concept Union = requires(const T* value) { as_variant(value); };

// `type` is what record::pretty_name() gives.
[[noreturn]] void refuse_index(const char* type, std::int32_t index);

}  // namespace detail

class Encoder {
 public:
  std::string take() && { return std::move(bytes_); }
  std::span<const std::uint8_t> bytes() const {
    return {reinterpret_cast<const std::uint8_t*>(bytes_.data()), bytes_.size()};
  }

  template <class Self, class T>
  void write(this Self& self, const T& value) {
    if constexpr (requires { value.write_to(self); }) {
      value.write_to(self);
    } else if constexpr (crosses_as_handle<T>) {
      self.write_handle(value);
    } else if constexpr (HasForm<T>) {
      self.write(Form<T>::to(value));
    } else if constexpr (std::is_same_v<T, vayl_ipc::IpcStatus>) {
      self.write(number_on_wire(value.code()));
      self.write_detail(value, StatusDetails());
    } else if constexpr (std::is_enum_v<T>) {
      self.write(static_cast<std::int32_t>(value));
    } else if constexpr (detail::Scalar<T>) {
      self.append(&value, sizeof value);
    } else if constexpr (std::is_same_v<T, std::string>) {
      self.write_count(value.size());
      self.append(value.data(), value.size());
    } else if constexpr (detail::is_optional<T>) {
      self.write(value.has_value());
      if (value) self.write(*value);
    } else if constexpr (detail::is_pair<T>) {
      self.write(value.first);
      self.write(value.second);
    } else if constexpr (detail::List<T>) {
      self.write_count(value.size());
      for (const auto& element : value) self.write(element);
    } else if constexpr (detail::Union<T>) {
      self.write(index_on_wire<T>(value.index()));
      std::visit([&self](const auto& variant) { self.write(variant); }, *as_base(&value));
    } else {
      boost::pfr::for_each_field(value, [&self](const auto& field) { self.write(field); });
    }
  }

 protected:
  void write_count(std::size_t count) { write(static_cast<std::int32_t>(count)); }

 private:
  template <class... Variants>
  static const std::variant<Variants...>* as_base(const std::variant<Variants...>* value) {
    return value;
  }
  template <class Self, class... Details>
  void write_detail(this Self& self, const vayl_ipc::IpcStatus& status, std::tuple<Details...>) {
    ((status.detail<Details>() ? self.write(*status.detail<Details>()) : void()), ...);
  }
  void append(const void* data, std::size_t size) {
    bytes_.append(static_cast<const char*>(data), size);
  }

  std::string bytes_;
};

// Throws a DecodeError. It does not own the bytes.
class Decoder {
 public:
  explicit Decoder(std::span<const std::uint8_t> bytes) : left_(bytes) {}

  template <class T, class Self>
  T read(this Self& self) {
    if constexpr (requires { T::read_from(self); }) {
      return T::read_from(self);
    } else if constexpr (crosses_as_handle<T>) {
      return self.template read_handle<T>();
    } else if constexpr (HasForm<T>) {
      return Form<T>::from(self.template read<typename Form<T>::Type>());
    } else if constexpr (std::is_same_v<T, vayl_ipc::IpcStatus>) {
      auto number = self.template read<std::int32_t>();
      auto code = status_code(number);
      if (!code) detail::refuse_index(record::pretty_name<T>(), number);
      return self.read_detail(*code, StatusDetails());
    } else if constexpr (std::is_enum_v<T>) {
      auto index = self.template read<std::int32_t>();
      auto value = record::from_number<T>(index);
      if (!value) detail::refuse_index(record::pretty_name<T>(), index);
      return *value;
    } else if constexpr (std::is_same_v<T, bool>) {
      return self.template read<std::uint8_t>() != 0;
    } else if constexpr (detail::Scalar<T>) {
      T value;
      std::memcpy(&value, self.take(sizeof value).data(), sizeof value);
      return value;
    } else if constexpr (std::is_same_v<T, std::string>) {
      return self.read_text();
    } else if constexpr (detail::is_optional<T>) {
      if (!self.template read<bool>()) return std::nullopt;
      return self.template read<typename T::value_type>();
    } else if constexpr (detail::is_pair<T>) {
      auto first = self.template read<typename T::first_type>();
      return {std::move(first), self.template read<typename T::second_type>()};
    } else if constexpr (detail::is_array<T>) {
      T array;
      self.read_count(array.size());
      for (auto& element : array) element = self.template read<typename T::value_type>();
      return array;
    } else if constexpr (detail::List<T>) {
      T list;
      for (auto left = self.read_count(); left > 0; --left)
        list.insert(list.end(), self.template read<typename T::value_type>());
      return list;
    } else if constexpr (detail::Union<T>) {
      return self.template read_union<T>(detail::as_variant(static_cast<const T*>(nullptr)));
    } else {
      T value;
      boost::pfr::for_each_field(value, [&self](auto& field) {
        field = self.template read<std::remove_reference_t<decltype(field)>>();
      });
      return value;
    }
  }

  // Refuses bytes that are left over.
  void end() const;

 protected:
  std::span<const std::uint8_t> take(std::size_t size);

 private:
  template <class T, class Self, class... Variants>
  T read_union(this Self& self, std::variant<Variants...>*) {
    auto index = self.template read<std::int32_t>();
    std::optional<T> value;
    std::size_t next = 0;
    std::ignore = ((index_on_wire<T>(next++) == index &&
                    (value.emplace(self.template read<Variants>()), true)) ||
                   ...);
    if (!value) detail::refuse_index(record::pretty_name<T>(), index);
    return *std::move(value);
  }

  template <class Self, class... Details>
  vayl_ipc::IpcStatus read_detail(this Self& self, vayl_ipc::IpcStatus status,
                                  std::tuple<Details...>) {
    ((status.detail<Details>() ? void(status = self.template read<Details>()) : void()), ...);
    return status;
  }

  std::string read_text();  // UTF-8
  // The length of a list or a text; a negative one is 0. Throws if fewer bytes than that are left,
  // since no element is shorter than a byte.
  std::size_t read_count();
  void read_count(std::size_t expected);

  std::span<const std::uint8_t> left_;
};

}  // namespace api_wire
