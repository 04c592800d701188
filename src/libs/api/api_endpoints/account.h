// Requests about the account: its devices and its root certificates.

#pragma once

#include "api_endpoints/request.h"
#include "cert_utils/certificate.h"
#include "registration/account.h"
#include "timing/date_time.h"

namespace api_endpoints {

// The devices of a consumer.
struct GetDevicesRequest {
  static constexpr std::string_view name = "get_devices";
  using Answer = std::vector<registration::VaylDevice>;

  api_request::RetryPolicy retry_policy = api_request::Standard();
  api_session::ConsumerSessionContext session_ctx;

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
  static Read<Answer> read_answer(const json::Value& result);
};

// The roots that the organisation wants its devices to trust.
struct GetCertificates {
  static constexpr std::string_view name = "get_certificates";
  using Answer = std::vector<cert_utils::AccountCertificate>;

  api_session::GuildSessionContext gf_session_ctx;

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
  static Read<Answer> read_answer(const json::Value& result);
};

struct EmergencyDisconnectResponse {
  bool disconnect = false;
  timing::DateTime timestamp;
  std::optional<std::uint64_t> polling_frequency_seconds;
  RECORD(EmergencyDisconnectResponse);
};

struct GetEmergencyDisconnect {
  static constexpr std::string_view name = "get_emergency_disconnect";
  using Answer = EmergencyDisconnectResponse;

  api_session::GuildSessionContext gf_session_ctx;

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
};

struct SelectedVirtualNetwork {
  RECORD(SelectedVirtualNetwork);
};

struct SetVirtualNetworksRequest {
  static constexpr std::string_view name = "set_vnet";
  using Answer = SelectedVirtualNetwork;

  api_request::RetryPolicy retry_policy = api_request::Standard();
  api_session::GuildSessionContext gf_session_ctx;
  identifiers::VirtualNetworkId vnet_id;

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
};

}  // namespace api_endpoints
