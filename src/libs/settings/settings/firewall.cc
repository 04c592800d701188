#include "settings/firewall.h"

#include "record/describe.h"

namespace settings {

DESCRIBE_ENUMERATION(FirewallScope) {
  enumeration.value<FirewallScope::DefaultRouteInterfaces>("default_route",
                                                           "Interfaces with default route");
  enumeration.value<FirewallScope::AllInterfaces>("all", "All interfaces");
}

DESCRIBE_ENUMERATION(MulticastSetting) {
  enumeration.value<MulticastSetting::Allow>("allow");
  enumeration.value<MulticastSetting::Drop>("drop");
}

}  // namespace settings
