#pragma once

#include "async/task.h"
#include "device_posture/posture_result.h"

namespace posture_checks {

using Measurement = std::optional<device_posture::PostureResultInner>;

// Measures what a rule asks for; the service judges it. Nothing for a rule that is not meant for a
// Mac or cannot be measured on one. Never blocks a worker.
async::Task<Measurement> run_inner(device_posture::PostureCheck check);

}  // namespace posture_checks
