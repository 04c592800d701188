// The edge fails a connected Mac.

#include "scenarios/protected.h"

namespace scenarios {
namespace {

using EdgeTrouble = Protected;
TELL_WITH(EdgeTrouble, for_consumers_too(each_protocol()));

TEST_P(EdgeTrouble, TheMacComesBackWhenTheEdgeRestarts) {
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  bed.restart_edge();
  wait_for_protection();
  EXPECT_EQ(bed.tunnels().at(0).protocol, GetParam().protocol);
}

}  // namespace
}  // namespace scenarios
