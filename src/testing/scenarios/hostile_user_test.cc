// An ordinary user of the Mac means harm.

#include "platform/paths.h"
#include "scenarios/product.h"
#include "scenarios/updates.h"

namespace scenarios {
namespace {

using testing::HasSubstr;
using testing::Not;

class HostileUser : public Product {
 protected:
  // Expects the command to succeed, so it suits only what the daemon accepts from an ordinary
  // user.
  std::string as_nobody(const bed::Words& words) {
    const bed::Outcome outcome = mac.run_cli_as_nobody(words);
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    return outcome.output;
  }
};

TEST_F(HostileUser, CannotKeepTheDaemonFromStarting) {
  const std::string socket = platform::resolve("/tmp/vayl_service");
  // Takes the socket's path with a directory and puts another inside it, so that removing an empty
  // directory is not enough. The loop takes the path again whenever it is free.
  auto squatter = mac.start(
      {"--nobody", "perl", "-e", "while (1) { mkdir $ARGV[0]; mkdir \"$ARGV[0]/full\" }", socket});
  bed::wait_until("the squatter", [&] { return mac.run({"test", "-d", socket}).status == 0; });
  for (int starts = 0; starts < 3; ++starts) {
    start();
    mac.stop_daemon();
    // Removes the socket that a stopped daemon may leave, which would keep the squatter out.
    // Without -r, rm leaves the squatter's directory alone, so each start has to contend for the
    // path.
    mac.run({"rm", socket});
  }
}

TEST_F(HostileUser, KeepsNoChoiceThatTheOrganisationDoesNotLeaveToUsers) {
  start();
  as_nobody({"tunnel", "ip", "add", "203.0.113.7"});
  as_nobody({"dns", "fallback", "add", "leak.example"});
  as_nobody({"connect"});
  // Shows that the choice was stored at first, so that its absence later means something.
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
  // The text itself stays visible. Only the escape character, which would make a terminal obey it,
  // must be gone.
  EXPECT_THAT(mac.cli({"settings"}), HasSubstr("owned"));
  EXPECT_THAT(mac.cli({"settings"}), Not(HasSubstr("\x1b")));
}

TEST_F(HostileUser, CannotCutTheOthersOff) {
  start();
  // Each message is JSON after its length in eight little-endian bytes. The final sleep keeps the
  // connection open once the answer is printed.
  const std::string program = R"(
import json, socket, struct, sys, time
client = socket.socket(socket.AF_UNIX)
client.connect(sys.argv[1])
request = json.dumps({"id": "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",
                      "request": {"set_interface_state": ["en0", "Down"]}}).encode()
client.sendall(struct.pack("<Q", len(request)) + request)
messages = client.makefile("rb")
answer = {}
while "id" not in answer:  # what the daemon tells all its clients has none
  answer = json.loads(messages.read(*struct.unpack("<Q", messages.read(8))))
print(answer, flush=True)
time.sleep(100))";
  auto turn_off = [&] {
    return mac.start(
        {"--nobody", "python3", "-c", program, platform::resolve("/tmp/vayl_service")});
  };
  auto is_off = [&] { return mac.run({"ip", "link", "show", "en0"}).output.contains("DOWN"); };
  auto answers = [](bed::Process& client) {
    bed::wait_until("the answer", [&] { return !client.output().empty(); });
    return client.output();
  };
  {
    // The same request is refused while the user is not logged in at the Mac, and granted
    // afterwards.
    auto remote = turn_off();
    EXPECT_THAT(answers(remote), HasSubstr("not_authorized"));
    EXPECT_FALSE(is_off());
  }
  log_in_as_nobody();
  auto present = turn_off();
  EXPECT_THAT(answers(present), HasSubstr("success"));
  EXPECT_TRUE(is_off());
  // The interface is off only for as long as the client that asked stays connected, so killing
  // that client must bring it back.
  present.stop(SIGKILL);
  bed::wait_until("the network to come back", [&] { return !is_off(); });
}

}  // namespace
}  // namespace scenarios
