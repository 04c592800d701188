#pragma once

namespace desktop_session {

// Whether the app has an icon in the Dock, and the menu bar with it. Has one only while one of its
// windows is on the screen; call this after each change.
void show_in_dock(bool shown);

}  // namespace desktop_session
