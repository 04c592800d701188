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

// Some networks know no public names, inspect TLS or bar the hosts; in the end all of them may be
// down. The edge is reached by its address.
TEST_P(Outage, TheEdgeIsGoneWhereNoCheckOfTheNetworkSucceeds) {
  enrol_connect_and_watch();
  from_now_on(Terms::searching);
  for (const char* prober :
       {"192.0.2.31", "192.0.2.32", "192.0.2.33", "2001:db8:31::1", "2001:db8:32::1"})
    bed({"block", prober});
  bed({"edge", "stop"});
  wait_for_status("Failed to perform happy eyeballs");
  mac.wait_for_log("CaptivePortalDetectionFailed");

  bed({"edge", "start"});
  wait_for_protection();
}

}  // namespace
}  // namespace scenarios
