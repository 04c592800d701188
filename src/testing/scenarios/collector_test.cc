/*
 * Runs vayl-diag as an ordinary user and examines the archive it leaves. collect() removes the old
 * archive, runs the program, checks its last words and unpacks the result, after which entry()
 * reads one file and entries_with() searches them all. Both see the last unpacking, so collect()
 * or unpack() has to come first. The tests cover what is gathered, which secrets stay out, what
 * happens without a daemon or with strange logs, and whether the mode for captive portals gives
 * the network back after an interruption.
 */
#include "scenarios/collector.h"

#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "paths/paths.h"
#include "platform/paths.h"
#include "scenarios/updates.h"

namespace scenarios {

namespace {

// Where anybody may write.
std::string shared(const std::string& name) {
  // The program runs as nobody and has to create its archive here, so the folder is opened to
  // everybody. Making it again on each call does no harm.
  const std::string folder = platform::resolve("/Users/Shared");
  std::filesystem::create_directories(folder);
  std::filesystem::permissions(folder, std::filesystem::perms(0777));
  return folder + "/" + name;
}

}  // namespace

// The options follow the program's name unchanged, so their order is up to the caller.
bed::Words Collector::collector(const bed::Words& options) {
  bed::Words words = {"--nobody", mac.program("vayl-diag")};
  words.insert(words.end(), options.begin(), options.end());
  return words;
}

std::string Collector::archive() { return shared("archive.zip"); }

std::string Collector::collect(bed::Words options) {
  // Without this an archive of an earlier run could pass for the new one. It is no error if there
  // is none.
  std::filesystem::remove(archive());
  // The output goes in front, since the options may hold a subcommand such as captive-portal, and
  // this option belongs before it.
  options.insert(options.begin(), {"--output", archive()});
  const bed::Outcome outcome = mac.run(collector(options));
  EXPECT_EQ(outcome.status, 0) << outcome.errors;
  EXPECT_THAT(outcome.output,
              testing::EndsWith("Debugging information stored in: " + archive() + "\n"));
  unpack(archive());
  return outcome.output;
}

void Collector::unpack(const std::string& archive) {
  // Files of an earlier archive would otherwise stay and be found by entry() and entries_with().
  std::filesystem::remove_all(shared("unpacked"));
  const bed::Outcome unzip = mac.run({"unzip", "-q", archive, "-d", shared("unpacked")});
  EXPECT_EQ(unzip.status, 0) << unzip.errors << unzip.output;
}

// A missing file fails the test but does not stop it; the caller then compares an empty text.
std::string Collector::entry(const std::string& name) {
  std::ifstream file(shared("unpacked/" + name), std::ios::binary);
  EXPECT_TRUE(file) << "there is no " << name;
  return (std::ostringstream() << file.rdbuf()).str();
}

// --text searches binary files such as the database as well, --fixed-strings takes the text
// literally, and --regexp allows it to begin with a dash. The exit status is not looked at,
// because grep gives 1 when nothing matches, and here that is often the wanted result.
std::string Collector::entries_with(const std::string& text) {
  return mac
      .run({"grep", "--recursive", "--files-with-matches", "--text", "--fixed-strings", "--regexp",
            text, shared("unpacked")})
      .output;
}

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

TEST_F(Collector, TellsOfAConnectedMacButNoSecrets) {
  enrol_unattended();
  // The log is switched on before the connection, so that it covers the connection from its start.
  mac.cli({"debug", "qlog", "enable"});
  mac.cli({"connect"});
  mac.wait_for_status("Connected");
  mac.run_cli_as_nobody({"debug", "extra", "start"});
  mac.run_cli_as_nobody({"debug", "extra", "stop"});
  // The policy is made readable to the ordinary user, so its secret really is within the program's
  // reach and has to be redacted.
  std::filesystem::permissions(paths::mdm_path_override(), std::filesystem::perms(0644));
  // The token stands in the arguments of a running shell, where a list of processes shows it. The
  // ":" does nothing with its words, but a command after sleep keeps the shell itself alive. The
  // process is held in a variable so that it lasts through the collection.
  const bed::Process careless =
      mac.start({"sh", "-c", "sleep 600; : vayl-cli registration token hush-7"});

  EXPECT_THAT(collect({"--enable-all-routes", "--comment", "It is slow."}),
              HasSubstr("vayl_diag: Gathering data from VAYL service...\n"));
  EXPECT_EQ(entry("user_comments.txt"), "It is slow.");
  EXPECT_THAT(entry("vayl-status.txt"), testing::StartsWith("Ok(Connected"));
  EXPECT_THAT(entry("vayl-account.txt"), HasSubstr("organization: \"acme\""));
  EXPECT_THAT(entry("vayl-tunnel-stats.txt"), HasSubstr("MASQUE (HTTPS via "));
  EXPECT_THAT(entry("route.txt"), AllOf(HasSubstr("Route to IPv4 Endpoint"),
                                        HasSubstr("Excluded ip "), HasSubstr("dev utun0")));
  EXPECT_THAT(entry("traceroute.txt"), HasSubstr(" 2  "));
  EXPECT_THAT(entry("connectivity.txt"), AllOf(HasSubstr("via=tunnel"), HasSubstr("via=direct"),
                                               HasSubstr("result: Successful")));
  EXPECT_THAT(entry("captive-portal-detections.txt"), Not(HasSubstr("Ok(Detected")));
  EXPECT_THAT(entry("daemon.log"), HasSubstr("Connected"));
  EXPECT_THAT(entry("firewall-rules.txt"), HasSubstr("utun0"));
  EXPECT_THAT(entry("vayl.db"), testing::StartsWith("SQLite format 3"));
  EXPECT_THAT(entries_with("JSON-SEQ"), HasSubstr(".sqlog\n"));
  EXPECT_THAT(entry("mdm.xml"), HasSubstr("REDACTED"));
  EXPECT_THAT(entry("vayl-diag-log.txt"), HasSubstr("Gathering system info"));

  const std::string policy = mac.service_token_keys();
  const std::string before_secret = "<key>auth_client_secret</key><string>";
  const bed::Device device = bed.devices().at(0);
  // Three sources are covered: the arguments of a process, the device's registration, and the
  // secret from the policy that is added below.
  std::vector<std::string> secrets = {"hush-7", device.token, device.override_secret};
  std::string compact;
  // Without white space the key and its value stand side by side, however the policy is laid out,
  // so one search finds the place.
  std::ranges::remove_copy_if(policy, std::back_inserter(compact),
                              [](char c) { return std::isspace(c); });
  const std::size_t secret = compact.find(before_secret);
  ASSERT_NE(secret, compact.npos);
  // The first 20 characters are enough to recognize the secret.
  secrets.push_back(compact.substr(secret + before_secret.size(), 20));
  for (const std::string& one : secrets) {
    // An empty text would match each file that has a line, and a very short one could match by
    // chance. "hush-7" has exactly 6 characters and just passes.
    ASSERT_GE(one.size(), 6u);
    EXPECT_EQ(entries_with(one), "") << one;
  }
}

// No daemon is started. The program must still succeed, gather what needs no daemon, and put the
// same reason into each file that it could not fill.
TEST_F(Collector, ExplainsWhatIsMissingWithoutTheDaemon) {
  EXPECT_THAT(collect(), AllOf(HasSubstr("vayl_diag: Failed to communicate with VAYL service"),
                               HasSubstr("Some information will be missing in final output...")));
  const std::string reason = entry("daemon_info_collection_error.txt");
  EXPECT_THAT(reason, HasSubstr("No such file or directory"));
  EXPECT_EQ(entry("vayl-status.txt"), reason);
  EXPECT_EQ(entry("in_flight_requests.txt"), reason);
  EXPECT_THAT(entry("connectivity.txt"), AllOf(HasSubstr("unknown"), HasSubstr("via=direct"),
                                               HasSubstr("no connection to the daemon")));
  EXPECT_THAT(entry("netstat.txt"), HasSubstr("default via 192.168.1.1"));
}

TEST_F(Collector, MeasuresANarrowPath) {
  bed({"mtu", "1400"});
  collect();
  EXPECT_THAT(entry("connectivity.txt"), HasSubstr("PMTU:\n\t1400 bytes"));
}

TEST_F(Collector, ShowsThatHttp3AloneIsBlocked) {
  // Only this port is blocked, so the lookup of names must still succeed and tell this fault from
  // a dead network.
  bed({"block", "udp", "443"});
  collect();
  EXPECT_THAT(entry("connectivity.txt"),
              AllOf(HasSubstr("via=direct"), HasSubstr("result: Failure")));
  EXPECT_THAT(entry("dig.txt"), HasSubstr("status: NOERROR"));
}

TEST_F(Collector, IsNotHeldUpByWhatLiesInAPlaceOfALog) {
  const std::string logs = paths::app_log_dir();
  std::filesystem::create_directories(logs);
  // Opening a pipe to read waits until somebody writes, and nobody does here, so a program that
  // opens it like a plain file would hang.
  ASSERT_EQ(::mkfifo(paths::app_dex_log_path().c_str(), 0666), 0);
  std::ofstream(paths::app_log_path()) << "";
  // This stretches the empty file to 100 GiB without writing that much, so reading it whole would
  // take far too long. The words appended next are at its very end and must survive the cut.
  std::filesystem::resize_file(paths::app_log_path(), std::uintmax_t{100} << 30);
  std::ofstream(paths::app_log_path(), std::ios::app) << "the end";

  collect();
  EXPECT_THAT(entry("dex.log"), HasSubstr("it is no regular file"));
  EXPECT_THAT(entry("daemon.log"),
              AllOf(HasSubstr("bytes of this file are left out"), testing::EndsWith("the end")));
  // The limit is 10 MiB, which shows that the huge log was cut and not just compressed by luck or
  // copied in part.
  EXPECT_LT(std::filesystem::file_size(archive()), 10u << 20);
}

// These tests switch the network off, so each begins with an enrolled but disconnected Mac and
// keeps a picture of its network to compare with afterwards.
class CaptivePortalMode : public Collector {
 protected:
  void SetUp() override {
    // Without a test bed there is nothing to prepare, and the commands below would have nothing to
    // run on.
    if (!bed) return;
    enrol();
    mac.cli({"disconnect"});
    mac.wait_for_status("Disconnected");
    log_in_as_nobody();  // only whoever sits at the Mac may switch its Wi-Fi off
    // The picture is taken last, after the tunnel has gone, or its traces would be expected again
    // later.
    before_ = mac.network_state();
  }
  // The daemon takes its tunnel down after it was told to disconnect.
  void wait_for_state_of_before() {
    // The status alone is not enough, since the network can lag behind it, so the comparison is
    // repeated until it holds.
    mac.wait_for_status("Disconnected");
    bed::wait_until("the network of before", [&] { return mac.network_state() == before_; });
  }
  // Off at once, but the daemon hears of it late; and on again late.
  static void slow_down_switching() {
    // The tool is moved aside and a script takes its place. The third argument decides: "on" waits
    // 2 seconds before the real tool runs, "off" waits 5 seconds after it. The tests can so act
    // while the interface is off but the caller has not been told.
    const std::filesystem::path tool = platform::resolve("/usr/sbin/networksetup");
    const std::filesystem::path real = tool.parent_path() / "real/networksetup";
    std::filesystem::create_directories(real.parent_path());
    std::filesystem::rename(tool, real);
    // "|| exit" passes on a failure of the real tool at once, with its status. The stream closes
    // at the end of the statement, so the script is complete before it is made executable.
    std::ofstream(tool) << "#!/bin/sh\n[ \"$3\" != on ] || sleep 2\n'" << real.native()
                        << "' \"$@\" || exit\n[ \"$3\" != off ] || sleep 5\n";
    std::filesystem::permissions(tool, std::filesystem::perms(0755));
  }
  // This asks the system itself, not the daemon, which hears of the change later.
  bool is_off() const { return mac.run({"ip", "link", "show", "en0"}).output.contains("DOWN"); }

