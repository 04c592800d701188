#pragma once

#include <cstdint>

#include "record/record.h"

namespace settings {

// The settings whose source is recorded, in the order in which the sources are written.
enum class FieldName : std::uint8_t {
#define NUMBERED(name, number) name = number,
#define SETTING(type, key, unset, effect, ...) __VA_OPT__(NUMBERED(__VA_ARGS__))
#include "settings/table.inc"
#undef NUMBERED
};
ENUMERATION(FieldName);

}  // namespace settings
