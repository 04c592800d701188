#pragma once

#include <concepts>
#include <optional>
#include <type_traits>
#include <vector>

#include "settings/field_name.h"
#include "settings/global_configuration.h"

namespace settings {

// A setting of type T in a layer: a std::optional, also when it may stay unset in the
// configuration.
template <class T>
struct InLayerOf : std::type_identity<std::optional<T>> {};
template <class T>
struct InLayerOf<std::optional<T>> : std::type_identity<std::optional<T>> {};
template <class T>
using InLayer = InLayerOf<T>::type;

// The settings of one layer, or of several merged ones. Each is unset or has a value, which
// may be an empty one. The members are those of GlobalConfiguration, all as a std::optional, and
// `proxy_port`.
struct OptionalGlobalConfiguration {
#define SETTING(type, key, ...) InLayer<type> key;
#include "settings/table.inc"

  // Compiled once, as those of GlobalConfiguration.
  OptionalGlobalConfiguration();
  OptionalGlobalConfiguration(const OptionalGlobalConfiguration&);
  OptionalGlobalConfiguration(OptionalGlobalConfiguration&&) noexcept;
  OptionalGlobalConfiguration& operator=(const OptionalGlobalConfiguration&);
  OptionalGlobalConfiguration& operator=(OptionalGlobalConfiguration&&) noexcept;
  ~OptionalGlobalConfiguration();

  RECORD(OptionalGlobalConfiguration);  // only read, from TOML

  // Merges a stronger layer into this one: every value that it sets replaces the one here. A time
  // that has passed counts as not set.
  void merge(const OptionalGlobalConfiguration& stronger);

  // The settings that merge() would take from this layer.
  std::vector<FieldName> fields() const;

  // Lets this record itself serve as a layer.
  OptionalGlobalConfiguration widen(const OptionalGlobalConfiguration&) const { return *this; }
};

// A record that can serve as a layer: widen() returns the settings that it makes. `weaker` has the
// merged layers below it, which no record needs today.
template <class T>
concept WidensToGc = requires(const T& record, const OptionalGlobalConfiguration& weaker) {
  { record.widen(weaker) } -> std::same_as<OptionalGlobalConfiguration>;
};

}  // namespace settings
