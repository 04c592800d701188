/*
 * Opens the registration's hardware key, again each minute while that fails, and ends the
 * registration after five minutes of unbroken loss. follow() chooses the key and makes a check
 * due; check() sets the time of the next one itself.
 */
#include "actor_configuration/lost_key.h"

#include "child_process/user_session.h"
#include "events/log.h"
#include "tpm/store.h"

namespace actor_configuration {

using namespace std::chrono_literals;

namespace {

constexpr auto patience = 5min;
constexpr auto between_checks = 1min;

bool is_lost(const tpm::Result<tpm::OpenedKey>& opened) {
  using enum tpm::TpmError::Kind;
  return !opened && (opened.error().kind == CorruptKey || opened.error().kind == NotFound);
}

}  // namespace

void LostKey::follow() {
  auto active = state_.any_registration();
  auto key = active ? hardware_key_of(active->secrets) : std::nullopt;
  // Calls for the same key change nothing, so other changes to the registration do not restart the
  // count.
  if (key == followed_) return;
  followed_ = std::move(key);
  failing_since_.reset();
  next_check_ = followed_ ? async::now() : async::never;
}

Task<> LostKey::check() {
  // Stays so if the key opens: one success ends the checks until follow() sees another key.
  next_check_ = async::never;
  auto active = state_.any_registration();
  if (!active || !followed_) co_return;
  auto opened = co_await tpm::TpmStore().open_key(*followed_);
  if (opened) co_return;

  next_check_ = async::after(between_checks);
  const bool is_logged_in =
      child_process::current_console_user().value_or(std::nullopt).has_value();
  if (!is_lost(opened) || !is_logged_in || state_.is_frozen) {
    // Another kind of error, no logged-in user or a freeze starts the five minutes afresh.
    failing_since_.reset();
  } else if (!failing_since_) {
    LOG_WARN("The registration's hardware key cannot be used").with("err", opened.error());
    failing_since_ = async::now();
  } else if (async::now() - *failing_since_ >= patience) {
    LOG_ERROR("Ending the registration, as this Mac does not have its hardware key")
        .with("registration_id", active->secrets.registration_id)
        .with("err", opened.error());
    co_await active_.handle_invalidated(
        active->secrets, active->config.config_name(),
        registration::RegistrationInvalidatedReason::PersistenceMismatch);
  }
}

}  // namespace actor_configuration
