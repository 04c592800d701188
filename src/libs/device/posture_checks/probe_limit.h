#pragma once

#include <functional>
#include <string>

#include "async/time.h"
#include "posture_checks/evaluation.h"

namespace posture_checks {

// Runs a probe on a thread of its own. `files` names what it reads, and is empty for a probe of the
// keychain alone. Nothing can interrupt it: on a share whose server is gone, the thread waits until
// that answers. The measurement is given up after `limit`. Until that thread has ended, these files
// are not probed again, or each pass would leave one more thread behind. The same holds for a probe
// whose task was dropped.
async::Task<Measurement> measure_in_time(std::string files, std::function<Measurement()> probe,
                                         async::Duration limit = std::chrono::seconds(30));

}  // namespace posture_checks
