/*
 * Fetches one page and sorts the outcome into verified, certificate trouble or no connection.
 * verify_connectivity() hands the single fetch to verify_with(), which repeats it while the
 * outcome may be a passing one. A fetch counts as verified once the body has come in to its end;
 * the response's status code is not looked at.
 */
#include "connectivity/connectivity_verifier.h"

#include "async/blocking.h"
#include "events/log.h"
#include "http_client/client.h"
#include "ip/socket_address.h"
#include "product/service_addresses.h"
#include "tls_utilities/tls.h"

namespace connectivity {

using async::Task;
using Status = ConnectivityVerificationStatus;

namespace {

constexpr int max_attempts = 3;
constexpr auto retry_delay = std::chrono::seconds(2);
constexpr auto patience = std::chrono::seconds(20);

// Where large packets are lost, the head of a page may arrive all the same.
Task<bool> arrives_whole(http_client::Response* response) {
  // An empty chunk marks the end of the body, an error a break before it.
  while (true) {
    auto chunk = co_await response->body.next();
    if (chunk && !chunk->empty()) continue;
    if (!chunk) LOG_ERROR("Connectivity verifier: the page breaks off").with("err", chunk.error());
    co_return chunk.has_value();
  }
}

Task<Status> fetch_page(ConnectivityProbeTarget target) {
  // Read anew each time: an administrator may have installed the missing certificate.
  auto trusting = co_await async::blocking([] { return tls_utilities::platform_client_config(); });
  if (!trusting) {
    LOG_ERROR("Connectivity verifier: no trusted certificates").with("err", trusting.error());
    co_return Status::unable_to_connect;
  }
  http_client::Options options{.tls = *std::move(trusting), .timeout = patience};
  if (target.proxy_port)
    options.socks5_proxy = ip::SocketAddress{ip::Address(127, 0, 0, 1), *target.proxy_port};
  const http_client::Client client(std::move(options));

  auto response =
      co_await client.get("https://" + std::string(product::help_link_host) + "/").send();
  // The body is awaited here, while the client and the response that it is read from still live in
  // this frame.
  if (response)
    co_return co_await arrives_whole(&*response) ? Status::verified : Status::unable_to_connect;
  const bool is_certificate = http_client::find_certificate_error(response.error()) != nullptr;
  LOG_ERROR("Connectivity verifier: the probe failed")
      .with("is_certificate", is_certificate)
      .with("err", response.error());
  co_return is_certificate ? Status::cert_error : Status::unable_to_connect;
}

}  // namespace

Task<Status> verify_connectivity(ConnectivityProbeTarget target) {
  return verify_with(fetch_page, target);
}

Task<Status> verify_with(Verify attempt, ConnectivityProbeTarget target) {
  // Two failures and then a success give verified after 4 seconds of waiting. The function is held
  // by value, as the caller's own may be gone by a later attempt.
  for (int number = 1; true; ++number) {
    const Status status = co_await attempt(target);
    if (status != Status::unable_to_connect || number == max_attempts) co_return status;
    co_await async::sleep(retry_delay);
  }
}

}  // namespace connectivity
