#pragma once

// Describes records, enumerations and unions that record.h declares; README.md shows how. With this
// header, records may hold, and record::from_json() and its like take,
//   bool, integers, float, double, std::string, json::Value
//   std::optional                 null, or a missing key, when not set
//   std::unique_ptr, shared_ptr   what they point to; never null after reading
//   std::vector, set, map         a map is an object, its keys are written as texts
//   std::array, pair, tuple       arrays of exactly their size
//   std::chrono::nanoseconds      {"secs", "nanos"}; other durations are the number of their unit
//   std::chrono::sys_time         {"secs_since_epoch", "nanos_since_epoch"}
//   described types
//   value types written as text   std::string to_text() const;
//                                 static std::expected<T, E> from_text(std::string_view);
//   secrets                       std::string_view reveal() const, and from_text() or a constructor
//                                 from text; texts for logs and errors never show them
//   value types written as F      F to_form() const;
//                                 static T from_form(F), or a std::expected<T, E>
// E is a std::string or has to_text(). A value type may also have `std::string to_debug() const`,
// and say what its reader expects: `static constexpr std::string_view expectation = "IP address";`.
// One with `static constexpr bool is_secret = true;` is never shown in error texts.

#include "record/collections.h"
#include "record/enumeration.h"
#include "record/record_type.h"
#include "record/times.h"
#include "record/union.h"
#include "record/value_types.h"

// Each is followed by a block. The members of the struct stand in it by their names:
//   DESCRIBE_RECORD(PkixSni) {
//     record.field("tunnel", tunnel);
//   }
#define DESCRIBE_RECORD(T)                                      \
  const ::record::Type& T::record_type() {                      \
    static const auto& type = ::record::describe_record<T>(#T); \
    return type;                                                \
  }                                                             \
  void T::describe([[maybe_unused]] ::record::FieldList& record) const

// In the namespace of the enumeration:
//   DESCRIBE_ENUMERATION(TunnelProvider) {
//     enumeration.value<TunnelProvider::Daemon>("daemon");
//   }
#define DESCRIBE_ENUMERATION(T)                                           \
  static void describe(::record::EnumerationOf<T>& enumeration);          \
  const ::record::Enumeration& record_type(const T*) {                    \
    static const auto& type = *new ::record::EnumerationOf<T>(&describe); \
    return type;                                                          \
  }                                                                       \
  static void describe(::record::EnumerationOf<T>& enumeration)

//   DESCRIBE_UNION(RouteTarget) {
//     choice.variant<Address>("address");
//   }
#define DESCRIBE_UNION(T)                                               \
  T::T() = default;                                                     \
  T::T(const T&) = default;                                             \
  T::T(T&&) noexcept = default;                                         \
  T& T::operator=(const T&) = default;                                  \
  T& T::operator=(T&&) noexcept = default;                              \
  T::~T() = default;                                                    \
  static void describe(::record::UnionOf<T>& choice);                   \
  const ::record::Type& T::record_type() {                              \
    static const auto& type = *new ::record::UnionOf<T>(#T, &describe); \
    return type;                                                        \
  }                                                                     \
  static void describe(::record::UnionOf<T>& choice)
