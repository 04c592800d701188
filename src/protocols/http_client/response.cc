/*
 * Ties failures to the URL that answered: a body that cannot be read becomes a body error, a
 * failing status one on request.
 */
#include "http_client/response.h"

namespace http_client {

async::Task<Result<std::string>> Response::bytes(std::size_t limit) {
  auto all = co_await body.read_to_end(limit);
  if (!all) co_return std::unexpected(Error(Error::Kind::body, url, all.error()));
  co_return *std::move(all);
}

Result<> Response::error_for_status() const {
  if (status.is_client_error() || status.is_server_error())
    return std::unexpected(Error(url, status));
  return {};
}

}  // namespace http_client
