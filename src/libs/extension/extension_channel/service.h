// The extension's Mach service.

#pragma once

#include <string>

#include "error/error.h"

namespace extension_channel {

// The service's name, as the extension's bundle declares it now. Reads a small file.
error::Result<std::string> mach_service_name();

}  // namespace extension_channel
