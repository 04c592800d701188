// Switching the log of a running connection, and of those that take its place.

#pragma once

#include "tunnel_loop/loop_connection.h"

namespace tunnel_loop {

// Each returns the resulting state.
async::Task<tunnel_protocol::ConnectionLogState> enable_connection_log(LoopConnection* connection);
async::Task<tunnel_protocol::ConnectionLogState> disable_connection_log(LoopConnection* connection);

}  // namespace tunnel_loop
