#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "ip/address.h"
#include "ip/network.h"
#include "ip/socket_address.h"
#include "record/record.h"
#include "secret/secret.h"
#include "settings/anycast.h"
#include "settings/compliance_environment.h"
#include "settings/config.h"
#include "settings/connector_token.h"
#include "settings/dns.h"
#include "settings/emergency_disconnect.h"
#include "settings/emergency_signals.h"
#include "settings/end_time.h"
#include "settings/firewall.h"
#include "settings/future_system_time.h"
#include "settings/global_acceleration.h"
#include "settings/local_network.h"
#include "settings/managed_network.h"
#include "settings/network_health.h"
#include "settings/non_zero_seconds.h"
#include "settings/operation_mode.h"
#include "settings/organization.h"
#include "settings/pkix.h"
#include "settings/speed_test_settings.h"
#include "settings/split_tunnel.h"
#include "settings/timeout_override.h"
#include "settings/tunnel.h"
#include "settings/version_config.h"

namespace settings {

struct OptionalGlobalConfiguration;

// The effective configuration: a value for every setting. Never changed once it is made, it is
// handed out as a std::shared_ptr<const GlobalConfiguration> and replaced whole; those who only
// pass it on declare it forward. queries.h answers questions that take several settings.
//
// The members are listed in table.inc: `bool always_on;` and so on. A new one has the values that
// hold when no layer sets anything.
struct GlobalConfiguration {
#define LAYER_ONLY(...)
#define SETTING(type, key, ...) type key;
#include "settings/table.inc"

  // Compiled once: many files use a configuration.
  GlobalConfiguration();
  GlobalConfiguration(const GlobalConfiguration&);
  GlobalConfiguration(GlobalConfiguration&&) noexcept;
  GlobalConfiguration& operator=(const GlobalConfiguration&);
  GlobalConfiguration& operator=(GlobalConfiguration&&) noexcept;
  ~GlobalConfiguration();

  // Written without the secrets: readers find REDACTED in their place.
  RECORD(GlobalConfiguration);

  // `merged` is what all layers together set.
  static GlobalConfiguration from(OptionalGlobalConfiguration merged);
};

}  // namespace settings
