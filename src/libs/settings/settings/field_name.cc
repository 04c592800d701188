#include "settings/field_name.h"

#include "record/describe.h"

namespace settings {

DESCRIBE_ENUMERATION(FieldName) {
#define NUMBERED(name, number) enumeration.value<FieldName::name>(#name);
#define SETTING(type, key, unset, effect, ...) __VA_OPT__(NUMBERED(__VA_ARGS__))
#include "settings/table.inc"
#undef NUMBERED
}

}  // namespace settings
