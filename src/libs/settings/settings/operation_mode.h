#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "record/record.h"

namespace settings {

// The mode the client runs in. Only the proxy mode carries a value, the port of the local proxy.
class OperationMode {
 public:
  enum Kind : std::uint8_t {
    DnsOverHttps,  // DNS only, without a tunnel
    DnsOverTls,
    Vayl,  // the tunnel
    VaylWithDnsOverHttps,
    VaylWithDnsOverTls,
    VaylProxy,    // a local SOCKS and HTTP proxy
    PostureOnly,  // the device's health only, without a tunnel
    TunnelOnly,
  };

  constexpr OperationMode(Kind kind = Vayl) : kind_(kind) {}
  static constexpr OperationMode vayl_proxy(std::optional<std::uint16_t> port) {
    OperationMode mode = VaylProxy;
    mode.port_ = port;
    return mode;
  }

  constexpr Kind kind() const { return kind_; }
  constexpr std::optional<std::uint16_t> proxy_port() const { return port_; }

  std::string to_text() const;   // for people: "VaylProxy on port 40000"
  std::string to_debug() const;  // VaylProxy(Some(40000))

  // A proxy mode with another port is another mode, but of the same kind.
  constexpr bool operator==(const OperationMode&) const = default;
  constexpr bool operator==(Kind kind) const { return kind_ == kind; }

  static const record::Type& record_type();

 private:
  Kind kind_;
  std::optional<std::uint16_t> port_;
};

}  // namespace settings
