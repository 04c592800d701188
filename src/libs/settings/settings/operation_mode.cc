#include "settings/operation_mode.h"

#include "record/describe.h"

namespace settings {
namespace {

struct DnsOverHttps {};
struct DnsOverTls {};
struct Vayl {};
struct VaylWithDnsOverHttps {};
struct VaylWithDnsOverTls {};
struct VaylProxy {
  std::optional<std::uint16_t> port;
};
struct PostureOnly {};
struct TunnelOnly {};

// The written form. Its variants stand in the order of OperationMode::Kind.
struct WrittenMode : std::variant<DnsOverHttps, DnsOverTls, Vayl, VaylWithDnsOverHttps,
                                  VaylWithDnsOverTls, VaylProxy, PostureOnly, TunnelOnly> {
  using variant::variant;
  UNION(WrittenMode);
};

DESCRIBE_UNION(WrittenMode) {
  choice.variant<DnsOverHttps>("DnsOverHttps");
  choice.variant<DnsOverTls>("DnsOverTls");
  choice.variant<Vayl>("Vayl");
  choice.variant<VaylWithDnsOverHttps>("VaylWithDnsOverHttps");
  choice.variant<VaylWithDnsOverTls>("VaylWithDnsOverTls");
  choice.variant<VaylProxy>("VaylProxy", &VaylProxy::port);
  choice.variant<PostureOnly>("PostureOnly");
  choice.variant<TunnelOnly>("TunnelOnly");
}

WrittenMode to_written(const OperationMode& mode) {
  switch (mode.kind()) {
    case OperationMode::DnsOverHttps:
      return DnsOverHttps();
    case OperationMode::DnsOverTls:
      return DnsOverTls();
    case OperationMode::Vayl:
      return Vayl();
    case OperationMode::VaylWithDnsOverHttps:
      return VaylWithDnsOverHttps();
    case OperationMode::VaylWithDnsOverTls:
      return VaylWithDnsOverTls();
    case OperationMode::VaylProxy:
      return VaylProxy{.port = mode.proxy_port()};
    case OperationMode::PostureOnly:
      return PostureOnly();
    case OperationMode::TunnelOnly:
      return TunnelOnly();
  }
  return Vayl();
}

OperationMode from_written(const WrittenMode& written) {
  if (const auto* proxy = std::get_if<VaylProxy>(&written)) {
    return OperationMode::vayl_proxy(proxy->port);
  }
  return static_cast<OperationMode::Kind>(written.index());
}

}  // namespace

const record::Type& OperationMode::record_type() {
  return record::written_as<OperationMode, to_written, from_written>();
}

std::string OperationMode::to_debug() const { return record::to_debug(to_written(*this)); }

std::string OperationMode::to_text() const {
  if (kind_ != VaylProxy) return to_debug();
  return "VaylProxy on port " + (port_ ? std::to_string(*port_) : "<undefined>");
}

}  // namespace settings
