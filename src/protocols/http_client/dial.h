#pragma once

#include <variant>

#include "http1/connection.h"
#include "http2/connection.h"
#include "http_client/options.h"
#include "url/url.h"

namespace http_client {

// A handle of a connection, in the version of HTTP that the server has chosen.
struct Connection {
  std::variant<http1::Connection, http2::Connection> protocol;
  ip::SocketAddress remote;
};

// A new connection to the origin of an http or https URL. `options` outlives the task.
async::Task<error::Result<Connection>> dial(const Options* options, url::Url url);

}  // namespace http_client
