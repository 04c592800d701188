// The app's diagnostics page and its feedback, in the hands of somebody whose network is bad.

#include <filesystem>
#include <fstream>

#include "fs/file.h"
#include "platform/paths.h"
#include "platform/users.h"
#include "scenarios/administrator.h"
#include "scenarios/person.h"

namespace scenarios {
namespace {

using testing::AllOf;
using testing::HasSubstr;

class AppDiagnostics : public Product {
 protected:
  // The path of the file that the person has saved; empty until there is one.
  static std::string saved_file(const std::string& begin) {
    const std::string home = platform::find_user("nobody").value().home;
    // With an error code given, a Downloads folder that is not there yet yields an empty loop
    // instead of an exception, so callers can simply ask again.
    std::error_code none;
    for (const auto& file : std::filesystem::directory_iterator(home + "/Downloads", none))
      if (file.path().filename().string().starts_with(begin)) return file.path();
    return "";
  }

  // For what takes minutes, and more of them on a busy machine.
  static bool comes_to_be(const std::function<bool()>& condition) {
    // Sleeps at most 800 times for a second, a little over 13 minutes. The condition is asked once
    // more after the loop, even when it has just held, so it must stay true once it has become so.
    for (int seconds = 0; seconds < 800 && !condition(); ++seconds)
      std::this_thread::sleep_for(std::chrono::seconds(1));
    return condition();
  }
};

TEST_F(AppDiagnostics, ShowABadNetworkAndSaveAReport) {
  enrol();
  Person person(mac);
  person.press("Connect");
  person.see("Connected");
  // Loss begins only after the connection stands. The ping below sends about 100 packets a second,
  // which gives the page enough traffic to measure the loss by.
  bed({"lose", "5"});
  auto traffic = mac.start({"ping", "-q", "-i", "0.01", "203.0.113.10"});
  person.press("Diagnostics");
  person.see("TST data center");
  person.see("% loss");
  // The line before would also be content with 0%, so this one insists on a loss that has been
  // noticed.
  person.miss("Tunnel round trip · 0% loss");
  person.see("GB memory");
  person.see("192.168.1.2");

  person.press("Troubleshooting tools");
  person.press("Save report");
  // An assertion, because the file is read right after and an empty path could not be.
  ASSERT_TRUE(comes_to_be([] { return !saved_file("quorvane-ovira-report-").empty(); }));
  const std::string report =
      fs::read_to_string_nofollow(saved_file("quorvane-ovira-report-")).value();
  EXPECT_THAT(report, AllOf(HasSubstr("Status: Connected\nTunnel: "), HasSubstr("via TST"),
                            HasSubstr("\nNetwork: Wi-Fi (home) on en0 · gateway 192.168.1.1\n"),
                            HasSubstr("\nSystem: CPU ")));
}

TEST_F(AppDiagnostics, BearADaemonThatGoes) {
  start();
  mac.cli({"registration", "new"});
  Person person(mac);
  person.press("Diagnostics");
  person.see("GB memory");
  // SIGKILL cannot be caught, so the daemon gets no chance to say goodbye to the app.
  mac.stop_daemon(SIGKILL);
  person.press("Troubleshooting tools");
  // Pressed while no daemon runs. The same window must survive that and work with the daemon
  // started next, up to a connection that shows its data center.
  person.press("Collect");
  start();
  person.press("Home");
  person.press("Connect");
  person.press("Diagnostics");
  person.see("TST data center");
}

TEST_F(AppDiagnostics, CollectAnArchive) {
  start();
  mac.cli({"registration", "new"});
  Person person(mac);
  person.press("Diagnostics");
  person.press("Troubleshooting tools");
  person.press("Collect");
  person.see("Collecting diagnostics");
  person.press("Home");  // it goes on
  // The file may appear before it is complete, so it counts only once unzip has tested every entry
  // and reports success.
  EXPECT_TRUE(comes_to_be([&] {
    const std::string archive = saved_file("vayl-debugging-info-");
    return !archive.empty() && mac.run({"unzip", "-tq", archive}).status == 0;
  }));
}

TEST_F(AppDiagnostics, ShowWhatTheAdministratorTests) {
  enrol();
  ask(request::SetAlwaysOn{true});
  mac.wait_for_status("Connected");  // a test that comes earlier is left out for minutes
  Administrator administrator(bed);
  administrator.add_test(R"({"kind": "http", "method": "GET", "host": "https://site.example/"})",
                         "The wiki");
  // Only puts the tests into the organisation's answer; the refresh below has the daemon fetch
  // them now.
  administrator.set_tests();
  ask(request::RefreshRegistration{});
  Person person(mac);
  person.press("Diagnostics");
  person.see("The wiki");
  person.see("site.example · ");
  person.see("1/1");
}

TEST_F(AppDiagnostics, RunASpeedTest) {
  start();
  // The bed's command prints the policy that is passed on here. It has to be in place before the
  // registration.
  bed.set_policy(bed({"speed-servers"}));
  mac.cli({"registration", "token", bed.sign_in_url()});
  ask(request::SetAlwaysOn{true});
  mac.wait_for_status("Connected");
  Person person(mac);
  person.press("Diagnostics");
  person.press("Run speed test");
  person.see("Without the client · measuring");
  person.see("Through the client · measuring");
  person.see("Measured at");
}

TEST_F(AppDiagnostics, SendFeedbackOnceThatWasWrittenOffline) {
  start();
  mac.cli({"registration", "new"});
  // Blocked before the form is filled in, so that the submission cannot leave the Mac yet.
  bed({"block", "tcp", "reject"});
  {
    Person person(mac);
    person.press("Share feedback");
    person.reach("Email");
    // Each Tab moves on to the next field: the address, then the subject, then the text. The
    // ticket below is compared with what is typed here.
    person.press_keys("m e at h o m e period e x a m p l e Tab");
    person.press_keys("S l o w Tab");
    person.press_keys("I t space i s space s l o w");
    person.press("Submit feedback");
    person.miss("Submit feedback");
  }
  // The network goes once more while the archive follows the installer's log.
  std::ofstream(platform::resolve("/Library/Application Support/Quorvane/preinstall.log"))
      << "Installed.";
  // The first upload gets its answer and the second is cut off, so the archive has to be sent
  // again. Both scripts are set before the network is unblocked, or the uploads could slip past
  // them.
  bed({"script", "help_desk_upload", "--delay", "1ms"});
  bed({"script", "help_desk_upload", "--cut"});
  bed({"unblock"});
  // The person who wrote the feedback is gone with the block above; it must be sent without being
  // entered again.
  Person person(mac);
  ASSERT_TRUE(comes_to_be([&] { return !bed.requests("help_desk_ticket").empty(); }));
  const auto ticket = bed.requests("help_desk_ticket").front();
  // The pattern admits exactly two upload tokens, one for the log and one for the archive, so the
  // interrupted attempt must leave no third.
  EXPECT_THAT(ticket.body,
              AllOf(HasSubstr(R"("email":"me@home.example")"), HasSubstr(R"("subject":"Slow")"),
                    HasSubstr(R"({"id":900000000008,"value":"TST"})"),
                    testing::ContainsRegex(R"("uploads":\["[0-9a-f]+","[0-9a-f]+"\])")));
  // The retried upload must not lead to a second ticket.
  EXPECT_EQ(bed.requests("help_desk_ticket").size(), 1u);
}

}  // namespace
}  // namespace scenarios
