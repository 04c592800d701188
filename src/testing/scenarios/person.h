#pragma once

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ranges>
#include <thread>

#include "fs/file.h"
#include "platform/descriptor.h"
#include "platform/users.h"
#include "scenarios/product.h"

namespace scenarios {

// Somebody at the Mac's screen, an ordinary user with the real app. app_user.py tells what each of
// these does; it throws if that cannot be done.
class Person {
 public:
  explicit Person(bed::Mac& mac) {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) throw std::runtime_error("no pipe");
    platform::Descriptor input(ends[0]);
    words_ = platform::Descriptor(ends[1]);
    // Pass the program's text, since the user may not read the file where it lies.
    const std::string program = fs::read_to_string_nofollow(APP_USER).value();
    const platform::User user = platform::find_user("nobody").value();
    ::mkdir(user.home.c_str(), 0700);
    if (::chown(user.home.c_str(), user.id, user.group) != 0) throw std::runtime_error("no home");
    const char* pictures = std::getenv("APP_PICTURES");
    process_.emplace(
        mac.start({"--nobody", "env", "HOME=" + home(),
                   std::string("APP_PICTURES=") + (pictures ? pictures : ""), "dbus-run-session",
                   "--", "/usr/bin/python3", "-c", program, mac.program("../MacOS/Quorvane Vayl")},
                  input.get()));
  }
  // Lets everything on the screen end in order.
  ~Person() {
    words_ = {};
    for (int i = 0; i < 500 && process_->running(); ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }

  static std::string home() { return platform::find_user("nobody").value().home; }

  void press(const std::string& control) { tell("press " + control); }
  void try_to_press(const std::string& control) { tell("try " + control); }
  void try_to_click(const std::string& control) { tell("click " + control); }
  void rest_on(const std::string& control) { tell("rest " + control); }
  void unfold(const std::string& control) { tell("unfold " + control); }
  void start_compositor() { tell("compose"); }
  void see(const std::string& text) { tell("see " + text); }
  void miss(const std::string& text) { tell("miss " + text); }
  void reach(const std::string& control) { tell("reach " + control); }
  // All that the screen shows, as press() takes it; "+" stands before what can be pressed.
  std::vector<std::string> look() {
    const std::string file = home() + "/screen";
    tell("look " + file);
    std::vector<std::string> names;
    for (const auto line : std::views::split(fs::read_to_string_nofollow(file).value(), '\n'))
      names.emplace_back(std::string_view(line));
    return names;
  }
  void leave_page(const std::string& text) { tell("leave " + text); }
  void press_keys(const std::string& keys) { tell("keys " + keys); }
  // Writes into this field, and presses Return.
  void enter(const std::string& field, const std::string& text) {
    reach(field);
    tell("type " + text);
    press_keys("Return");
  }
  void click_icon() { tell("icon"); }
  void choose_quit_from_icon() { tell("quit"); }
  void close_window() { tell("close"); }
  void launch_again(const std::string& link = "") { tell("launch " + link); }
  void see_the_app_end() { tell("end"); }
  void see_the_app_crash() { tell("crash"); }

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

}  // namespace scenarios
