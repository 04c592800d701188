#pragma once

#include <string>
#include <string_view>

#include "async/cancellation.h"
#include "async/channel.h"
#include "async/time.h"

namespace supervision {

using SelectArmWatcherGuard = async::CancelGuard;

// Logs when a handler holds up its run loop: once at each deadline until the handler returns. `arm`
// names the handler's arm of the select. Belongs to one loop, and its task ends with it.
class SelectArmWatcher {
 public:
  static SelectArmWatcher start(std::string name, async::Duration deadline);

  // Called first in a handler, which keeps the guard to its end.
  SelectArmWatcherGuard in_branch(std::string_view arm) const;

 private:
  struct ArmContext {
    std::string arm;
    async::Instant start;
    async::CancellationToken finished;
    bool is_muted;  // in the log, as its handler is
  };

  explicit SelectArmWatcher(async::UnboundedSender<ArmContext> arms) : arms_(std::move(arms)) {}
  static async::Task<> run(std::string name, async::Duration deadline,
                           async::Receiver<ArmContext> arms);

  async::UnboundedSender<ArmContext> arms_;
};

}  // namespace supervision
