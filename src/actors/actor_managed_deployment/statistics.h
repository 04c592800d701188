#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vayl_db/updater.h"

namespace actor_managed_deployment {

// `status` is "initiated", "success", "failed" or "cancelled".
void count_deployment(std::string_view status, const std::string& target_version,
                      const std::optional<std::string>& failed_reason = {});

// How long each phase of a deployment took, and all together. The newest status comes first.
void record_durations(const std::vector<vayl_db::updater::UpdateStatusRow>& history);

}  // namespace actor_managed_deployment
