#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "uuid/identifier.h"
#include "vayl_db/updater.h"

namespace vayl_updater {

// Why the service has ended. The system starts it again unless the daemon has unloaded its job.
enum class ExitReason : std::uint8_t { Shutdown, UpdateCompleted, PostInstallVersionMismatch };
std::string_view to_text(ExitReason reason);

// How the handling of one request has ended.
struct Completed {
  std::string target_version;
};
struct Cancelled {
  uuid::Uuid request_id;
};
struct Failed {
  uuid::Uuid request_id;
  vayl_db::updater::UpdateError error;
};
// Without a further status, since there is nobody whom it would tell anything.
struct Rejected {
  std::string reason;
};
// The process ends before the request is done. The next one tells how far the request has come.
struct Interrupted {};

using RequestOutcome = std::variant<Completed, Cancelled, Failed, Rejected, Interrupted>;

}  // namespace vayl_updater
