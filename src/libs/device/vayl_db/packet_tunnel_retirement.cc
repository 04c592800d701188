/*
 * Retirement is the presence of one row with the fixed id 'current': recording writes it, clearing
 * deletes it, and is_retired asks only whether it is there, not what time it holds.
 */
#include "vayl_db/packet_tunnel_retirement.h"

#include "error/try.h"

namespace vayl_db::packet_tunnel_retirement {

error::Result<bool> is_retired(Connection& database) {
  return !TRY(database.query("SELECT 1 FROM packet_tunnel_retirement WHERE id = 'current'"))
              .empty();
}

// Recording again keeps the one row and replaces its time.
error::Result<> record_retired(Connection& database, std::int64_t retired_at) {
  return database.execute(
      "INSERT INTO packet_tunnel_retirement (id, retired_at) VALUES ('current', ?1) "
      "ON CONFLICT(id) DO UPDATE SET retired_at = excluded.retired_at",
      {retired_at});
}

error::Result<> clear(Connection& database) {
  return database.execute("DELETE FROM packet_tunnel_retirement WHERE id = 'current'");
}

}  // namespace vayl_db::packet_tunnel_retirement
