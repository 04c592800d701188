// The receipt that the system's installer keeps of the client's package.

#pragma once

#include <optional>
#include <string>

#include "async/task.h"

namespace package_receipt {

// The version of the last package that was installed whole. The installer replaces one file after
// the other, and leaves its receipt when all are in place, so the client may already say another
// version although half of it is old. Nothing when there is no receipt.
async::Task<std::optional<std::string>> version();

}  // namespace package_receipt
