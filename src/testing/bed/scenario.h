// The fixture of tests that tell a story on the test bed.
//
//   using Portal = bed::Scenario;
//
//   TEST_F(Portal, StandsInTheWayUntilItIsOpened) {
//     bed({"portal", "redirect"});
//     EXPECT_NE(mac.fetch("http://site.example"), page);
//     bed({"portal", "open"});
//     EXPECT_EQ(mac.fetch("http://site.example"), page);
//   }
//
// Stories of the whole product stand in src/testing/scenarios.

#pragma once

#include <gtest/gtest.h>

#include "bed/bed.h"
#include "bed/mac.h"
#include "bed/waiting.h"

namespace bed {

// Each test has a bed of its own; without root's rights all are skipped. A daemon that still runs
// at the end must stop well, and after a failure the end of its log and the service's requests are
// shown.
class Scenario : public testing::Test {
 protected:
  void TearDown() override;

  Bed bed;
  Mac mac{bed};
};

}  // namespace bed
