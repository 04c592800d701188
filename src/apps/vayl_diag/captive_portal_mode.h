#pragma once

#include "vayl_diag/dialogue.h"
#include "vayl_diag/options.h"

namespace vayl_diag {

// Records what happens on the wire while the Mac joins a Wi-Fi network with a captive portal: turns
// the interface off, has the daemon connect and capture packets, and turns it on again. However
// that ends, also by Ctrl+C, the client and the interface are put back as they were.
async::Task<error::Result<>> captive_portal_debugging(Dialogue* dialogue, terminal::Console console,
                                                      CaptivePortal options);

}  // namespace vayl_diag
