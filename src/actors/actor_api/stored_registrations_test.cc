/*
 * Stores one registration as the active one and then adds a cache entry for Ada with no secrets
 * written for it. One lookup therefore fails, and the id found by the other must still be
 * returned.
 */
#include "actor_api/stored_registrations.h"

#include "async/testing.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "vayl_storage/registration_storage.h"

namespace actor_api {
namespace {

ASYNC_TEST(StoredRegistrations, OneThatCannotBeReadHidesNoOther) {
  platform::TemporaryRoot root;
  CO_ASSERT(paths::create_data_dir());
  const identifiers::GuildRegistrationId id{{uuid::Uuid::random()}};
  registration::Registration stored;
  // Both halves get the same id, as they belong to one registration.
  stored.config.registration_id = stored.secrets.registration_id = id;
  stored.config.account = registration::VaylAccount::Team{.organization = "acme"};
  CO_ASSERT(co_await vayl_storage::RegistrationStorage().write_active(stored));
  CO_ASSERT(vayl_storage::cache::add_to_cache("Ada", stored.config.organization().value(),
                                              vayl_storage::RegistrationCacheType::Cached));

  EXPECT_EQ(co_await get_all_cached_registration_ids(), RegistrationIds{id});
}

}  // namespace
}  // namespace actor_api
