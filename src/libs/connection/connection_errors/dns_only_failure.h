#pragma once

#include "connection_errors/extension_errors.h"

namespace connection_errors {

// Found in the chain of an error when the extension's session without a tunnel has not started.
struct DnsOnlySessionFailure {
  NetworkExtensionStartupError error;

  std::string to_text() const { return error.to_debug(); }
};

}  // namespace connection_errors
