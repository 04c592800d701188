#include "desktop_session/dock.h"

namespace desktop_session {

void show_in_dock(bool) {}  // desktops here list the windows that are on the screen, and no others

}  // namespace desktop_session
