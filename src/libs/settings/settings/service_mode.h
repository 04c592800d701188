#pragma once

#include "settings/operation_mode.h"

namespace settings {

// The operation mode as older policies name it.
enum class VaylServiceMode : std::uint8_t { vayl, mirrow, proxy, posture_only, vayl_tunnel_only };
ENUMERATION(VaylServiceMode);

struct VaylPolicyCompat {
  std::optional<VaylServiceMode> mode;
  std::optional<std::uint16_t> port;  // of the local proxy
  RECORD(VaylPolicyCompat);
};

// Empty when the policy names no mode. record's or_from() uses this to read the older form.
std::optional<OperationMode> to_operation_mode(VaylPolicyCompat policy);

}  // namespace settings
