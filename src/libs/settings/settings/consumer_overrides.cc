/*
 * Describes the stored consumer preferences, leaving out unset ones, and turns them into a
 * configuration layer.
 */
#include "settings/consumer_overrides.h"

#include "record/describe.h"
#include "settings/widened.h"

namespace settings {

DESCRIBE_RECORD(ConsumerOverrides) {
  record.omit_unset();
  record.field("operation_mode", operation_mode);
  record.field("tunnel_protocol", tunnel_protocol);
  record.field("allow_unrestricted_lan_override", allow_unrestricted_lan_override);
  record.field("enforce_routes", enforce_routes);
}

// The weaker configuration has no influence on the result.
OptionalGlobalConfiguration ConsumerOverrides::widen(const OptionalGlobalConfiguration&) const {
  OptionalGlobalConfiguration layer = widened(*this);
  // The field has another name in the layer, so it is assigned separately.
  layer.vayl_tunnel_protocol = tunnel_protocol;
  return layer;
}

}  // namespace settings
