/*
 * Names updates for the logs and carries them to the task that owns the settings. Each request
 * travels with a oneshot sender and the restart limit in force, if there is one; the caller then
 * waits on the other end. A closed queue and a reply dropped without a result both come back as
 * Unanswered.
 */
#include "settings_manager/layer_update.h"

#include "record/describe.h"

namespace settings_manager {

DESCRIBE_ENUMERATION(MutateResult) {
  enumeration.value<MutateResult::Applied>("Applied");
  enumeration.value<MutateResult::NotFound>("NotFound");
  enumeration.value<MutateResult::AlreadyExists>("AlreadyExists");
}

std::string debug_text(const LayerUpdate& update) {
  constexpr std::array names = {
      "Reset",
      "ResetFinalOverrides",
      "EndExpiredOverrides",
      "LocalPolicy",
      "NetworkPolicy",
      "UserOverrides",
      "ConsumerOverrides",
      "BuildConsumerOverrides",
      "NetworkDefaults",
      "SuppressPolicy",
      "Pause",
      "OperationModeOverride",
      "LanAccessOverride",
      "EmergencyDisconnect",
      "DohMssClampOverride",
  };
  // Compares only the count: a missing name fails to compile, but two names in the wrong order do
  // not.
  static_assert(names.size() == std::variant_size_v<LayerUpdate>);
  std::string text(names[update.index()]);
  std::visit(
      [&](const auto& content) {
        if constexpr (requires { content.mutator; }) text += "(<mutator>)";
        // A value's own to_debug() takes precedence over record::to_debug. Alternatives without a
        // value, such as Reset, stay a bare name.
        if constexpr (requires { content.value.to_debug(); }) {
          text += "(" + content.value.to_debug() + ")";
        } else if constexpr (requires { content.value; }) {
          text += "(" + record::to_debug(content.value) + ")";
        }
      },
      update);
  return text;
}

async::Task<Answer> send_and_await_update(LayerSender layers, LayerUpdate update) {
  auto [sender, reply] = async::oneshot<MutateResult>();
  const auto* limit = restart_limit.get();
  if (!co_await layers->send({std::move(update), std::move(sender), limit ? *limit : nullptr})) {
    co_return std::unexpected(Unanswered());
  }
  auto result = co_await reply.receive();
  if (!result) co_return std::unexpected(Unanswered());
  co_return *result;
}

}  // namespace settings_manager
