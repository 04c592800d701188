/*
 * Describes how the registration's configuration is stored, read and compared, and says when it
 * has to be fetched again. Accounts and policies that cannot be read as they stand get a second,
 * more lenient reading. Fields marked as not compared do not make two configurations differ, so
 * Registration's equality ignores them as well.
 */
#include "registration/registration_config.h"

#include "async/time.h"
#include "record/describe.h"
#include "registration/later_account.h"

namespace registration {

// Both the next refresh time and the limit for times too far ahead derive from it.
constexpr std::chrono::days refresh_period{1};

DESCRIBE_RECORD(VaylConnectorConfig) {
  record.field("additional_interface_ips", additional_interface_ips).or_default();
  record.field("nat_mode", nat_mode).or_default();
  record.field("routes", routes).or_default();
}

DESCRIBE_RECORD(EntraProperties) {
  record.field("tenant_id", tenant_id);
  record.field("client_id", client_id);
  record.field("scopes", scopes).or_default();
}

DESCRIBE_RECORD(RegistrationConfig) {
  record.field("own_public_key", own_public_key).not_compared();
  record.field("registration_id", registration_id).not_compared();
  record.field("time_created", time_created).not_compared();
  record.field("interface", interface);
  record.field("endpoints", endpoints);
  record.field("public_key", public_key);
  // Account types, management states and roles that are unknown here are mapped to known ones, so
  // they do not cost the whole registration.
  record.field("account", account).or_from(account_of_later_version);
  record.field("policy", policy).or_from(settings::readable_part);
  record.field("virtual_networks", virtual_networks).omit_unset().not_compared();
  record.field("uninstall_protection_account_pubkey", uninstall_protection_account_pubkey)
      .omit_unset();
  // Left out of comparison, since a fetch that moves only this time brings no other registration.
  record.field("valid_until", valid_until).or_default().not_compared();
  record.field("alternate_networks", alternate_networks);
  record.field("dex_tests", dex_tests).not_compared();
  record.field("install_root_ca", install_root_ca).not_compared();
  record.field("config_name", stored_config_name).omit_unset().not_compared();
  record.field("tunnel_key_data", tunnel_key_data).or_default();
  record.field("device_identifiers", device_identifiers).or_default().not_compared();
  record.field("connector_config", connector_config).omit_unset();
  record.field("entra_properties", entra_properties).omit_unset();
}

// A time too far ahead comes from a clock that was ahead then and has been set right.
bool RegistrationConfig::needs_refresh() const {
  const auto now = async::wall_now();
  // A partial policy asks for a refresh whatever the time. Otherwise valid_until may lie from now
  // to two days ahead: a time set by a clock three days fast is four days ahead and is refused,
  // while the usual one day passes.
  return (policy && policy->is_partial) || valid_until < timing::DateTime(now) ||
         valid_until > timing::DateTime(now + 2 * refresh_period);
}

timing::DateTime RegistrationConfig::get_next_refresh_time() {
  return async::wall_now() + refresh_period;
}

// Derived from the account at each call, so it cannot disagree with it; an account without an
// organisation gives nullopt.
std::optional<settings::Organization> RegistrationConfig::organization() const {
  auto name = account.organization();
  return name ? std::optional(settings::Organization::from_form(*name)) : std::nullopt;
}

// The stored name counts only for an account with an organisation. Code that reads
// stored_config_name directly, as Registration::to_text does, bypasses this condition.
std::optional<settings::Config> RegistrationConfig::config_name() const {
  return account.organization() ? stored_config_name : std::nullopt;
}

}  // namespace registration
