// Why the edge has refused a request: its member of the header Proxy-Status (RFC 9209).

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "error/error.h"

namespace capsule {

enum class ProxyErrorKind : std::uint8_t {
  DnsTimeout,
  DnsError,
  DestinationNotFound,
  DestinationUnavailable,
  DestinationIpProhibited,
  DestinationIpUnroutable,
  SourceAddrInUse,
  SourceAddrNotAvailable,
  ConnectionRefused,
  ConnectionTerminated,
  ConnectionTimeout,
  ConnectionReadTimeout,
  ConnectionWriteTimeout,
  ConnectionLimitReached,
  RateLimited,
  HttpResponseIncomplete,
  TlsProtocolError,
  TlsCertificateError,
  HttpRequestError,
  HttpUpgradeFailed,
  HttpRequestDenied,
  ProxyInternalError,
  ProxyLoopDetected,
  HttpProtocolError,
};
std::string_view to_text(ProxyErrorKind kind);  // its token: "dns_timeout"

struct ProxyStatus {
  ProxyErrorKind kind{};
  std::optional<std::string> rcode;  // only of a DnsError
  std::optional<std::string> details;
};

error::Result<ProxyStatus> parse_proxy_status_header(std::string_view value);

}  // namespace capsule
