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

// What one layer, or several merged ones, say of the settings: each is unset or has a value, which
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

  // Lays a stronger layer over this one: what it sets replaces the value here whole. A time that
  // has passed counts as not set.
  void merge(const OptionalGlobalConfiguration& stronger);

  // The settings that merge() would take from this layer.
  std::vector<FieldName> fields() const;

  // As a layer it contributes itself.
  OptionalGlobalConfiguration widen(const OptionalGlobalConfiguration&) const { return *this; }
};

// A record that a layer may be kept as: widen() gives what it sets. `weaker` is what the layers
// below it come to, for the one record that looks at them.
template <class T>
concept WidensToGc = requires(const T& record, const OptionalGlobalConfiguration& weaker) {
  { record.widen(weaker) } -> std::same_as<OptionalGlobalConfiguration>;
};

}  // namespace settings
