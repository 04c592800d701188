// The app with its windows, as a library: the host program loads it when it shall show them, so
// that its other ways of being started need no window system.

#pragma once

// Returns the exit status. Called once in a process, on its main thread.
extern "C" int vayl_app_run(int argc, char** argv);
