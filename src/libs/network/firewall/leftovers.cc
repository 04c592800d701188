#include "firewall/leftovers.h"

#include "error/try.h"
#include "firewall/ruleset.h"

namespace firewall {

packet_filter::Result<> remove_leftover_rules() {
  auto control = TRY(packet_filter::open());
  // Removing an anchor that does not exist fails like any other failure, so it is made sure to
  // exist.
  std::ignore = control->add_anchor(anchor_name);
  TRY(control->replace_rules(anchor_name, {}));
  TRY(control->remove_anchor(anchor_name));
  return {};
}

}  // namespace firewall
