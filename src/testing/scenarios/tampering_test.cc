// Other programs undo what the daemon has set up.

#include "scenarios/protected.h"

namespace scenarios {
namespace {

using Tampering = Protected;
TELL_WITH(Tampering, any_protocol());

// The daemon guards only the resolvers that it has written itself, not the extension's.
using TamperingWithDns = Protected;
TELL_WITH(TamperingWithDns, (std::vector<Carrier>{{"h3", "daemon"}}));

TEST_P(TamperingWithDns, AnOverwrittenResolverIsTakenBack) {
  enrol_connect_and_watch();
  bed({"overwrite-resolver", "9.9.9.9"});
  mac.wait_for_log("Reapplying DNS settings");
  bed::wait_until("the daemon's resolver", [&] {
    return mac.run({"cat", "/etc/resolv.conf"}).output.contains("nameserver 127.0.2.2");
  });
  EXPECT_EQ(way(), "tunnel");
}

// The routes protect meanwhile, but only those who follow them.
TEST_P(Tampering, AFlushedFilterIsLoadedAgainWithinHalfAMinute) {
  enrol_connect_and_watch();
  const std::string protecting = mac.network_state();
  bed::wait_until("a way past the tunnel", [&] {
    mac.run({"nft", "flush", "ruleset"});  // again, if the daemon has just looked
    return can_bypass();
  });
  bed::wait_until("the filter", [&] { return mac.network_state() == protecting; });
  EXPECT_FALSE(can_bypass());
  EXPECT_EQ(way(), "tunnel");
}

}  // namespace
}  // namespace scenarios
