#pragma once

#include <memory>

#include "api_hosts/endpoint_manager.h"
#include "api_transport/client.h"
#include "api_transport/vayl_api_error.h"
#include "http_client/client.h"

namespace api_transport {

// The configuration of one API client. Clients with equal configurations are interchangeable.
struct ClientContext {
  api_session::MaybeSessionContext session_ctx;
  std::optional<api_endpoints::AuthMethod> auth_method;
  std::chrono::nanoseconds timeout{};  // of a whole exchange
  api_hosts::ApiEndpointConfig endpoint_config;

  // May wait for the host to be looked up.
  static async::Task<ClientContext> of(api_endpoints::ApiRequest request);

  bool operator==(const ClientContext&) const = default;
  std::string to_debug() const;
};

// Talks to one host of the device API, at the addresses that it was given, on behalf of one
// registration or of none. Its connections are kept between requests.
class VaylApiClient final : public Client {
 public:
  // Opens the registration's key, if that is in the hardware. There is no client without it.
  static async::Task<std::expected<std::shared_ptr<VaylApiClient>, ClientCreationError>> create(
      ClientContext context);

  VaylApiClient(url::Url base, http_client::Client http,
                std::optional<api_session::AuthToken> token);

  async::Task<Attempted> request(api_endpoints::ApiRequest request,
                                 api_endpoints::Attempt attempt) override;
  void forget_connections() override { http_.forget_connections(); }
  // The same, but without deciding whether a failure should be retried.
  async::Task<std::expected<ApiResult, VaylApiError>> exchange(api_endpoints::Endpoint endpoint);

 private:
  http_client::RequestBuilder build_request(const api_endpoints::Endpoint& endpoint,
                                            url::Url url) const;

  const url::Url base_;
  const http_client::Client http_;
  const std::optional<api_session::AuthToken> token_;
};

}  // namespace api_transport
