// The messages to the task that owns the settings.

#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "async/channel.h"
#include "async/oneshot.h"
#include "async/task.h"
#include "managed_policy/local_policy_settings.h"
#include "settings/emergency_disconnect.h"
#include "settings/end_time.h"
#include "settings/local_network.h"
#include "settings/network_defaults.h"
#include "settings/network_policy_settings.h"
#include "settings/operation_mode.h"
#include "settings_manager/mutator.h"
#include "settings_manager/restart_limit.h"

namespace settings_manager {

namespace update {

// Forgets the network policy, the user's preferences, the consumer settings and all overrides.
struct Reset {};
struct ResetFinalOverrides {};
// Ends the overrides whose time has passed without waiting for their timers, which may be late
// after a sleep.
struct EndExpiredOverrides {};
struct LocalPolicy {
  std::optional<managed_policy::LocalPolicySettings> value;
};
struct NetworkPolicy {
  std::optional<settings::NetworkPolicySettings> value;
};
struct UserOverrides {
  UserMutator mutator;
};
struct ConsumerOverrides {
  ConsumerMutator mutator;
};
// Older versions kept the operation mode among the preferences: the consumer settings get it,
// unless they have one.
struct BuildConsumerOverrides {};
struct NetworkDefaults {
  settings::NetworkDefaults value;
};
// Starts the administrator's override for a duration, or ends it if there is none.
struct SuppressPolicy {
  std::optional<std::chrono::nanoseconds> value;
};
struct Pause {
  settings::EndTime value;
};
struct OperationModeOverride {
  std::optional<settings::OperationMode> value;
};
struct LanAccessOverride {
  settings::LanAllowType value;
};
struct EmergencyDisconnect {
  settings::EmergencyDisconnectUpdate value;
};
struct DohMssClampOverride {
  std::optional<bool> value;
};

}  // namespace update

// The names of the alternatives stand in layer_update.cc, in the same order.
using LayerUpdate =
    std::variant<update::Reset, update::ResetFinalOverrides, update::EndExpiredOverrides,
                 update::LocalPolicy, update::NetworkPolicy, update::UserOverrides,
                 update::ConsumerOverrides, update::BuildConsumerOverrides, update::NetworkDefaults,
                 update::SuppressPolicy, update::Pause, update::OperationModeOverride,
                 update::LanAccessOverride, update::EmergencyDisconnect,
                 update::DohMssClampOverride>;

// For logs, without secrets: Pause(Indefinitely), UserOverrides(<mutator>).
std::string debug_text(const LayerUpdate& update);

struct LayerUpdateTransaction {
  LayerUpdate update;
  std::optional<async::OneshotSender<MutateResult>> reply = {};
  std::shared_ptr<RestartLimit> limit = {};  // null for whoever has none
};

// The queue of the task, which ends when the last sender is dropped. The task's own timers and
// watchers hold a sender only while they send.
using LayerSender = std::shared_ptr<const async::Sender<LayerUpdateTransaction>>;

// Completes when the change has been published, or the restart_limit in force has refused it, which
// is Unanswered.
async::Task<Answer> send_and_await_update(LayerSender layers, LayerUpdate update);

}  // namespace settings_manager
