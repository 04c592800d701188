// An ordinary user of the Mac means harm.

#include "platform/paths.h"
#include "scenarios/product.h"

namespace scenarios {
namespace {

using testing::HasSubstr;
using testing::Not;

class HostileUser : public Product {
 protected:
  std::string as_nobody(const bed::Words& words) {
    const bed::Outcome outcome = mac.run_cli_as_nobody(words);
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    return outcome.output;
  }
};

TEST_F(HostileUser, CannotKeepTheDaemonFromStarting) {
  const std::string socket = platform::resolve("/tmp/vayl_service");
  auto squatter = mac.start(
      {"--nobody", "perl", "-e", "while (1) { mkdir $ARGV[0]; mkdir \"$ARGV[0]/full\" }", socket});
  bed::wait_until("the squatter", [&] { return mac.run({"test", "-d", socket}).status == 0; });
  for (int starts = 0; starts < 3; ++starts) {
    start();
    mac.stop_daemon();
    mac.run({"rm", socket});
  }
}

TEST_F(HostileUser, KeepsNoChoiceThatTheOrganisationDoesNotLeaveToUsers) {
  start();
  as_nobody({"tunnel", "ip", "add", "203.0.113.7"});
  as_nobody({"dns", "fallback", "add", "leak.example"});
  as_nobody({"connect"});
  EXPECT_THAT(mac.cli({"settings"}), HasSubstr("203.0.113.7"));

  mac.write_managed_policy("<key>organization</key><string>acme</string>");
  mac.wait_for_log("Dropping settings that are not the user's to make");
  mac.cli({"registration", "token", bed.sign_in_url()});
  const std::string settings = mac.cli({"settings"});
  EXPECT_THAT(settings, Not(HasSubstr("203.0.113.7")));
  EXPECT_THAT(settings, Not(HasSubstr("leak.example")));
}

TEST_F(HostileUser, GivesRootsTerminalNoOrders) {
  start();
  as_nobody({"trusted", "ssid", "add", "\x1b]0;owned\a"});
  EXPECT_THAT(mac.cli({"settings"}), HasSubstr("owned"));
  EXPECT_THAT(mac.cli({"settings"}), Not(HasSubstr("\x1b")));
}

}  // namespace
}  // namespace scenarios
