// The generic passwords of the system's keychain, each found by a service and an account, neither
// of which may be empty. Only root can read them. These functions block; any thread may call them.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/result.h"

namespace keychain {

// Creates the item or replaces its data, also where the item is damaged or does not admit this
// program. On failure it keeps what it had.
platform::Result<> set_password(std::string_view service, std::string_view account,
                                std::string_view data);

// Finding and deleting fail with std::errc::no_such_file_or_directory when there is no such item.
// The caller has to wipe the data.
platform::Result<std::string> find_password(std::string_view service, std::string_view account);
platform::Result<> delete_password(std::string_view service, std::string_view account);

// Deletes those of an account with any service, or with one of that label: an item's label is its
// service, unless somebody has changed it. That there are none is no failure.
platform::Result<> delete_generic_passwords(std::string_view account,
                                            std::optional<std::string_view> label = {});

}  // namespace keychain
