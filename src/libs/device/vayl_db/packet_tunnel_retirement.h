// Whether the packet-tunnel extension has been retired.

#pragma once

#include "vayl_db/connection.h"

namespace vayl_db::packet_tunnel_retirement {

error::Result<bool> is_retired(Connection& database);
error::Result<> record_retired(Connection& database, std::int64_t retired_at);  // Unix seconds
error::Result<> clear(Connection& database);

}  // namespace vayl_db::packet_tunnel_retirement
