/*
 * Remembers in one JSON file which organisations each user has registrations for, which one is
 * active, who the active user is, and a device id for each organisation. Nothing is kept in memory
 * between calls: a change reads the whole file, alters the copy and writes all of it back.
 * file_lock is held from the read to the write, so that threads of this process do not overwrite
 * each other's changes. Adding can start from nothing, while the other changes fail if the file
 * cannot be read.
 */
#include "vayl_storage/cache.h"

#include <mutex>

#include "error/try.h"
#include "events/log.h"
#include "fs/atomic_write.h"
#include "fs/file.h"
#include "paths/paths.h"
#include "record/describe.h"
#include "text/quote.h"
#include "vayl_storage/secret_data.h"

namespace vayl_storage {

using settings::Organization;

std::string User::to_debug() const { return "User { name: " + text::quoted(name) + " }"; }

DESCRIBE_RECORD(UserRegistrations) {
  record.field("cached_orgs", cached_orgs);
  record.field("active_org", active_org);
}

DESCRIBE_ENUMERATION(RegistrationCacheType) {
  enumeration.value<RegistrationCacheType::Active>("Active");
  enumeration.value<RegistrationCacheType::Cached>("Cached");
}

namespace cache {

namespace {

constexpr const char* target = "vayl_storage::registration::cache";

// Hold this when calling read_locked or write_locked. It is not recursive, so a function that
// holds it must not call read().
std::mutex file_lock;

struct RegistrationCache {
  RegistrationsByUser user_registrations;
  std::optional<User> active_user;
  std::map<Organization, identifiers::PhysicalDeviceId> org_device_ids;
  RECORD(RegistrationCache);

  // Unlike operator[], this adds no entry for an unknown user, so a removal does not create one.
  // The pointer goes into the map of this object.
  UserRegistrations* find(const User& user) {
    auto found = user_registrations.find(user);
    return found == user_registrations.end() ? nullptr : &found->second;
  }
};

// These names are the file format; from_json must find them again in files already written.
DESCRIBE_RECORD(RegistrationCache) {
  record.field("user_registrations", user_registrations);
  record.field("active_user", active_user);
  record.field("org_device_ids", org_device_ids);
}

error::IoResult<> write_locked(const RegistrationCache& cache) {
  return fs::atomic_write_with(paths::reg_cache_path(),
                               record::to_json(cache, json::Layout::pretty),
                               {.world_readable = true});
}

// Reading may also write, when it converts an old file, so even plain readers need the lock.
// Contents that fit neither format are reported as not_found, like a missing file.
error::IoResult<RegistrationCache> read_locked() {
  auto text = TRY(fs::read_to_string_nofollow(paths::reg_cache_path()));
  auto current = record::from_json<RegistrationCache>(text);
  if (current) return *std::move(current);

  // Earlier versions kept nothing but a list of organisations.
  auto organizations = record::from_json<std::set<Organization>>(text);
  if (!organizations) {
    LOG_INFO_TO(target, "Error reading reg cache file").with("e", current.error());
    return std::unexpected(error::IoError(error::IoKind::not_found, current.error()));
  }
  RegistrationCache converted;
  // The old list names no user, so its organisations all go to the system account as cached ones:
  // [a, b] becomes cached_orgs {a, b} with no active organisation.
  converted.user_registrations[User{system_account}].cached_orgs = *std::move(organizations);
  // A failed rewrite only costs time: the caller still gets the converted cache, and the next read
  // converts the file again.
  if (auto written = write_locked(converted); !written) {
    LOG_WARN_TO(target, "Failed to update legacy registration cache").with("err", written.error());
  }
  return converted;
}

error::IoResult<RegistrationCache> read() {
  std::lock_guard lock(file_lock);
  return read_locked();
}

}  // namespace

error::IoResult<> add_to_cache(const std::string& user, const Organization& organization,
                               RegistrationCacheType slot) {
  std::lock_guard lock(file_lock);
  // A missing file counts as an empty cache, so the first addition creates it.
  auto cache = read_locked().value_or(RegistrationCache());
  LOG_INFO_TO(target, "Cache prior to addition {}", cache);
  auto& registrations = cache.user_registrations[User{user}];
  if (slot == RegistrationCacheType::Cached) {
    registrations.cached_orgs.insert(organization);
  } else {
    // With {a, b} cached, making a active leaves {b}. An organisation that was active before is
    // replaced, not moved to cached_orgs; the caller has to add it there.
    cache.active_user = User{user};
    registrations.active_org = organization;
    registrations.cached_orgs.erase(organization);
  }
  LOG_INFO_TO(target, "Cache post addition {}", cache);
  return write_locked(cache);
}

error::IoResult<> remove_from_cache(const std::string& user, const Organization& organization,
                                    RegistrationCacheType slot) {
  std::lock_guard lock(file_lock);
  auto cache = TRY(read_locked());
  LOG_INFO_TO(target, "Cache prior to removal {}", cache);
  auto* registrations = cache.find(User{user});
  if (slot == RegistrationCacheType::Cached) {
    if (registrations) registrations->cached_orgs.erase(organization);
  } else {
    if (cache.active_user == User{user}) cache.active_user.reset();
    // Compared first, so that removing an organisation does not clear another one that has become
    // active since.
    if (registrations && registrations->active_org == organization) {
      registrations->active_org.reset();
    }
  }
  LOG_INFO_TO(target, "Cache post removal {}", cache);
  return write_locked(cache);
}

// For callers that do not name the organisation. The cached ones stay.
error::IoResult<> remove_user_active_registration(const std::string& user) {
  std::lock_guard lock(file_lock);
  auto cache = TRY(read_locked());
  if (cache.active_user == User{user}) cache.active_user.reset();
  if (auto* registrations = cache.find(User{user})) registrations->active_org.reset();
  return write_locked(cache);
}

// Ids belong to the organisation and not to a user, and the removals above leave them in place.
error::IoResult<> set_physical_device_id(const Organization& organization,
                                         identifiers::PhysicalDeviceId id) {
  std::lock_guard lock(file_lock);
  auto cache = TRY(read_locked());
  cache.org_device_ids[organization] = id;
  return write_locked(cache);
}

// A cache that cannot be read looks the same as one without an id.
std::optional<identifiers::PhysicalDeviceId> get_physical_device_id(
    const Organization& organization) {
  auto ids = read().value_or(RegistrationCache()).org_device_ids;
  auto found = ids.find(organization);
  if (found == ids.end()) return std::nullopt;
  return found->second;
}

std::optional<User> get_active_user_from_cache() {
  return read().value_or(RegistrationCache()).active_user;
}

// Passes a read error on, unlike the two getters above, so the caller can tell it from an empty
// cache.
error::IoResult<RegistrationsByUser> enumerate_orgs_from_cache() {
  return TRY(read()).user_registrations;
}

}  // namespace cache
}  // namespace vayl_storage
