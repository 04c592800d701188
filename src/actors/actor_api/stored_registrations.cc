/*
 * Walks through the users that storage lists and reads the secrets of each cached organisation and
 * of the active one to get their ids; the set absorbs duplicates.
 */
#include "actor_api/stored_registrations.h"

#include "events/log.h"
#include "vayl_storage/registration_storage.h"

namespace actor_api {

async::Task<RegistrationIds> get_all_cached_registration_ids() {
  RegistrationIds ids;
  auto warn = [](const auto& error) {
    LOG_WARN("Failed to get cached registration ids").with("e", error);
  };
  auto add = [&](const vayl_storage::Result<registration::RegistrationSecrets>& secrets) {
    if (!secrets) return warn(secrets.error());
    ids.insert(secrets->registration_id);
  };

  const vayl_storage::RegistrationStorage storage;
  auto users = co_await storage.enumerate_orgs_from_cache();
  // Without the list there is nothing to look up, so the caller gets an empty set and no error.
  if (!users) {
    warn(users.error());
    co_return ids;
  }
  for (const auto& [user, registrations] : *users) {
    for (const auto& organization : registrations.cached_orgs)
      add(co_await storage.get_reg_secrets_for_org_and_user(organization, user.name));
    if (registrations.active_org) add(co_await storage.get_reg_secrets_for_user(user.name));
  }
  co_return ids;
}

}  // namespace actor_api
