#include "actor_reauth/reauth_state.h"

#include <fmt/format.h>

#include "text/enum_table.h"

namespace actor_reauth {

using vayl_ipc::IpcStatus;

namespace {
constexpr auto time_for_tokens = std::chrono::seconds(90);
}

std::string_view to_text(SsoCompletionError error) {
  constexpr text::EnumTable<SsoCompletionError> names{{"NotPending", "Expired", "MismatchedId"}};
  return names[error];
}

std::expected<uuid::Uuid, IpcStatus> ReauthState::register_start() {
  if (phase_ != Phase::Idle) return std::unexpected(IpcStatus::SsoTokenAlreadyInProgress);
  if (!identity_.registration_id) return std::unexpected(IpcStatus::MissingRegistration);
  if (!identity_.provider) return std::unexpected(IpcStatus::SsoNotConfigured);
  phase_ = Phase::Pending;
  id_ = uuid::Uuid::random();
  expires_at_ = async::after(time_for_tokens);
  return id_;
}

std::expected<void, SsoCompletionError> ReauthState::complete(const uuid::Uuid& id) {
  if (phase_ != Phase::Pending) return std::unexpected(SsoCompletionError::NotPending);
  if (has_expired()) return std::unexpected(SsoCompletionError::Expired);
  if (id != id_) return std::unexpected(SsoCompletionError::MismatchedId);
  abort();
  return {};
}

void ReauthState::begin_submission(const uuid::Uuid& id) {
  phase_ = Phase::Submitting;
  id_ = id;
}

std::expected<void, SsoCompletionError> ReauthState::end_submission(const uuid::Uuid& id) {
  if (phase_ != Phase::Submitting) return std::unexpected(SsoCompletionError::NotPending);
  if (id != id_) return std::unexpected(SsoCompletionError::MismatchedId);
  abort();
  return {};
}

void ReauthState::abort() {
  phase_ = Phase::Idle;
  expires_at_ = async::never;
}

std::optional<uuid::Uuid> ReauthState::change_identity(SsoIdentity identity) {
  if (identity_ == identity) return std::nullopt;
  identity_ = std::move(identity);
  auto ended = active_request();
  abort();
  return ended;
}

std::optional<uuid::Uuid> ReauthState::active_request() const {
  if (phase_ == Phase::Idle) return std::nullopt;
  return id_;
}

std::string ReauthState::to_debug() const {
  constexpr text::EnumTable<Phase> names{{"Idle", "Pending", "Submitting"}};
  std::string text =
      fmt::format("{} {{ registration_id: {}, provider: {}", names[phase_],
                  identity_.registration_id ? identity_.registration_id->to_text() : "None",
                  identity_.provider ? "Entra" : "None");
  if (phase_ != Phase::Idle) text += ", id: " + id_.to_text();
  if (phase_ == Phase::Pending) {
    text += fmt::format(
        ", expires_in_secs: {}",
        std::chrono::duration_cast<std::chrono::seconds>(expires_at_ - async::now()).count());
  }
  return text + " }";
}

}  // namespace actor_reauth
