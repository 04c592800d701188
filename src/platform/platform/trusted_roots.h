#pragma once

#include <string>

#include "platform/result.h"

namespace platform {

// The certificates of the authorities that this computer trusts, those that its administrator has
// added among them: PEM sections, one after the other.
Result<std::string> trusted_roots();

}  // namespace platform
