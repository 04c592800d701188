#pragma once

#include <string_view>

namespace platform {

// The file below a user's home that has the app started at each login. desktop_session writes it.
std::string_view login_item_path();

}  // namespace platform
