#pragma once

#include <optional>
#include <string>

#include "record/record.h"

namespace settings {

// The client version that the organisation wants, for managed updates.
struct VersionConfig {
  std::string target_client_version;
  std::optional<std::string> public_key;
  RECORD(VersionConfig);
};

}  // namespace settings
