/*
 * Describes the JSON form of a version record, in which either member may be missing.
 */
#include "settings/version_config.h"

#include "record/describe.h"

namespace settings {

DESCRIBE_RECORD(VersionConfig) {
  record.field("target_client_version", target_client_version).or_default();
  record.field("public_key", public_key).or_default();
}

}  // namespace settings
