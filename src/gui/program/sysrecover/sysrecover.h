// The plug-in that hears when the system has recovered from a failure. The app loads it from its
// bundle, and then starts anew.

#pragma once

extern "C" {

// Begins to listen, once in a process. The descriptor that it returns is readable when there is
// something to hear; -1 if it cannot listen.
int sysrecover_start();

// 1 if the system has recovered since the last call, 0 if not, and -1 when there will be no more to
// hear. Never waits.
int sysrecover_read();
}
