/*
 * Moves secrets into and out of the slot that the storage keeps for an organisation. All three
 * functions find it from the registration passed in, and without an organisation there is none.
 */
#include "actor_configuration/parking.h"

#include "actor_configuration/active_registration.h"
#include "events/log.h"
#include "vayl_storage/accounts.h"

namespace actor_configuration {

using vayl_storage::RegistrationStorage;

// False means that the save failed. A registration that has no slot gives true, so it does not
// hold up the caller.
Task<bool> park(RegistrationStorage storage, SharedRegistration registration) {
  auto organization = registration->config.organization();
  auto kind = vayl_storage::kind_of(*registration);
  // The store has no place for these.
  if (!organization || kind == vayl_storage::RegistrationKind::MultiUser) co_return true;
  auto saved = co_await storage.save_reg_secrets_to_org(*organization, kind);
  if (saved) {
    LOG_INFO("Completed saving secrets for current org: {}", *organization);
  } else {
    LOG_ERROR("Failed to save secrets for current org: {}", *organization)
        .with("err", saved.error());
  }
  co_return saved.has_value();
}

// Also false when the listing of the slots fails.
Task<bool> is_slot_taken(RegistrationStorage storage, SharedRegistration registration) {
  auto organization = registration->config.organization();
  if (!organization) co_return false;
  auto users = co_await storage.enumerate_orgs_from_cache();
  vayl_storage::User user{vayl_storage::user_for_registration(*registration)};
  co_return users && (*users)[user].cached_orgs.contains(*organization);
}

Task<> clear_slot(RegistrationStorage storage, SharedRegistration active) {
  auto organization = active->config.organization();
  if (!organization) co_return;
  auto user = vayl_storage::user_for_registration(*active);
  auto parked = co_await storage.get_reg_secrets_for_org_and_user(*organization, user);
  if (!parked) co_return;
  co_await storage.pop_reg_secrets(*organization, user,
                                   vayl_storage::RegistrationCacheType::Cached);
  // If both share one hardware key, deleting it would take it from the active registration too.
  if (hardware_key_of(*parked) != hardware_key_of(active->secrets))
    storage.issue_tpm_deletion_from_secrets(*parked);
}

}  // namespace actor_configuration
