#include "settings/service_mode.h"

#include "record/describe.h"

namespace settings {

DESCRIBE_ENUMERATION(VaylServiceMode) {
  enumeration.value<VaylServiceMode::vayl>("vayl");
  enumeration.value<VaylServiceMode::mirrow>("mirrow");
  enumeration.value<VaylServiceMode::proxy>("proxy");
  enumeration.value<VaylServiceMode::posture_only>("posture_only");
  enumeration.value<VaylServiceMode::vayl_tunnel_only>("vayl_tunnel_only");
}

DESCRIBE_RECORD(VaylPolicyCompat) {
  record.field("mode", mode);
  record.field("port", port);
}

std::optional<OperationMode> to_operation_mode(VaylPolicyCompat policy) {
  if (!policy.mode) return std::nullopt;
  switch (*policy.mode) {
    case VaylServiceMode::vayl:
      return OperationMode::VaylWithDnsOverHttps;
    case VaylServiceMode::mirrow:
      return OperationMode::DnsOverHttps;
    case VaylServiceMode::proxy:
      return OperationMode::vayl_proxy(policy.port);
    case VaylServiceMode::posture_only:
      return OperationMode::PostureOnly;
    case VaylServiceMode::vayl_tunnel_only:
      return OperationMode::TunnelOnly;
  }
  return std::nullopt;
}

}  // namespace settings
