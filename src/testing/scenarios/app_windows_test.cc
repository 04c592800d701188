// The app as a person at the Mac has it: its real windows, used from outside by an ordinary user.

#include <filesystem>
#include <fstream>

#include "platform/paths.h"
#include "scenarios/person.h"
#include "scenarios/updates.h"

namespace scenarios {
namespace {

using testing::HasSubstr;

// The first helper leaves the app running without its window, which is where several tests begin;
// the others read the login item.
class AppWindows : public Product {
 protected:
  // The Person is kept in the fixture, so the reference stays valid after the return and the app
  // lives on through the test. Waiting for "Disconnected" to vanish proves that the window has
  // closed.
  Person& close_the_window_of_a_consumer() {
    start();
    mac.cli({"registration", "new"});
    Person& person = person_.emplace(mac);
    person.see("Disconnected");
    person.close_window();
    person.miss("Disconnected");
    return person;
  }

  const std::string login_item_file =
      Person::home() + "/.config/autostart/com.quorvane.vayl.desktop";
  // A missing or unreadable file gives an empty text, so a comparison fails with a message and not
  // with an exception.
  std::string login_item() const {
    return fs::read_to_string_nofollow(login_item_file).value_or("");
  }
  // The space belongs to the option, so erasing it leaves no gap in the command.
  const std::string at_login = " --at-login";

 private:
  std::optional<Person> person_;
};

TEST_F(AppWindows, AConsumerEnrolsConnectsAndFetchesThroughTheTunnel) {
  start();
  Person person(mac);
  person.press("Agree to terms & continue");
  person.press("Connect");
  person.see("Connected");
  EXPECT_THAT(mac.cli({"status"}), HasSubstr("Connected"));
  // A failed fetch becomes an empty text and so a failed expectation. "tunnel" in the answer shows
  // which way the request went, which the status alone would not.
  EXPECT_THAT(mac.fetch("https://site.example").value_or(""), HasSubstr("tunnel"));

  // The window must follow a change made on the command line.
  mac.cli({"disconnect"});
  person.see("Disconnected");
}

TEST_F(AppWindows, TheKeyboardIsEnough) {
  start();
  Person person(mac);
  person.reach("Agree to terms & continue");
  person.press_keys("Return");
  person.reach("Connect");
  person.press_keys("Return");
  person.see("Connected");
}

TEST_F(AppWindows, HaveBubblesAndListsWithAndWithoutACompositor) {
  start();
  mac.cli({"registration", "new"});
  Person person(mac);
  person.rest_on("Collapse menu");
  person.unfold("Mode");
  // The compositor starts under the running app, so the same bubbles and lists must work again
  // without a new launch.
  person.start_compositor();
  person.rest_on("Collapse menu");
  person.unfold("Mode");
}

TEST_F(AppWindows, StayInTheBarUntilTheUserQuits) {
  start();
  mac.cli({"registration", "new"});
  Person person(mac);
  person.press("Connect");
  person.see("Connected");
  person.close_window();
  person.miss("Connected");
  person.click_icon();
  person.see("Connected");
  person.close_window();
  person.miss("Connected");
  // A second launch must bring back the window of the running app, as the click on the icon did.
  person.launch_again();
  person.see("Connected");

  person.close_window();
  person.miss("Connected");  // a window that goes would take the menu along
  person.choose_quit_from_icon();
  person.press("Cancel");
  // Cancel must close the question and leave the app running, or the icon could not be used again.
  person.miss("Cancel");
  person.choose_quit_from_icon();
  person.see("Cancel");
  person.press("Quit");
  person.see_the_app_end();
  // Quitting the app also takes the connection down, unlike closing its window.
  mac.wait_for_status("Disconnected");
  EXPECT_THAT(login_item(), HasSubstr(at_login));

  // As a version has left it that opened its window at each login.
  std::string earlier = login_item();
  // erase() throws if the option is not there to be found, so this also relies on the expectation
  // above.
  earlier.erase(earlier.find(at_login), at_login.size());
  std::ofstream(login_item_file) << earlier;
  // A new launch has to repair the file, not just write it when it is missing.
  Person next_day(mac);
  next_day.see("Disconnected");
  EXPECT_THAT(login_item(), HasSubstr(at_login));
}

TEST_F(AppWindows, ComeForwardForALinkThatAsksForFeedback) {
  Person& person = close_the_window_of_a_consumer();
  // The link reaches an app that runs without a window, so the window has to be opened for the
  // form.
  person.launch_again("com.quorvane.vayl://open?feedback=browser&correlation_id=7");
  person.see("Submit feedback");
}

TEST_F(AppWindows, AreOpenedAnewWhenTheSystemHasRecovered) {
  const std::string folder = platform::resolve("/var/db/platform/recovery");
  // The folder is made before the app starts, so the file written later is the one thing that
  // changes.
  std::filesystem::create_directories(folder);
  Person& person = close_the_window_of_a_consumer();
  // The temporary stream closes at the end of the statement, so the text is in the file before the
  // test looks for the window.
  std::ofstream(folder + "/recovered") << "now";
  person.see("Disconnected");
}

TEST_F(AppWindows, AreTheNewOnesAfterAnUpdate) {
  // This comes before start(), since the installer has to replace and restart a daemon that
  // launchd looks after.
  mac.leave_daemon_to_launchd();
  start();
  mac.cli({"registration", "new"});
  Person person(mac);
  const std::string next = "2026.9.3928.0";
  // The installed version is seen first, so that seeing the next one afterwards proves a change in
  // a window that the test has not reopened.
  person.see(installed_version());
  const bed::Outcome installed = start_installer(mac, pack(next)).wait();
  EXPECT_EQ(installed.status, 0) << installed.errors;
  person.see(next);
}

TEST_F(AppWindows, SayThatTheirBundleIsDamaged) {
  start();
  // The library goes before the app is opened, so the launch itself fails, and the app must still
  // show a message and end on Close.
  std::filesystem::remove(
      platform::resolve("/Applications/Quorvane Vayl.app/Contents/Frameworks/libapp_bridge.dylib"));
  Person person(mac);
  person.see("The application failed to initialize.");
  person.press("Close");
  person.see_the_app_end();
}

TEST_F(AppWindows, LeaveTheDaemonAReportOfTheirCrash) {
  start();
  Person person(mac);
  // The app is fully up before it crashes, so the report comes from a running window.
  person.see("Agree to terms & continue");
  person.see_the_app_crash();
  kill_and_start();  // it looks for crash reports when it starts
  EXPECT_THAT(bed.wait_for_request("crash_report").body, HasSubstr(R"("source":"gui")"));
}

}  // namespace
}  // namespace scenarios
