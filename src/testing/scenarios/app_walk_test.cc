// The app shows the truth and a way on, whatever its user, the administrators, the service and the
// network do.
//
// A walk takes steps at random. After each, the window must soon say what the command line says,
// and offer a button if the device is not connected. At the end all faults are lifted, and pressing
// such buttons must lead to a connection. `./test storm` takes long walks.

#include <fmt/ranges.h>

#include <algorithm>
#include <cstdlib>
#include <iostream>
#include <random>

#include "json/value.h"
#include "scenarios/person.h"

namespace scenarios {
namespace {

unsigned from_environment(const char* name, unsigned otherwise) {
  const char* value = std::getenv(name);
  return value ? static_cast<unsigned>(std::stoul(value)) : otherwise;
}

// The buttons that bring somebody nearer to a connection, the best first.
const std::vector<std::string> ways_on = {"Connect", "Resume", "Retry connection",
                                          "Log in",  "Retry",  "Agree to terms & continue"};
const std::vector<std::string> ways_off = {"Disconnect", "Pause", "Cancel"};

const std::string usual_network = "00000000-0000-0000-0000-00000000000a";
const std::string other_network = "00000000-0000-0000-0000-00000000000b";

class AppWalk : public Product {
 protected:
  using Screen = std::vector<std::string>;

  // The first of these that can be pressed, or nothing.
  static std::string find(const std::vector<std::string>& buttons, const Screen& screen) {
    for (const std::string& button : buttons)
      if (std::ranges::find(screen, "+" + button) != screen.end()) return button;
    return "";
  }
  static bool shows(const Screen& screen, const std::string& text) {
    return std::ranges::any_of(screen, [&](const auto& part) { return part.contains(text); });
  }

  std::string status() {
    const auto output = json::Value::parse(mac.cli({"--json", "status"})).value();
    return *output.find("status")->as_string();
  }

  // Says what the window gets wrong at this moment; empty when all is right.
  std::string find_flaw(Person& person) {
    const std::string now = status();
    const auto registration = ask(request::GetRegistrationInfo{});
    const Screen screen = person.look();
    if (now != status()) return "shows a status that is changing";
    if (!registration) return find(ways_on, screen).empty() ? "offers no registration" : "";
    if (const auto& network = registration->virtual_network_in_use;
        network && !shows(screen, "VNET: " + *network))
      return "shows another virtual network than " + *network;
    if (now == "Connected") return shows(screen, " Connected") ? "" : "does not say Connected";
    // An error may stay while the daemon tries again.
    if (now == "Connecting") return shows(screen, " Connecting") ? "" : "does not say Connecting";
    if (find(ways_on, screen).empty()) return "offers no way on";
    if (now == "Unable") return shows(screen, "QZ_") ? "" : "does not say what is wrong";
    return shows(screen, " Disconnected") || shows(screen, " Paused") ? "" : "is not " + now;
  }

  void expect_truth(Person& person, const std::string& step) {
    std::string flaw;
    try {
      bed::wait_until("the truth", [&] { return (flaw = find_flaw(person)).empty(); });
    } catch (const std::exception&) {
      FAIL() << "After \"" << step << "\" the window " << flaw << ". It shows "
             << testing::PrintToString(person.look());
    }
  }

  // The daemon learns late that its device was removed if it has no way to the service.
  bool is_known_to_service() {
    const std::string id = registration_id();
    return std::ranges::any_of(bed.devices(), [&](const auto& device) { return device.id == id; });
  }

  void press_one_of(Person& person, const std::vector<std::string>& buttons) {
    if (const auto button = find(buttons, person.look()); !button.empty())
      person.try_to_press(button);
  }
  void choose_network(Person& person, const std::string& key) {
    if (!shows(person.look(), "VNET: ")) return;
    person.try_to_press("VNET");
    person.press_keys(key + " Return");
  }

  struct Step {
    std::string name;
    std::function<void(Person& person)> take;
  };
  std::vector<Step> steps() {
    std::vector<Step> all = {
        {"press what leads on", [this](Person& person) { press_one_of(person, ways_on); }},
        {"press what leads off", [this](Person& person) { press_one_of(person, ways_off); }},
        {"the next network", [this](Person& person) { choose_network(person, "Down"); }},
        {"the network before", [this](Person& person) { choose_network(person, "Up"); }},
        {"vayl-cli connect", [this](Person&) { mac.run_cli({"connect"}); }},
        {"vayl-cli disconnect", [this](Person&) { mac.run_cli({"disconnect"}); }},
        {"a killed daemon", [this](Person&) { kill_and_start(); }},
        {"a removed device", [this](Person&) {
           if (!is_known_to_service()) return;
           bed({"devices", "remove", registration_id()});
           mac.run_cli({"vnet"});  // asks the service
         }}};
    for (const bed::Words& words :
         std::initializer_list<bed::Words>{{"edge", "stop"},
                                           {"edge", "start"},
                                           {"uplink", "none"},
                                           {"uplink", "cafe"},
                                           {"uplink", "home"},
                                           {"block", "all"},
                                           {"unblock"},
                                           {"policy", R"({"switch_locked": true})"},
                                           {"policy", R"({"switch_locked": false})"}})
      all.push_back(
          {fmt::format("{}", fmt::join(words, " ")), [this, words](Person&) { bed(words); }});
    return all;
  }
};

TEST_F(AppWalk, ShowsTheTruthAndAWayOn) {
  const unsigned length = from_environment("WALK_STEPS", 8);
  std::mt19937 random(from_environment("WALK_SEED", 1));
  bed.set_policy(R"({"virtual_networks": {"default": ")" + usual_network + R"(", "allowed": [")" +
                 usual_network + R"(", ")" + other_network + R"("]}})");
  enrol();
  Person person(mac);
  const auto choices = steps();
  for (unsigned count = 0; count < length && !HasFailure(); ++count) {
    const Step& step = choices[random() % choices.size()];
    std::cout << step.name << std::endl;
    step.take(person);
    expect_truth(person, step.name);
  }
  for (const bed::Words& lifting : {bed::Words{"edge", "start"}, {"uplink", "home"}, {"unblock"}})
    bed(lifting);
  bed::wait_until("a connection", [&] {
    if (status() == "Connected") return true;
    press_one_of(person, ways_on);
    return false;
  });
  expect_truth(person, "the end");
}

}  // namespace
}  // namespace scenarios
