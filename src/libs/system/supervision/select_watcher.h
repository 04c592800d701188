#pragma once

#include <string>
#include <string_view>

#include "async/cancellation.h"
#include "async/channel.h"
#include "async/time.h"

namespace supervision {

using SelectArmWatcherGuard = async::CancelGuard;

// Logs when a run loop is held up: an arm of its select whose handler runs past the deadline is
// reported once a deadline until it returns. Belongs to one loop. Its task ends with it.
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
