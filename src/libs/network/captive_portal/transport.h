// The two requests that the detections make, each with the lookup of its host.

#pragma once

#include "captive_portal/config.h"
#include "captive_portal/probe_client.h"

namespace captive_portal {

struct HttpResponse : ProbeResponse {
  std::string url;  // that was asked for

  std::string to_debug() const;  // without the body
};

// The host in the response's "location", if that names one.
std::optional<std::string> extract_redirect_host(const HttpResponse& response);

// The probe has failed, the lookup has, or the status is one of an error.
struct HttpRequestError : std::variant<ProbeError, error::IoError, http::StatusCode> {
  using variant::variant;
  std::string to_debug() const;  // Probe(Timeout), Resolve(...), Status(503)
};

using HttpResult = std::expected<HttpResponse, HttpRequestError>;

// Fails from 400 to 599.
HttpResult error_for_status(HttpResponse response);
error::Result<> https_status_is_healthy(http::StatusCode status);

// A value that each probe gets a copy of. It outlives what is awaited of it.
struct Transport {
  ProbeClient client{};

  // Bound to the primary interface if the configuration asks for that and knows one.
  static Transport for_config(const Config& config);

  // Plain HTTP. Lookup and request share the time. Logs nothing.
  async::Task<HttpResult> get(std::string host, std::string path, ProbeClient::KnownAddresses known,
                              async::Duration time_limit, bool skip_body) const;
  // Whether the host's test page answers over TLS within ten seconds. Logs why not.
  async::Task<error::Result<>> https_head_with(std::string host, tls::ClientConfig tls) const;
};

}  // namespace captive_portal
