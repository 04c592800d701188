#pragma once

#include "diagnostic_provider/log_item.h"

namespace privileged_collection {

// The newest reports that the system has written of this product's crashes, in its own folder or in
// that of a user. Both block.
diagnostic_provider::Directory crash_reports_of_system();
diagnostic_provider::Directory crash_reports_of(const users::User& user);

}  // namespace privileged_collection
