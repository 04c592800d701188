#pragma once

namespace desktop {

// Has the desktop start the app whenever its user logs in, with the argument "--at-login". A user
// who has turned that off is left alone.
void register_login_item();

}  // namespace desktop
