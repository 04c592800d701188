// The app as a person at the Mac has it: its real windows, used from outside by an ordinary user.

#include <fcntl.h>
#include <unistd.h>

#include "fs/file.h"
#include "platform/descriptor.h"
#include "scenarios/product.h"

namespace scenarios {
namespace {

using testing::HasSubstr;

// app_user.py says what it can do.
class Person {
 public:
  explicit Person(bed::Mac& mac) {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) throw std::runtime_error("no pipe");
    platform::Descriptor input(ends[0]);
    words_ = platform::Descriptor(ends[1]);
    // Its text, since the user may not read the file where it lies.
    const std::string program = fs::read_to_string_nofollow(APP_USER).value();
    process_.emplace(mac.start({"--nobody", "dbus-run-session", "--", "/usr/bin/python3", "-c",
                                program, mac.program("../MacOS/Quorvane Vayl")},
                               input.get()));
  }

  void press(const std::string& control) { tell("press " + control); }
  void see(const std::string& text) { tell("see " + text); }
  void press_keys(const std::string& keys) { tell("keys " + keys); }

 private:
  void tell(const std::string& line) {
    said_ += line + "\n";
    const std::string sent = line + "\n";
    if (::write(words_.get(), sent.data(), sent.size()) != std::ssize(sent))
      throw std::runtime_error("the person has left");
    bed::wait_until(line,
                    [&] { return process_->output().contains(said_) || !process_->running(); });
    if (!process_->output().contains(said_)) throw std::runtime_error(process_->wait().errors);
  }

  platform::Descriptor words_;
  std::optional<bed::Process> process_;
  std::string said_;
};

class AppWindows : public Product {};

TEST_F(AppWindows, AConsumerEnrolsConnectsAndFetchesThroughTheTunnel) {
  start();
  Person person(mac);
  person.press("Agree to terms & continue");
  person.press("Connect");
  person.see("Connected");
  EXPECT_THAT(mac.cli({"status"}), HasSubstr("Connected"));
  EXPECT_THAT(mac.fetch("https://site.example").value_or(""), HasSubstr("tunnel"));

  mac.cli({"disconnect"});
  person.see("Disconnected");
}

TEST_F(AppWindows, TellsOfADaemonThatHasGoneUntilItIsBack) {
  start();
  mac.cli({"registration", "new"});
  Person person(mac);
  person.see("Disconnected");
  mac.stop_daemon(SIGKILL);
  person.see("QZ_SERVICE_");
  start();
  person.press("Connect");
  person.see("Connected");
}

}  // namespace
}  // namespace scenarios
