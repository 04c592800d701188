#pragma once

namespace app {

// For an app whose bundle is damaged, or just being replaced: tells the user so, and returns when
// the window is closed.
void show_failure_to_start();

}  // namespace app
