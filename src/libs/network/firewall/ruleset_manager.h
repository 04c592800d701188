#pragma once

#include <memory>
#include <vector>

#include "async/task.h"
#include "firewall/error.h"
#include "packet_filter/control.h"

namespace firewall {

// Owns the daemon's anchor in the packet filter, whose calls it makes off the runtime's workers.
// The anchor is removed when this goes and no call is under way any more; the filter itself, which
// others use too, keeps running. An anchor that an earlier run has left stays in force until the
// first load or unload. For one task.
class RulesetManager {
 public:
  explicit RulesetManager(std::unique_ptr<packet_filter::Control> control);

  // A failure leaves the rules as they were.
  async::Task<Result<>> apply_ruleset(std::vector<packet_filter::Rule> rules);
  async::Task<> unload_ruleset();

  bool ruleset_loaded() const { return ruleset_loaded_; }

 private:
  struct Anchor;

  std::shared_ptr<Anchor> anchor_;  // shared with the call under way
  bool ruleset_loaded_ = false;
};

}  // namespace firewall
