#pragma once

#include <optional>

#include "managed_policy/local_policy_settings.h"
#include "settings/consumer_overrides.h"
#include "settings/network_defaults.h"
#include "settings/network_policy_settings.h"
#include "settings/optional_global_configuration.h"
#include "settings/receivers.h"
#include "settings/user_overrides.h"
#include "settings_manager/final_overrides.h"
#include "settings_manager/layer_update.h"

namespace settings_manager {

// The layers of the settings, the weakest first, and the merged configuration. One task owns them.
struct ConfigHolder {
  settings::OptionalGlobalConfiguration defaults;
  settings::NetworkDefaults api_defaults;
  settings::NetworkPolicySettings registration_defaults;  // at most a gateway_id
  settings::UserOverrides user_overrides;
  settings::NetworkPolicySettings network_policy;
  settings::ConsumerOverrides consumer_overrides;
  managed_policy::LocalPolicySettings local_policy;
  FinalOverrides final_overrides;

  // The configuration as the last refresh() has merged it.
  settings::OptionalGlobalConfiguration merged;
  settings::Sources source_map;

  void refresh();

  // When an organisation has come into force, drops what the user has set before and its users may
  // not set. True when the files of the user's layers have to be written, and all merged anew.
  bool restrict_to_organization();

  // Whether a policy keeps the device switched on, with no override or emergency in its way.
  bool is_locked_on() const;
  // A device that a policy keeps on stays on when the policy no longer does, until its user
  // switches it off. So the lock also sets the user's own switch. True when the user's file has to
  // be written, and all merged anew.
  bool switch_on_with_lock();

  // A policy that lets the device leave its organisation cannot tie it to that, and its gateway_id
  // is then only a default, which the user may change.
  void set_network_layer(std::optional<settings::NetworkPolicySettings> policy);

  // The result of an update, and the files to write. A file is written even if nothing has changed,
  // because the last write may have failed.
  struct Change {
    MutateResult result = MutateResult::Applied;
    bool user_overrides = false;
    bool consumer_overrides = false;
    bool final_overrides = false;
  };
  Change apply(LayerUpdate update);
};

}  // namespace settings_manager
