/*
 * Turns the log on or off in the running protocol, then stores the resulting state in the
 * LoopConnection, so that a protocol put in place by a later reconnect logs alike.
 */
#include "tunnel_loop/connection_log.h"

#include "async/blocking.h"
#include "events/log.h"
#include "paths/paths.h"
#include "qlog_sink/directory.h"

namespace tunnel_loop {

using tunnel_protocol::ConnectionLogState;

async::Task<ConnectionLogState> enable_connection_log(LoopConnection* connection) {
  auto directory = co_await async::blocking(qlog_sink::directory_with_room);
  if (!directory) {
    LOG_ERROR("Qlog logging not enabled, path could not be created")
        .with("err", directory.error())
        .with("path", paths::qlog_path());
    // Returns before the protocol and the stored state are touched.
    co_return ConnectionLogState::Disabled;
  }
  auto state = co_await connection->protocol().enable_connection_logging(*std::move(directory));
  connection->set_connection_log_state(state);
  co_return state;
}

async::Task<ConnectionLogState> disable_connection_log(LoopConnection* connection) {
  auto state = co_await connection->protocol().disable_connection_logging();
  connection->set_connection_log_state(state);
  co_return state;
}

}  // namespace tunnel_loop
