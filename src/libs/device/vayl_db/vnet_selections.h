// The virtual network that the user has chosen for each registration. Ids are compared as texts.

#pragma once

#include "vayl_db/connection.h"

namespace vayl_db::vnet_selections {

error::Result<std::optional<std::string>> get(Connection& database,
                                              const std::string& registration_id);
error::Result<> set(Connection& database, const std::string& registration_id,
                    const std::string& vnet_id);
error::Result<> remove(Connection& database, const std::string& registration_id);

}  // namespace vayl_db::vnet_selections
