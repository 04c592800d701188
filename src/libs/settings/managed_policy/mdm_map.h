#pragma once

#include <optional>
#include <string_view>
#include <type_traits>

#include "plist/value.h"
#include "record/record.h"

namespace managed_policy {

// The keys of one configuration, or of another dictionary of the managed policy file, which must
// outlive this. A key that is missing has no value. One that cannot be used has none either, and
// says so in the log, so that it costs the administrator no other key.
class MdmMap {
 public:
  explicit MdmMap(const plist::Dictionary& entries) : entries_(&entries) {}

  const plist::Dictionary& entries() const { return *entries_; }

  // T is anything that a record may hold.
  template <class T>
  std::optional<T> get_deserialize_warn(std::string_view key) const {
    std::optional<T> value(std::in_place);
    if (!read(key, record::TypeOf<T>::get(), &*value)) value.reset();
    return value;
  }

  // The value, converted by `U convert(T)`, or by one that returns a std::expected<U, std::string>.
  template <class Parameter, class Result>
  auto get_deserialize_warn_map(std::string_view key, Result (*convert)(Parameter)) const {
    auto value = get_deserialize_warn<std::remove_cvref_t<Parameter>>(key);
    if constexpr (requires(Result result) { result.error(); }) {
      std::optional<typename Result::value_type> converted;
      if (!value) return converted;
      Result result = convert(*std::move(value));
      if (result) {
        converted = *std::move(result);
      } else {
        warn_of_invalid_value(key, result.error());
      }
      return converted;
    } else {
      return value ? std::optional<Result>(convert(*std::move(value))) : std::nullopt;
    }
  }

  // A dictionary in this one.
  std::optional<MdmMap> get_map_warn(std::string_view key) const;

 private:
  bool read(std::string_view key, const record::Type& type, void* value) const;
  static void warn_of_invalid_value(std::string_view key, std::string_view error);

  const plist::Dictionary* entries_;
};

}  // namespace managed_policy
