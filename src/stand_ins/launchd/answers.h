// The answers of the user and the administrator when the system asks about the app's extension.

#pragma once

#include <string_view>

#include "network_extension/error.h"

namespace launchd {

//   approve              allows the extension and the VPN configuration, as in the app's first run
//   deny-configuration   allows the extension only
//   deny                 allows neither, and takes back what was allowed
//   allow                device management allows the extension, which nobody has installed yet, and
//                        has deployed a VPN configuration, armed on demand
//   block                a policy forbids the extension
//   manage               the configurations become an administrator's, and armed on demand
network_extension::Result<> give_answer(std::string_view answer);

}  // namespace launchd
