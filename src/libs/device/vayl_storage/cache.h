// The file that lists the registrations in the keychain, because the keychain itself cannot list
// them.
//
// These functions block. Any thread may call them: one lock covers each read, change and write.

#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>

#include "error/io_error.h"
#include "identifiers/identifiers.h"
#include "record/record.h"
#include "settings/organization.h"

namespace vayl_storage {

// An account of the keychain.
struct User {
  std::string name;

  const std::string& to_text() const { return name; }
  static std::expected<User, std::string> from_text(std::string_view text) {
    return User{std::string(text)};
  }
  std::string to_debug() const;
  auto operator<=>(const User&) const = default;
};

struct UserRegistrations {
  std::set<settings::Organization> cached_orgs;  // whose registrations are parked
  std::optional<settings::Organization> active_org;
  RECORD(UserRegistrations);
};

using RegistrationsByUser = std::map<User, UserRegistrations>;

enum class RegistrationCacheType : std::uint8_t { Active, Cached };  // cached: parked
ENUMERATION(RegistrationCacheType);

namespace cache {

// Replaces a file that cannot be read; the other changes fail then. An active organisation makes
// the user the active one.
error::IoResult<> add_to_cache(const std::string& user, const settings::Organization& organization,
                               RegistrationCacheType slot);
error::IoResult<> remove_from_cache(const std::string& user,
                                    const settings::Organization& organization,
                                    RegistrationCacheType slot);
error::IoResult<> remove_user_active_registration(const std::string& user);
error::IoResult<> set_physical_device_id(const settings::Organization& organization,
                                         identifiers::PhysicalDeviceId id);

std::optional<identifiers::PhysicalDeviceId> get_physical_device_id(
    const settings::Organization& organization);
std::optional<User> get_active_user_from_cache();
error::IoResult<RegistrationsByUser> enumerate_orgs_from_cache();

}  // namespace cache
}  // namespace vayl_storage
