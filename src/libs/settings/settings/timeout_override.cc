#include "settings/timeout_override.h"

#include "record/describe.h"

namespace settings {

DESCRIBE_RECORD(TimeoutOverride) {
  record.omit_unset();
  record.field("default", normal).or_default();
  record.field("high", high).or_default();
}

}  // namespace settings
