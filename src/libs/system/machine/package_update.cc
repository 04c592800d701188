/*
 * Gives both update states the names that the record library uses for them.
 */
#include "machine/package_update.h"

#include "record/describe.h"

namespace machine {

DESCRIBE_ENUMERATION(PackageUpdateState) {
  enumeration.value<PackageUpdateState::Idle>("Idle");
  enumeration.value<PackageUpdateState::InProgress>("InProgress");
}

}  // namespace machine
