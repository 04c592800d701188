#pragma once

#include "diagnostic_provider/log_item.h"

namespace privileged_collection {

// The newest reports that the system has written of this product's crashes: a folder for itself and
// one for each of the users. Blocks.
diagnostic_provider::LogItem collect_crash_reports(const std::vector<users::User>& users);

}  // namespace privileged_collection
