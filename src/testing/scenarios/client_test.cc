/*
 * Runs the command line client against a real daemon and compares its words, codes and exit
 * statuses. Most commands are run as an unprivileged user through as_nobody(), which demands
 * success, or refusal(), which demands failure and gives the error text. Answers in JSON go
 * through jq() to pick out one value. The daemon is started by each test that needs it, after any
 * managed policy is written, and one test leaves it out on purpose.
 */
#include <gmock/gmock.h>

#include "bed/scenario.h"
#include "bed/waiting.h"
#include "fs/atomic_write.h"
#include "platform/paths.h"

namespace scenarios {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class Client : public bed::Scenario {
 protected:
  // A failed command does not stop the test; its output is still returned for the caller to
  // compare.
  std::string as_nobody(const bed::Words& words) {
    const bed::Outcome outcome = mac.run_cli_as_nobody(words);
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    return outcome.output;
  }

  // A refusal has status 1 and leaves standard output empty, so scripts that read it get nothing
  // to mistake for a result. With --json the error text is JSON too, which is why it can go on to
  // jq().
  std::string refusal(const bed::Words& words) {
    const bed::Outcome outcome = mac.run_cli_as_nobody(words);
    EXPECT_EQ(outcome.status, 1);
    EXPECT_EQ(outcome.output, "");
    return outcome.errors;
  }

  // The input goes through a file that each call overwrites. Raw output drops the quotes but keeps
  // the line's end, hence expected values such as "doh\n".
  std::string jq(const std::string& filter, const std::string& input) {
    const std::string file = platform::resolve("/var/log/input.json");
    fs::atomic_write_with(file, input).value();
    const bed::Outcome outcome = mac.run({"jq", "--raw-output", filter, file});
    EXPECT_EQ(outcome.status, 0) << outcome.errors << input;
    return outcome.output;
  }
};

TEST_F(Client, AnOrdinaryUsersChangesAreHeardByListenersAndOutlastARestart) {
  mac.start_daemon();
  EXPECT_THAT(as_nobody({"settings"}), StartsWith("Merged configuration:"));
  bed::Process listener =
      mac.start({"--nobody", mac.program("vayl-cli"), "--listen", "--json", "status"});
  // The listener must be connected before the changes are made, or it could miss the updates.
  bed::wait_until("the first status", [&] { return listener.output().contains("status"); });

  EXPECT_EQ(as_nobody({"mode", "doh"}), "Success\n");
  EXPECT_EQ(as_nobody({"tunnel", "ip", "add-range", "203.0.113.0/24"}), "Success\n");
  bed::wait_until("the update", [&] { return listener.output().contains("update"); });

  mac.stop_daemon();
  // The listener is not stopped by the test: it has to end by itself, with status 0, once the
  // daemon has gone.
  const bed::Outcome heard = listener.wait();
  EXPECT_EQ(heard.status, 0);
  EXPECT_EQ(heard.errors, "Disconnected from daemon\n");
  EXPECT_THAT(jq(".update", heard.output), HasSubstr("settings_updated"));

  // A fresh daemon can know the two changes only from what was stored.
  mac.start_daemon();
  EXPECT_EQ(jq(".settings.operation_mode", as_nobody({"--json", "settings"})), "doh\n");
  EXPECT_THAT(as_nobody({"tunnel", "ip", "list"}), HasSubstr("\n  203.0.113.0/24 (CLI exclude)"));
}

TEST_F(Client, AManagedMacRefusesTheSameChangesAndSaysWhy) {
  mac.write_managed_policy(
      "<key>organization</key><string>acme</string>"
      "<key>service_mode</key><string>vayl</string>");
  mac.start_daemon();

  EXPECT_THAT(refusal({"mode", "doh"}), HasSubstr("your organization's policy forbids it"));
  EXPECT_THAT(refusal({"tunnel", "ip", "add", "203.0.113.7"}),
              HasSubstr("its administrators decide this"));
  // The same words are tried twice: refused to the ordinary user, but accepted through mac.cli(),
  // so it is the caller that decides and not the command.
  const bed::Words redirect = {"--json", "tunnel", "endpoint", "set", "203.0.113.7:443"};
  EXPECT_EQ(jq(".code", refusal(redirect)), "NotAuthorized\n");
  EXPECT_EQ(jq(".status", mac.cli(redirect)), "Success\n");
}

TEST_F(Client, WithoutADaemonOnlyHelpAndVersionWork) {
  EXPECT_EQ(refusal({"status"}),
            "Unable to connect to the QuorvaneVayl daemon: No such file or directory (os error 2)"
            "\n\nMaybe the daemon is not running?\n");
  EXPECT_EQ(jq(".code", refusal({"--json", "certs"})), "FailedToConnectToDaemon\n");
  EXPECT_THAT(as_nobody({"--help"}), HasSubstr("\nSubcommands:\n\napi:\n  endpoint  Set an"));
  EXPECT_THAT(as_nobody({"--version"}), testing::ContainsRegex("^vayl-cli 2.*\nBuild date: 2"));
  // A call without a command is an error of usage, with status 2 to tell it from the 1 of a
  // refusal.
  EXPECT_EQ(mac.run_cli({}).status, 2);
}

TEST_F(Client, ShowsWhatTheDaemonKnowsOfTheNetworkAndOfItself) {
  mac.start_daemon();
  // A first status is awaited, so the daemon has looked at the network before it is asked about
  // it.
  mac.wait_for_status("Status update: ");
  EXPECT_EQ(jq(".v4_iface.name", as_nobody({"--json", "debug", "network"})), "en0\n");
  EXPECT_THAT(mac.cli({"debug", "print-db"}), HasSubstr("tpm_keys"));
  EXPECT_THAT(as_nobody({"-vv", "certs"}), HasSubstr("Connected to ipc socket"));
  // This is the largest number of 64 bits, so the deadline must not overflow into one that has
  // already passed.
  EXPECT_EQ(as_nobody({"--timeout", "18446744073709551615", "--json", "certs"}), "[]\n");
}

}  // namespace
}  // namespace scenarios
