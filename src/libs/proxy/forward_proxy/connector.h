// The interface through which the proxy connects to its clients' destinations.

#pragma once

#include <functional>
#include <memory>
#include <string>

#include "async/byte_stream.h"
#include "error/io_error.h"
#include "forward_proxy/authority.h"
#include "forward_proxy/device_resolver.h"

namespace forward_proxy {

struct ConnectTcpError {
  ConnectTcpError(error::IoError cause, bool is_fatal = false)
      : cause(std::move(cause)), is_fatal(is_fatal) {}
  ConnectTcpError(std::error_code code) : cause(code) {}
  // The failure affects all clients, not only this one.
  static ConnectTcpError fatal(error::Error why);

  error::IoError cause;
  bool is_fatal = false;

  std::string to_text() const;
};

using Upstream = std::unique_ptr<async::ByteStream>;
using Connected = std::expected<Upstream, ConnectTcpError>;

enum class HostnameResolution : std::uint8_t { Edge, Device };

struct Connector {
  // Called by many tasks at once, on any thread. The time limit is the caller's.
  std::function<async::Task<Connected>(Authority)> connect_tcp;
  HostnameResolution resolution = HostnameResolution::Edge;
  std::shared_ptr<Dns64Probe> dns64 = std::make_shared<Dns64Probe>();

  // Resolves the name if that is this computer's to do, and then gives connect_tcp five seconds.
  async::Task<Connected> connect_upstream(Authority target) const;
};

}  // namespace forward_proxy
