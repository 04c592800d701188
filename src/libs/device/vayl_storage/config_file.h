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

}  // namespace vayl_storage
