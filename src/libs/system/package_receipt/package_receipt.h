// Which version of the client is installed: by the receipt that the system's installer keeps of its
// package, and by the app's bundle.

#pragma once

#include <optional>
#include <string>

#include "async/task.h"
#include "error/error.h"

namespace package_receipt {

// The version of the last package that was installed completely; nothing when there is no receipt.
// The installer replaces one file after the other and writes the receipt last. So when half of the
// files are still old, the client may already report the new version, but the receipt does not.
async::Task<std::optional<std::string>> version();

// The version that the app's bundle states. Blocks.
error::Result<std::string> bundle_version();

}  // namespace package_receipt
