// Signing in to an organisation, which happens in the browser. The client opens the page; when the
// user is done, the browser starts the client again with a URL that says what came of it.

#pragma once

#include "vayl_cli/run.h"

namespace vayl_cli {

Task<CliResult> enroll_in_organization(Run* run, std::string typed);
Task<CliResult> reauthenticate(Run* run);
// Tells the daemon the token or the result that the URL carries.
Task<CliResult> take_callback(Run* run, std::string link);

}  // namespace vayl_cli
