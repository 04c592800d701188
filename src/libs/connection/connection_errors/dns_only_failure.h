#pragma once

#include "connection_errors/extension_errors.h"

namespace connection_errors {

// The cause in an error's chain when the extension's session without a tunnel could not start.
struct DnsOnlySessionFailure {
  NetworkExtensionStartupError error;

  std::string to_text() const { return error.to_debug(); }
};

}  // namespace connection_errors
