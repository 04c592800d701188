// What only happens to a Mac whose tunnel the packet-tunnel extension carries. The stories of
// connecting are told with the extension too: see each_protocol().

#include "network_extension/system_extensions.h"
#include "platform/paths.h"
#include "product/packet_tunnel.h"
#include "scenarios/patience.h"
#include "scenarios/protected.h"
#include "scenarios/updates.h"

namespace scenarios {
namespace {

using testing::HasSubstr;

// The stories here run with one carrier, h3 through the extension. Most of them disturb a running
// extension with signals, policies or the system's answers, and then wait for protection to
// return.
class Extension : public Protected {
 protected:
  // Gives a fragment of a managed policy, not a whole one, so that stories can join it to other
  // keys with a plus sign.
  static std::string provider(const std::string& name) {
    return "<key>tunnel_provider</key><string>" + name + "</string>";
  }
  // Needs a running extension, for value() has nothing to give otherwise. The id is read before
  // the kill and returned, so that a story can tell the successor from the process that it killed.
  int kill_extension() {
    const int id = mac.extension_id().value();
    ::kill(id, SIGKILL);
    return id;
  }
  // The state has to be taken before the story enrols or connects. Equality then shows that the
  // client has left nothing behind in what network_state() reports.
  void disconnect_and_expect(const std::string& state) {
    switch_off();
    EXPECT_EQ(mac.network_state(), state);
  }
};
TELL_WITH(Extension, (std::vector<Carrier>{{"h3", "network_extension"}}));

TEST_P(Extension, ThatIsKilledComesBackWithoutALeak) {
  const std::string before = mac.network_state();
  enrol_connect_and_watch();
  // The watch is already running and goes on through the gap, so the terms must change before the
  // kill.
  from_now_on(Terms::between_tunnels);
  const int killed = kill_extension();
  // Until the daemon has noticed the loss, the wait for protection could be met by what it still
  // believes of the old session.
  mac.wait_for_log("Network Extension provider ended its session");
  wait_for_protection();
  EXPECT_NE(mac.extension_id(), killed);
  stop_watching();
  disconnect_and_expect(before);
}

TEST_P(Extension, ThatHangsIsGivenUpAndEndedByTheSystem) {
  const std::string before = mac.network_state();
  enrol_for_carrier();
  connect();
  ::kill(mac.extension_id().value(), SIGSTOP);
  // A stopped process still exists but answers nothing. The teardown can therefore only time out,
  // and the network must be restored all the same.
  disconnect_and_expect(before);
  EXPECT_THAT(mac.daemon_log(), HasSubstr("teardown=Unconfirmed(TimedOut)"));
  // Nothing wakes the stopped process, so this connection shows that it does not stand in the way
  // of the next session.
  connect();
}

// Nothing but its silence tells, while the status says that all is well.
TEST_P(Extension, ThatHangsWhileItIsConnectedIsReplaced) {
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  const int hung = mac.extension_id().value();
  ::kill(hung, SIGSTOP);
  bed::wait_until("another extension", [&] {
    // The test for an id comes first because an empty optional differs from every number. Without
    // it, the moment between the two extensions would pass for the new one.
    auto id = mac.extension_id();
    return id && id != hung;
  });
  wait_for_protection();
}

TEST_P(Extension, ThatCrashesAtEachStartLeavesTheTunnelToTheDaemon) {
  enrol_for_carrier();
  // The brackets in the pattern match the extension's path but not the text of this script, so the
  // loop does not kill its own shell. Each extension that it finds lives for about two more
  // seconds.
  const bed::Process crashes = mac.start({"sh", "-c",
                                          R"(while sleep 0.1; do
                      for id in $(pgrep --full "$0[S]ystemExtensions/"); do sleep 2; kill -KILL $id; done
                    done)",
                                          platform::resolve("/Applications/.*/")});
  mac.cli({"connect"});
  // The extension may connect before it first crashes, so a connection alone shows nothing. On a
  // busy machine it crashes before it answers, and the daemon waits for it for more than a minute.
  wait_patiently("the daemon to take over", [&] {
    return mac.daemon_log().contains("The daemon carries the tunnel until the extension can start");
  });
  // The loop is still killing extensions here, so the protection has to come from the daemon's own
  // tunnel.
  wait_for_protection();
}

TEST_P(Extension, OutlivesAKilledDaemonAndServesTheNextOne) {
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  const auto before = bed.tunnels();
  mac.stop_daemon(SIGKILL);
  // Asked while no daemon runs, so the next daemon cannot have started this extension.
  EXPECT_TRUE(mac.extension_id());
  mac.start_daemon();
  // The tunnels noted before the kill tell the new one apart. Protection alone might still be that
  // of the old tunnel.
  wait_for_tunnel_other_than(before);
  wait_for_protection();
}

TEST_P(Extension, ThatIsKilledWithTheDaemonLeavesTheMacClosed) {
  const std::string before = mac.network_state();
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  // The daemon goes first. In the other order it could see the extension die and begin to replace
  // it.
  mac.stop_daemon(SIGKILL);
  kill_extension();
  // Neither process is left at this point, so whatever holds the traffic back must outlast both.
  EXPECT_FALSE(can_bypass());

  mac.start_daemon();
  wait_for_protection();
  stop_watching();
  disconnect_and_expect(before);
}

// The system has nobody to ask, and the client no window.
TEST_P(Extension, IsInstalledByItselfWhereDeviceManagementAllowsIt) {
  mac.answer_for_extension("allow");
  // No command to connect follows. The policy alone has to bring the connection about.
  bed.set_policy(R"({"auto_connect": 1, "switch_locked": true})");
  enrol_unattended(provider("network_extension"));
  wait_for_protection();
  EXPECT_TRUE(mac.extension_id());
}

TEST_P(Extension, ThatIsNotApprovedLeavesTheTunnelToTheDaemon) {
  mac.answer_for_extension("deny");
  enrol_unattended(provider("network_extension"));
  mac.cli({"connect"});
  wait_for_status("approve the Quorvane Vayl system extension");
  wait_for_protection();
  EXPECT_FALSE(mac.extension_id());
  mac.answer_for_extension("approve");
  ask(request::Reconnect{});
  // The daemon's tunnel protects already, so only the extension's process shows that the approval
  // has taken effect.
  bed::wait_until("the extension", [&] { return mac.extension_id().has_value(); });
  wait_for_protection();
}

TEST_P(Extension, ThatIsNotApprovedSaysWhatToDo) {
  enrol_unattended(provider("network_extension"));
  // Pairs the system's answer with the words that the status must then contain.
  const std::pair<std::string, std::string> refusals[] = {
      {"deny", "approve the Quorvane Vayl system extension"},
      {"block", "System policy blocks"},
      {"deny-configuration", "allow the Quorvane Vayl VPN configuration"}};
  for (const auto& [answer, advice] : refusals) {
    mac.answer_for_extension(answer);
    mac.cli({"connect"});
    wait_for_status(advice);
    EXPECT_FALSE(mac.extension_id());
    // Ends the attempt, so that the next round connects afresh and meets the next answer.
    switch_off();
  }
  mac.answer_for_extension("approve");
  connect();
}

// The client can neither disarm nor change such a configuration.
TEST_P(Extension, IsReplacedByAnUpdateAlsoUnderADeployedVpnConfiguration) {
  const std::string next = "2026.9.3928.0";
  mac.leave_daemon_to_launchd();
  enrol_for_carrier();
  connect();
  mac.answer_for_extension("manage");
  const auto installed = mac.run(
      {platform::resolve("/usr/sbin/installer"), "-verboseR", "-pkg", pack(next), "-target", "/"});
  ASSERT_EQ(installed.status, 0) << installed.errors;
  // The old version protects the Mac as well, so the new one must be seen to start before
  // protection says anything about the update.
  mac.wait_for_log("Starting the service version=" + next);
  wait_for_protection();
  auto extensions =
      network_extension::extension_properties(std::string(product::packet_tunnel_identifier));
  EXPECT_EQ(extensions.value().at(0).bundle_short_version, next);

  // The system goes on starting the extension, which changes nothing without the daemon.
  mac.cli({"disconnect"});
  wait_for_status("Manual Disconnection");
  bed::wait_until("a page without the tunnel", [&] { return way() == "direct"; });
  mac.wait_for_log("Retired the packet tunnel");
}

TEST_P(Extension, WhoseAppHangsDoesNotHoldUpTheDaemon) {
  const std::string before = mac.network_state();
  enrol_for_carrier();
  // Lets the daemon finish with the tunnel before the story takes the system's lock, which could
  // hold that work up.
  mac.wait_for_log("Retired the packet tunnel");
  // The app waits for the system, which stands still.
  auto holder =
      mac.start({"flock", "--no-fork", platform::resolve("/var/db/platform/network_extension"),
                 "sh", "-c", "echo held; exec sleep infinity"});
  // The word is printed only once flock has the lock. With --no-fork the shell and then sleep take
  // flock's place, so stopping the holder also frees the lock.
  bed::wait_until("the system's lock", [&] { return !holder.output().empty(); });
  auto starting_app = [&] {
    return mac.run({"pgrep", "--parent", std::to_string(mac.daemon_id()), "--full", "start-and-"})
               .status == 0;
  };
  mac.cli({"connect"});
  bed::wait_until("the app", starting_app);
  wait_for_status("Connecting");

  // The lock is still held, so the app cannot finish by itself and has to be ended.
  switch_off();
  bed::wait_until("the app to be ended", [&] { return !starting_app(); });
  EXPECT_EQ(mac.network_state(), before);
  holder.stop();
  connect();
}

TEST_P(Extension, HandsTheTunnelToTheDaemonAndTakesItBack) {
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  mac.write_managed_policy(mac.service_token_keys() + provider("daemon"));
  // The extension's tunnel would satisfy the wait for protection, so it must be gone first.
  wait_until_retired();
  wait_for_protection();
  EXPECT_FALSE(mac.extension_id());

  mac.write_managed_policy(mac.service_token_keys() + provider("network_extension"));
  bed::wait_until("the extension", [&] { return mac.extension_id().has_value(); });
  wait_for_protection();
}

TEST_P(Extension, EnforcesRoutesAlsoForNamesThatAreExcluded) {
  const std::string before = mac.network_state();
  bed.set_policy(R"({"exclude": [{"host": "site.example"}]})");
  mac.answer_for_extension("approve");
  enrol_unattended(provider("network_extension") + "<key>enforce_routes</key><true/>");
  switch_on();
  EXPECT_EQ(way({"--ipv4"}), "direct");

  // A route of another program's takes nothing out of the tunnel.
  ASSERT_EQ(mac.run({"ip", "route", "add", "203.0.113.30/32", "via", "192.168.1.1"}).status, 0);
  EXPECT_THAT(mac.fetch("https://v4.example").value_or(""), HasSubstr("tunnel"));
  // The route is the story's own and was not in the first snapshot, so it has to go before the
  // comparison.
  mac.run({"ip", "route", "del", "203.0.113.30/32"});
  disconnect_and_expect(before);
}

TEST_P(Extension, NamesTheResolversInAModeWithoutATunnel) {
  const std::string before = mac.network_state();
  enrol_for_carrier();
  mac.cli({"mode", "doh"});
  switch_on();
  // This mode has no tunnel, yet the extension runs to publish the resolvers. The page is
  // therefore reached directly while resolv.conf names a loopback address.
  EXPECT_THAT(mac.daemon_log(), HasSubstr("Packet tunnel provider is publishing"));
  EXPECT_THAT(mac.run({"cat", "/etc/resolv.conf"}).output, HasSubstr("127.0.2.2"));
  EXPECT_EQ(way(), "direct");

  kill_extension();
  bed::wait_until("a second session", [&] {
    const std::string log = mac.daemon_log();
    // The first and last places differ only when the text occurs at least twice. With one
    // occurrence both are the same, and with none both are npos.
    return log.find("provider is publishing") != log.rfind("provider is publishing");
  });
  wait_for_status("Connected");
  disconnect_and_expect(before);
}

}  // namespace
}  // namespace scenarios
