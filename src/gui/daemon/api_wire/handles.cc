/*
 * Finds the JSON description for a handle's type, through a switch generated from the same list as
 * the enumeration.
 */
#include "api_wire/handles.h"

#include "record/describe.h"
#include "settings/global_configuration.h"

namespace api_wire {
namespace {

template <class T>
const record::Type* json_type_of() {
  if constexpr (is_record<T>) {
    return &record::type_of<T>();
  } else {
    return nullptr;
  }
}

}  // namespace

const record::Type* json_type(HandleType type) {
  switch (type) {
#define HANDLE(name, T)  \
  case HandleType::name: \
    return json_type_of<T>();
#include "api_wire/handles.inc"
#undef HANDLE
  }
  // Reached by a number that is not in the list.
  return nullptr;
}

}  // namespace api_wire
