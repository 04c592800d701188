/*
 * Returns a view of a literal, valid for the whole run.
 */
#include "platform/login_item_path.h"

namespace platform {

std::string_view login_item_path() { return ".config/autostart/com.quorvane.vayl.desktop"; }

}  // namespace platform
