// Removes the VPN configurations and the extension for the updater: only the signed app may do it.

#pragma once

#include "vpn_lifecycle/system.h"

namespace vayl_app {

enum class TeardownReason { uninstall, downgrade };  // the latter leaves the extension in place

// The number is the exit status, and all that the updater learns.
enum class TeardownResult { safe_to_proceed, explicit_failure, indeterminate };

// `caller` is a socket whose other end the signed updater holds, as root; else nothing is touched.
async::Task<TeardownResult> run_teardown(TeardownReason reason, int caller,
                                         vpn_lifecycle::SystemExtensionRequests* extensions,
                                         vpn_lifecycle::VpnManagerOperations* preferences);

}  // namespace vayl_app
