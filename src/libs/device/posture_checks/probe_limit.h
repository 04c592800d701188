#pragma once

#include <functional>
#include <string>

#include "async/time.h"
#include "posture_checks/evaluation.h"

namespace posture_checks {

// Runs a probe of the file at `path` on a thread of its own. Nothing can interrupt it: on a share
// whose server is gone, the thread waits until that answers. So there is no measurement after
// `limit`, nor any for this path while such a thread still waits: each pass would leave another.
async::Task<Measurement> measure_in_time(std::string path, std::function<Measurement()> probe,
                                         async::Duration limit = std::chrono::seconds(30));

}  // namespace posture_checks
