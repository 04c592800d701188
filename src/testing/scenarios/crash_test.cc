// The daemon is killed, and the system starts it again.

#include "platform/paths.h"
#include "scenarios/protected.h"

namespace scenarios {
namespace {

class Crash : public Protected {
 protected:
  void disconnect_and_expect(const std::string& state) {
    stop_watching();
    switch_off();
    EXPECT_EQ(mac.network_state(), state);
  }
};
TELL_WITH(Crash, for_consumers_too(any_protocol()));

TEST_P(Crash, WhileConnectedLeavesTheMacClosedUntilTheNextStartConnects) {
  const std::string before = mac.network_state();
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  mac.stop_daemon(SIGKILL);
  EXPECT_FALSE(can_bypass());

  mac.start_daemon();
  wait_for_protection();
  disconnect_and_expect(before);
}

TEST_P(Crash, WhileConnectingDoesSoToo) {
  const std::string before = mac.network_state();
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  bed({"script", "tunnel", "--delay", "1m", "--times", "0"});
  const std::size_t old_log = mac.daemon_log().size();
  ask(request::Reconnect{});
  wait_for_status("Connecting");
  // At first the daemon looks for a login page, for which a consumer's filter is open to root.
  if (GetParam().organization == "consumer") {
    bed::wait_until("the filter to be closed again", [&] {
      return mac.daemon_log().find("captive portal detection expired", old_log) !=
             std::string::npos;
    });
  }
  mac.stop_daemon(SIGKILL);
  EXPECT_FALSE(can_bypass());

  bed({"script", "clear"});
  mac.start_daemon();
  wait_for_protection();
  disconnect_and_expect(before);
}

TEST_P(Crash, WhileItsKeysAreRotatedIsMadeUpFor) {
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  const std::string key = bed.devices().at(0).key;
  bed({"script", "rotate_keys", "--cut"});
  auto client = mac.start({mac.program("vayl-cli"), "tunnel", "rotate-keys"});
  bed::wait_until("the new key", [&] { return bed.devices().at(0).key != key; });
  mac.stop_daemon(SIGKILL);

  mac.start_daemon();
  wait_for_protection();
}

TEST_P(Crash, WhileDisconnectingLeavesNothingThatTheNextStartDoesNotClear) {
  const std::string before = mac.network_state();
  enrol_for_carrier();
  connect();
  {
    // Holds the daemon up where it begins to take its rules away.
    auto holder =
        mac.start({"flock", "--no-fork", platform::resolve("/var/db/platform/packet_filter/lock"),
                   "sh", "-c", "echo held; exec sleep infinity"});
    bed::wait_until("the filter's lock", [&] { return !holder.output().empty(); });
    mac.cli({"disconnect"});
    mac.stop_daemon(SIGKILL);
    holder.stop();
  }
  EXPECT_NE(mac.network_state(), before);

  mac.start_daemon();
  wait_for_status("Manual Disconnection");
  wait_until_retired();
  EXPECT_EQ(mac.network_state(), before);
  EXPECT_EQ(way(), "direct");
}

// The extension goes on without the daemon, and so do the routes that it was given.
using CrashOfTheDaemonAlone = Protected;
TELL_WITH(CrashOfTheDaemonAlone, (std::vector<Carrier>{{"wireguard", "network_extension"}}));

TEST_P(CrashOfTheDaemonAlone, IsNoObstacleToAPolicyThatChangesAtTheNextStart) {
  enrol_for_carrier();
  connect();
  mac.stop_daemon(SIGKILL);
  mac.start_daemon();
  bed.set_policy(R"({"exclude": null, "include": [{"address": "203.0.113.16/28"}]})");
  bed::wait_until("the new policy", [&] { return way({"--ipv4"}) == "direct"; });
}

}  // namespace
}  // namespace scenarios
