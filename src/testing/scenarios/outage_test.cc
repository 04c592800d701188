// A connected Mac is without the edge for a while.

#include "scenarios/protected.h"

namespace scenarios {
namespace {

using Outage = Protected;
TELL_WITH(Outage, for_consumers_too(any_protocol()));

TEST_P(Outage, TheMacSleepsAndWakes) {
  enrol_connect_and_watch();
  from_now_on(Terms::searching);
  bed({"sleep"});
  wait_for_status("No Network");
  bed({"wake"});
  wait_for_protection();

  from_now_on(Terms::tunnel_is_up);
  EXPECT_FALSE(can_bypass());
}

TEST_P(Outage, TheEdgeIsGoneAndTheStatusSaysSo) {
  enrol_connect_and_watch();
  from_now_on(Terms::searching);
  bed({"edge", "stop"});
  // The attempts of consumers have no end.
  const bool gives_up = GetParam().organization != "consumer";
  wait_for_status(gives_up ? "Unable to connect" : "Performing happy eyeballs");

  bed({"edge", "start"});
  wait_for_protection();
  from_now_on(Terms::tunnel_is_up);
  EXPECT_FALSE(can_bypass());
}

}  // namespace
}  // namespace scenarios
