#pragma once

#include <expected>
#include <string>

namespace desktop_session {

// The app's argument when the system starts it at a login.
inline constexpr auto at_login = "--at-login";

// Has the system start the app whenever its user logs in. A user who has turned that off is left
// alone.
std::expected<void, std::string> register_login_item();

}  // namespace desktop_session
