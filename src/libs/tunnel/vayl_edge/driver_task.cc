#include "vayl_edge/driver_task.h"

#include "events/log.h"

namespace vayl_edge {

using Failure = tunnel_protocol::TunnelConnectionError;

ConnectionDriverTask::~ConnectionDriverTask() {
  auto error = tunnel_connection_error();
  task_ = {};
  LOG_DEBUG("Aborted connection driver task")
      .with("tunnel_connection_result", error ? "Some(" + error->to_debug() + ")" : "None");
}

async::Task<> ConnectionDriverTask::finished() {
  if (!outcome_) outcome_ = co_await task_.wait();
}

std::optional<Failure> ConnectionDriverTask::tunnel_connection_error() {
  if (!task_ || !task_.ended()) return std::nullopt;
  auto outcome = outcome_ ? *std::exchange(outcome_, std::nullopt) : task_.wait().take();
  task_ = {};

  Failure error{Failure::ConnectionDriverStopped};
  if (outcome && *outcome) {
    LOG_INFO("Tunnel connection task driver stopped");
    return error;
  }
  if (outcome) error = outcome->error();
  LOG_ERROR("Tunnel connection task driver encountered an error").with("err", error.to_debug());
  return error;
}

}  // namespace vayl_edge
