/*
 * Makes fatal connect errors and puts name resolution and a time limit around the connect_tcp that
 * a Connector was given.
 */
#include "forward_proxy/connector.h"

#include "async/time.h"
#include "error/try.h"

namespace forward_proxy {
namespace {

constexpr std::chrono::seconds connect_timeout(5);

}  // namespace

ConnectTcpError ConnectTcpError::fatal(error::Error why) {
  return {error::IoError(error::IoKind::connection_aborted, std::move(why)), true};
}

std::string ConnectTcpError::to_text() const {
  return std::string("The connect socket encountered a ") + (is_fatal ? "fatal" : "transient") +
         " error: " + cause.to_text();
}

async::Task<Connected> Connector::connect_upstream(Authority target) const {
  // A literal address has nothing to resolve. CO_TRY returns a resolver's failure as a transient
  // error.
  if (resolution == HostnameResolution::Device && !target.is_ip_literal())
    target = CO_TRY(co_await resolve_on_device(target, dns64));
  // Time spent on resolving does not count towards these five seconds.
  auto connected = co_await async::timeout(connect_timeout, connect_tcp(std::move(target)));
  if (connected) co_return *std::move(connected);
  co_return std::unexpected(
      error::IoError(error::IoKind::timed_out, "connect to upstream timed out"));
}

}  // namespace forward_proxy
