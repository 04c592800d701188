#pragma once

// Describes records, enumerations and unions that record.h declares. README.md shows how.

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
  static void describe(::record::UnionOf<T>& choice);                   \
  const ::record::Type& T::record_type() {                              \
    static const auto& type = *new ::record::UnionOf<T>(#T, &describe); \
    return type;                                                        \
  }                                                                     \
  static void describe(::record::UnionOf<T>& choice)
