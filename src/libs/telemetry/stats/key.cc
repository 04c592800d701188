/*
 * Names the fields of Label for its record description and builds keys whose one label is the
 * component.
 */
#include "stats/key.h"

#include "record/describe.h"

namespace stats {

DESCRIBE_RECORD(Label) {
  record.field("key", key);
  record.field("value", value);
}

Key key_from_name_and_component(std::string_view name, std::string_view component) {
  return {.name = std::string(name),
          .labels = {{.key = "component", .value = std::string(component)}}};
}

}  // namespace stats
