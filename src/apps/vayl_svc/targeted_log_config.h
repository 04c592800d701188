#pragma once

#include "logger/targeted_log.h"

namespace vayl_svc {

// The topics of the daemon's log.
logger::DaemonLogLayerConfig targeted_log_config();

}  // namespace vayl_svc
