/*
 * Keeps at most one chosen network for each registration: set replaces an earlier choice in place,
 * so no remove is needed before it, and remove returns the registration to having no choice.
 */
#include "vayl_db/vnet_selections.h"

#include "error/try.h"

namespace vayl_db::vnet_selections {

error::Result<std::optional<std::string>> get(Connection& database,
                                              const std::string& registration_id) {
  auto rows = TRY(database.query("SELECT vnet_id FROM vnet_selections WHERE registration_id = ?1",
                                 {registration_id}));
  // No row and a row with a NULL vnet_id look the same to the caller; only a failed query is an
  // error.
  if (rows.empty()) return std::nullopt;
  return rows.front().optional_text("vnet_id");
}

error::Result<> set(Connection& database, const std::string& registration_id,
                    const std::string& vnet_id) {
  return database.execute(
      "INSERT INTO vnet_selections (registration_id, vnet_id) VALUES (?1, ?2) "
      "ON CONFLICT(registration_id) DO UPDATE SET vnet_id = excluded.vnet_id",
      {registration_id, vnet_id});
}

error::Result<> remove(Connection& database, const std::string& registration_id) {
  return database.execute("DELETE FROM vnet_selections WHERE registration_id = ?1",
                          {registration_id});
}

}  // namespace vayl_db::vnet_selections
