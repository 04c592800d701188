// The extensions that the app carries, as the system knows them. All of this blocks.

#pragma once

#include <string>
#include <vector>

#include "network_extension/error.h"

namespace network_extension {

struct ExtensionProperties {
  bool is_enabled = false;
  bool is_awaiting_user_approval = false;
  bool is_uninstalling = false;
  std::string bundle_version;
  std::string bundle_short_version;
};

// Where the app has it; `Contents/Info.plist` and `Contents/MacOS/<identifier>` lie in there.
std::string extension_bundle(const std::string& identifier);

// One for each copy that is registered.
Result<std::vector<ExtensionProperties>> extension_properties(const std::string& identifier);

enum class RequestResult { completed, will_complete_after_reboot, needs_user_approval };

// Puts the app's copy in place of whichever is there.
Result<RequestResult> activate_extension(const std::string& identifier);
// After needs_user_approval, whenever change_marker() has changed.
Result<RequestResult> activation_progress(const std::string& identifier);
Result<RequestResult> deactivate_extension(const std::string& identifier);

}  // namespace network_extension
