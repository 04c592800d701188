// For tests and measurements: a connector that needs no edge.

#pragma once

#include "async/lookup.h"
#include "async/tcp.h"
#include "error/try.h"
#include "forward_proxy/connector.h"

namespace forward_proxy {

inline async::Task<Connected> connect_directly(Authority target) {
  auto address = ip::SocketAddress::from_text(target.to_text());
  if (!address) {
    auto found = co_await async::lookup_host(target.host, target.port);
    if (!found)
      co_return std::unexpected(error::IoError(error::IoKind::host_unreachable, found.error()));
    address = found->front();
  }
  co_return std::make_unique<async::TcpStream>(
      CO_TRY(co_await async::TcpStream::connect(*address)));
}

}  // namespace forward_proxy
