// Records statistics of connection starts.

#pragma once

#include "async/task.h"
#include "connect_attempt/context.h"
#include "settings/operation_mode.h"

namespace vayl_connection {

// Counts only the starts that have met a captive portal.
void record_stats(const connect_attempt::AttemptFacts& facts, settings::OperationMode mode,
                  bool failed);
void record_data_plane_connect(bool use_network_extension);

// The addresses of the edge that one start tries are counted between these two.
void reset_edge_attempts();
async::Task<> record_edge_attempts();

}  // namespace vayl_connection
