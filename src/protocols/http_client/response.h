#pragma once

#include "http/message.h"
#include "http_client/error.h"
#include "ip/socket_address.h"

namespace http_client {

// The answer at the end of all redirects. Reading its body fails once the request's time is up.
struct Response : http::Response {
  // The whole body, if it has no more bytes than `limit`.
  async::Task<Result<std::string>> bytes(std::size_t limit);
  // Fails for the statuses from 400 to 599.
  Result<> error_for_status() const;

  url::Url url;
  ip::SocketAddress remote;
};

}  // namespace http_client