 private:
  std::string before_;
};

TEST_F(CaptivePortalMode, RecordsHowThePortalAnswersAndLeavesTheMacAsItWas) {
  bed({"portal", "redirect"});
  // The time limit lets the capture end by itself, so this run is not interrupted.
  EXPECT_THAT(collect({"captive-portal", "--accept-current-ssid", "--time-limit-seconds", "20"}),
              HasSubstr("Capturing network data. Progress shown below"));
  wait_for_state_of_before();
  EXPECT_THAT(entries_with("302 Found"), HasSubstr(".pcap\n"));
  EXPECT_THAT(entry("captive-portal-detections.txt"), HasSubstr("Ok(DetectedPortal(CaptivePortal"));
}

TEST_F(CaptivePortalMode, TurnsTheNetworkOnAgainWhenItIsInterrupted) {
  slow_down_switching();
  // One round: start the mode, wait for the given moment, interrupt it, and demand an error, no
  // archive and the network of before.
  auto interrupt_when = [&](const char* what, auto holds, bool twice) {
    bed::Process mode =
        mac.start(collector({"--output", archive(), "captive-portal", "--accept-current-ssid"}));
    // The wait also ends if the program has died early, so the expectations below report that
    // instead of a timeout.
    bed::wait_until(what, [&] { return holds(mode) || !mode.running(); });
    if (twice) {
      ::kill(mode.id(), SIGINT);
      // The second signal comes one second later, while the first is still being dealt with, and
      // must not cut short the return of the network.
      std::this_thread::sleep_for(std::chrono::seconds(1));
    }
    const bed::Outcome outcome = mode.stop(SIGINT);
    EXPECT_EQ(outcome.status, 1);
    EXPECT_EQ(outcome.errors,
              "Error: Failed to collect captive portal debugging information: interrupted\n");
    EXPECT_FALSE(std::filesystem::exists(archive()));
    wait_for_state_of_before();
  };
  // First the hard moment, in the 5 seconds when the interface is already off but the switching
  // has not returned; then a single signal in the middle of the capture.
  interrupt_when("the interface to go off", [&](auto&) { return is_off(); }, true);
  interrupt_when(
      "the capture", [](auto& mode) { return mode.output().contains("Capturing"); }, false);
}

TEST_F(CaptivePortalMode, TurnsTheNetworkOnAgainWhenTheDaemonIsBack) {
  slow_down_switching();
  bed::Process mode =
      mac.start(collector({"--output", archive(), "captive-portal", "--accept-current-ssid"}));
  bed::wait_until("the interface to go off", [&] { return is_off() || !mode.running(); });
  // The daemon dies while the interface is off, so the order to switch it on again has to survive
  // the loss of the one that switched it off.
  mac.stop_daemon(SIGKILL);
  std::this_thread::sleep_for(std::chrono::seconds(2));  // as launchd waits
  mac.start_daemon();
  const bed::Outcome outcome = mode.wait();
  // The program's own result is left open, as it lost the daemon on the way; what counts is that
  // the interface is on.
  EXPECT_FALSE(is_off()) << outcome.errors << outcome.output;
}

}  // namespace
}  // namespace scenarios
