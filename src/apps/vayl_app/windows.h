#pragma once

namespace vayl_app {

// Loads the library with the windows out of the app's bundle, and runs it. Returns the exit status.
int run_windows(int argc, char** argv);

}  // namespace vayl_app
