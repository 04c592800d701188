// The file of the active registration's config. These functions block.
//
// The file is JSON with a checksum as its last member, because a damaged byte could otherwise name
// another registration or organisation, and cost the device its enrolment. Files of earlier
// versions have none and are read as they are.

#pragma once

#include "registration/registration_config.h"
#include "vayl_storage/storage_error.h"

namespace vayl_storage {

// Fails with ConfigFileMissing, also for a file that cannot be opened, or with ConfigFileCorrupted.
Result<registration::RegistrationConfig> read_config_file();
Result<> write_config_file(const registration::RegistrationConfig& config);

// ---- Deleting a registration whose secrets the keychain does not give ----

// Puts the file aside as a mark, by which slots::load() later knows that the secrets are those of a
// deleted registration. If the file is lost, the mark holds for any.
Result<> mark_unread_as_deleted();
bool has_deletion_mark();
bool is_marked_as_deleted(const identifiers::RegistrationId& id);
void remove_deletion_mark();

}  // namespace vayl_storage
