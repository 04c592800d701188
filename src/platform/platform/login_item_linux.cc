/*
 * Gives a fixed path, relative to a home, as a literal.
 */
#include "platform/login_item.h"

namespace platform {

std::string_view login_item_path() { return ".config/autostart/com.quorvane.vayl.desktop"; }

}  // namespace platform
