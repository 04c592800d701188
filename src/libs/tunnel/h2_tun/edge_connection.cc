/*
 * Watches an HTTP/2 connection until it closes or its owner goes. The token `ended_` is shared by
 * the owner and the watching task: whichever ends first cancels it, and from then on the socket's
 * number is no longer used.
 */
#include "h2_tun/edge_connection.h"

#include "async/select.h"
#include "events/log.h"

namespace h2_tun {
namespace {

using tunnel_protocol::Result;
using Failure = tunnel_protocol::TunnelConnectionError;

Result<> on_cancelled() {
  LOG_DEBUG("Shutting down H2 task on cancellation");
  return {};
}

Result<> on_closed(http::Result<> end) {
  if (!end) {
    LOG_ERROR("Stopping H2 proxy task with error: {}", end.error().to_debug());
    return std::unexpected(Failure{Failure::TunDriverStopped});
  }
  LOG_INFO("Stopping H2 proxy task without error.");
  return {};
}

// Holds its own token and future instead of the connection, which may go first. The guard cancels
// the token also when the edge has closed.
async::Task<Result<>> watch(async::Task<http::Result<>> closed, async::CancellationToken ended) {
  async::CancelGuard at_the_end(ended);
  co_return co_await async::select(async::on(ended.cancelled(), on_cancelled),
                                   async::on(std::move(closed), on_closed));
}

}  // namespace

H2EdgeConnection::~H2EdgeConnection() {
  // Cancelled before the abort, so that the token already tells of the end when the socket closes.
  ended_.cancel();
  http.abort();
}

async::Task<Result<>> H2EdgeConnection::run_proxy_connection() const {
  return watch(http.closed(), ended_);
}

platform::Result<platform::TcpInfo> H2EdgeConnection::query_tcp_info() const {
  // The system may have given the number to another socket by now, whose figures would be reported
  // as ours.
  if (ended_.is_cancelled()) return std::unexpected(make_error_code(std::errc::not_connected));
  return platform::query_tcp_info(socket_);
}

}  // namespace h2_tun
