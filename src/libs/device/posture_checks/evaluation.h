#pragma once

#include "async/task.h"
#include "device_posture/posture_result.h"

namespace posture_checks {

using Measurement = std::optional<device_posture::PostureResultInner>;

// Takes the measurements for a rule; the service evaluates them. Empty for a rule that does not
// apply to Macs, and when a measurement fails or takes too long: it would look like a Mac that does
// not comply. Never blocks a worker thread.
async::Task<Measurement> run_inner(device_posture::PostureCheck check);

}  // namespace posture_checks
