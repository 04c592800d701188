/*
 * Derives the account name from the kind of a registration when it is stored, and when secrets are
 * read back makes their user agree with the account they came from.
 */
#include "vayl_storage/accounts.h"

#include "events/log.h"
#include "vayl_storage/secret_data.h"

namespace vayl_storage {

// The configuration is asked first, so a pre-login registration stays PreLogin even if its secrets
// carry a user.
RegistrationKind kind_of(const registration::Registration& registration) {
  auto config = registration.config.config_name();
  if (config && std::holds_alternative<settings::PreLoginConfig>(*config)) {
    return RegistrationKind::PreLogin;
  }
  return registration.secrets.user_id ? RegistrationKind::MultiUser : RegistrationKind::System;
}

std::string user_for_registration(const registration::Registration& registration) {
  auto kind = kind_of(registration);
  // Handled here because user_for_kind fails for MultiUser. For the other two kinds it has a
  // value, so the dereference below holds.
  if (kind == RegistrationKind::MultiUser) return registration.secrets.user_id->to_text();
  return *user_for_kind(kind);
}

Result<std::string> user_for_kind(RegistrationKind kind) {
  if (kind == RegistrationKind::System) return system_account;
  if (kind == RegistrationKind::PreLogin) return pre_login_account;
  return fail(StorageError::Kind::ActiveUserQuery, users::ActiveUserQueryError::NotImplemented);
}

void reconcile_user_id(registration::RegistrationSecrets& secrets, const std::string& account,
                       RegistrationKind kind) {
  auto& stored = secrets.user_id;
  if (kind != RegistrationKind::MultiUser) {
    if (!stored) return;
    LOG_ERROR_TO("sentry-message", "{} secrets unexpectedly carry user_id {}; stripping", kind,
                 stored->to_debug());
    stored.reset();
    return;
  }
  // The account decides. If its name is not a user id, `owner` is empty and the last line clears
  // the stored user as well.
  auto owner = users::UserId::from_string(account);
  if (!stored) {
    LOG_INFO_TO("vayl_storage::registration::util", "Adding user_id to registration secrets")
        .with("username", account);
  } else if (stored != owner) {
    LOG_ERROR_TO("sentry-message",
                 "Registration secret user Some({}) does not match keystore slot {}; overwriting "
                 "with the keystore-derived user (the slot we just read from)",
                 stored->to_debug(), owner ? "Some(" + owner->to_debug() + ")" : "None");
  }
  stored = owner;
}

}  // namespace vayl_storage
