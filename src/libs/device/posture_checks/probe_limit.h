#pragma once

#include <functional>
#include <string>

#include "async/time.h"
#include "posture_checks/evaluation.h"

namespace posture_checks {

// Runs a probe that reads `files`, which name what may hang, or only the keychain, on a thread of
// its own. Nothing can
// interrupt it: on a share whose server is gone, the thread waits until that answers. So there is
// no measurement after `limit`, nor any for these files while a thread still waits that has
// exceeded its limit: each pass would leave another. The same holds for a probe whose task was
// dropped.
async::Task<Measurement> measure_in_time(std::string files, std::function<Measurement()> probe,
                                         async::Duration limit = std::chrono::seconds(30));

}  // namespace posture_checks
