// The address of a Unix-domain socket holds a path of about 100 bytes, which a long root exceeds.

#pragma once

#include <string>

#include "platform/descriptor.h"

namespace platform {

// A short path to the same file, for binding and connecting. Good while this lives.
struct SocketPath {
  Descriptor directory;
  std::string path;
};

Result<SocketPath> socket_path(const std::string& directory, const std::string& name);

}  // namespace platform
