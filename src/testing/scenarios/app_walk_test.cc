// The app shows the truth and a way on, whatever its user, the administrators, the service and the
// network do.
//
// A walk takes steps at random. After each, the window must soon say what the command line says,
// and offer a button if the device is not connected. At the end all faults are lifted, and pressing
// such buttons must lead to a connection. `./test storm` takes long walks.

#include <fmt/ranges.h>

#include <algorithm>
#include <iostream>
#include <random>

#include "json/value.h"
#include "scenarios/administrator.h"
#include "scenarios/configurations.h"
#include "scenarios/flavour.h"
#include "scenarios/person.h"
#include "settings/config.h"
#include "settings/global_configuration.h"

namespace scenarios {
namespace {

// The buttons that bring somebody nearer to a connection, the best first.
const std::vector<std::string> ways_on = {"Install",
                                          "Connect",
                                          "Resume",
                                          "Retry connection",
                                          "Log in",
                                          "Retry",
                                          "Agree to terms & continue"};
// Their absence is what find_flaw_in_state() expects of a locked switch.
const std::vector<std::string> ways_off = {"Disconnect", "Pause", "Cancel"};

// The policy of the test allows both networks and makes the first the default, so the picker has
// somewhere to go.
const std::string usual_network = "00000000-0000-0000-0000-00000000000a";
const std::string other_network = "00000000-0000-0000-0000-00000000000b";
// The names of the two configurations that a managed Mac offers in one of the three kinds of walk.
const std::string work = "Office";
const std::string client = "At the client's";

// The fixture holds the oracle and the moves of a walk. The find_flaw functions compare the window
// with the daemon's answers, steps() lists the moves, and the flags at the end remember what the
// walk has done, so that a banner is a flaw only if nothing explains it.
class AppWalk : public Product {
 protected:
  using Screen = std::vector<std::string>;

  // The first of these that can be pressed, or nothing.
  static std::string find(const std::vector<std::string>& buttons, const Screen& screen) {
    // The buttons form the outer loop, so their order decides and not that of the screen: with
    // "+Retry" before "+Connect: office" on the screen, ways_on gives "Connect". A name must match
    // whole or end at ": ", so "+Retry connection" is no match for "Retry".
    for (const std::string& button : buttons)
      for (const std::string& part : screen)
        if (part == "+" + button || part.starts_with("+" + button + ": ")) return button;
    return "";
  }
  // This looks for a part of the text, with regard to case. Callers add "+" to ask for something
  // that can be pressed, or a leading space to skip a text that begins with the word.
  static bool shows(const Screen& screen, const std::string& text) {
    return std::ranges::any_of(screen, [&](const auto& part) { return part.contains(text); });
  }

  std::string status() {
    const auto output = json::Value::parse(mac.cli({"--json", "status"})).value();
    return *output.find("status")->as_string();
  }

  // Says what the window gets wrong at this moment; empty when all is right.
  std::string find_flaw(Person& person) {
    // The status is read before and after the look at the window. If it has changed in between,
    // the screen may belong to either one, so the moment is reported as a flaw and expect_truth()
    // tries again.
    const std::string now = status();
    const auto registration = ask(request::GetRegistrationInfo{});
    const auto settings = ask(request::GetAppSettings{});
    const Screen screen = person.look();
    if (now != status()) return "shows a status that is changing";
    // Without a registration there are no choices or account to compare, so a way on is enough.
    // Returning here also keeps the registration from being read when there is none.
    if (!registration) return find(ways_on, screen).empty() ? "offers no registration" : "";
    // The first flaw found ends the search. The account comes last because its check leaves the
    // page that the others have judged.
    if (const auto flaw = find_flaw_in_choices(*registration, *settings, screen); !flaw.empty())
      return flaw;
    if (const auto flaw = find_flaw_in_banners(now, screen); !flaw.empty()) return flaw;
    if (const auto flaw = find_flaw_in_state(now, settings->switch_locked, screen); !flaw.empty())
      return flaw;
    return find_flaw_in_account(*registration, person);
  }

  static std::string find_flaw_in_choices(const registration::RegistrationInfo& registration,
                                          const settings::GlobalConfiguration& settings,
                                          const Screen& screen) {
    // A device that uses no virtual network is not checked for one.
    if (const auto& network = registration.virtual_network_in_use;
        network && !shows(screen, "VNET: " + *network))
      return "shows another virtual network than " + *network;
    // The name of a configuration is optional and has several forms; the window is held to it only
    // if it is a NamedConfig.
    const auto* configuration =
        settings.config_name ? std::get_if<settings::NamedConfig>(&*settings.config_name) : nullptr;
    if (configuration && !shows(screen, "Configuration: " + configuration->name))
      return "shows another configuration than " + configuration->name;
    const bool is_dns_only = settings.operation_mode == settings::OperationMode::DnsOverHttps ||
                             settings.operation_mode == settings::OperationMode::DnsOverTls;
    // The two texts exclude each other, and this looks for the wrong one: in a mode for DNS only,
    // "Your Internet" is the flaw, and in the other modes "Your DNS queries".
    if (shows(screen, is_dns_only ? "Your Internet" : "Your DNS queries"))
      return "tells of another mode than " + settings.operation_mode.to_text();
    // Whoever belongs to no organization may choose. In an organization nothing but an explicit
    // true allows it, so a missing setting counts as a refusal.
    const bool may_choose =
        !registration.account.organization() || settings.allow_mode_switch == true;
    // Equality is the flaw's absence: the picker "+Mode" must be there if the user may choose, and
    // must be missing if not.
    return may_choose == shows(screen, "+Mode") ? "" : "does not know who chooses the mode";
  }

  // These checks run one way: they object to a banner whose cause has gone, but do not demand one
  // whose cause is there, since it may come later or be hidden behind another.
  std::string find_flaw_in_banners(const std::string& status, const Screen& screen) const {
    if (status == "Connected" && shows(screen, "Awaiting WiFi authorization"))
      return "waits for a login that is over";
    // lacks_approval_ excuses these banners even while connected, because the tunnel can be up
    // without the approval.
    if (status == "Connected" && !lacks_approval_ &&
        (shows(screen, "Network extension ") || shows(screen, "VPN configuration ") ||
         shows(screen, "Approval required")))
      return "wants an approval that is there";
    return !has_session_expired_ && shows(screen, "Session expired") ? "wants a needless login"
                                                                     : "";
  }

  // The branches go from the most certain status to the least. Being connected or connecting
  // settles the matter early; whatever is left must offer a way on before its wording is judged.
  static std::string find_flaw_in_state(const std::string& status, bool is_switch_locked,
                                        const Screen& screen) {
    const bool is_switched_on = status == "Connected" || status == "Connecting";
    // Both sides are true or false together when all is right: a locked switch goes with no button
    // in ways_off, and a free one with at least one. If they differ, the lock tells which of the
    // two faults it is.
    if (is_switched_on && is_switch_locked != find(ways_off, screen).empty())
      return is_switch_locked ? "unlocks the switch" : "offers no way off";
    if (status == "Connected") return shows(screen, " Connected") ? "" : "does not say Connected";
    // An error may stay while the daemon tries again.
    if (status == "Connecting")
      return shows(screen, " Connecting") ? "" : "does not say Connecting";
    // This holds for each status other than Connected and Connecting, whether the user, a policy
    // or a failure brought it about.
    if (find(ways_on, screen).empty()) return "offers no way on";
    if (status == "Unable") return shows(screen, "QZ_") ? "" : "does not say what is wrong";
    // No code is demanded here, as the device is down without a failure; a pause counts as well as
    // a disconnection.
    return shows(screen, " Disconnected") || shows(screen, " Paused") ? "" : "is not " + status;
  }

  // The account stands on another page, so this goes there and back again. Without the return to
  // Home, the next look would judge the wrong page. A consumer has no organization, and "Account
  // type" is looked for in its place.
  static std::string find_flaw_in_account(const registration::RegistrationInfo& registration,
                                          Person& person) {
    person.press("Profile");
    const Screen profile = person.look();
    person.press("Home");
    const std::string wanted = registration.account.organization().value_or("Account type");
    return shows(profile, wanted) ? "" : "shows another account than " + wanted;
  }

  // The window gets time to catch up, so find_flaw() is asked until it gives an empty text. The
  // last flaw is kept outside the lambda, to be told when the wait fails. FAIL() returns from this
  // function alone; the loop of the walk stops through HasFailure().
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
    // This compares the daemon's own id with the devices that the service lists, so it is false
    // once the device has been removed there, even if the daemon does not know it yet.
    const std::string id = registration_id();
    return std::ranges::any_of(bed.devices(), [&](const auto& device) { return device.id == id; });
  }

  // Half of the time with the mouse, and else as a screen reader does.
  void use(Person& person, const std::string& control) {
    // This draws from the same generator as the choice of steps, so WALK_SEED governs it too. The
    // try_ forms are used since the control may have gone after the look.
    random_() % 2 == 0 ? person.try_to_click(control) : person.try_to_press(control);
  }
  void press_one_of(Person& person, const std::vector<std::string>& buttons) {
    // A screen with none of these buttons makes the step an empty one, which is no failure.
    if (const auto button = find(buttons, person.look()); !button.empty()) use(person, button);
  }
  // A picker that cannot be pressed now is left alone. Otherwise it is opened, the key moves by
  // one entry, and Return takes it: "Down" becomes "Down Return".
  void choose(Person& person, const std::string& picker, const std::string& key) {
    if (!shows(person.look(), "+" + picker)) return;
    use(person, picker);
    person.press_keys(key + " Return");
  }

  // Only a device that has listened hears of it, maybe later.
  void let_session_expire() {
    // The flag must not be set for a device that has not listened, or a wrong "Session expired"
    // would be excused later.
    if (bed.requests("notifications").empty()) return;
    has_session_expired_ = true;
    administrator_.let_sign_ins_expire();
  }
  void sign_in_again() {
    // There is nothing to renew without an expiry, and before the administrator has been heard the
    // news could still come after the new sign-in and bring the banner back.
    if (!has_session_expired_ || !administrator_.has_been_heard()) return;
    std::ignore = try_to_ask(request::NotifyGuildReauthComplete{{"acme.access.quorvane.example"}});
    has_session_expired_ = false;
  }

  // This has to run before enrolment, so that the daemon finds both the answer and the managed
  // setting from the start.
  void begin_with_extension() {
    has_extension_ = true;
    mac.answer_for_extension("approve");
    mac.write_managed_policy("<key>tunnel_provider</key><string>network_extension</string>");
  }
  // Without an approval the daemon carries the tunnel, and the app goes on showing what is missing.
  // It learns of the approval with the next attempt.
  void answer_for_extension(const std::string& answer) {
    // A walk that did not begin with the extension must not set lacks_approval_, which would
    // excuse banners without a reason.
    if (!has_extension_) return;
    mac.answer_for_extension(answer);
    lacks_approval_ = answer != "approve";
    if (!lacks_approval_) std::ignore = try_to_ask(request::Reconnect{});
  }

  // The name is printed before the step and appears in the message of a failure.
  struct Step {
    std::string name;
    std::function<void(Person& person)> take;
  };
  // The steps capture this fixture and change its flags, so the list is good for one test and must
  // not outlive it. Each step may find that it does not apply and then does nothing.
  std::vector<Step> steps() {
    std::vector<Step> all = {
        {"press what leads on", [this](Person& person) { press_one_of(person, ways_on); }},
        {"press what leads off", [this](Person& person) { press_one_of(person, ways_off); }},
        {"the next network", [this](Person& person) { choose(person, "VNET", "Down"); }},
        {"the network before", [this](Person& person) { choose(person, "VNET", "Up"); }},
        {"the next mode", [this](Person& person) { choose(person, "Mode", "Down"); }},
        {"the mode before", [this](Person& person) { choose(person, "Mode", "Up"); }},
        {"another configuration",
         [this](Person& person) { choose(person, "Configuration", "Down"); }},
        {"an expired session", [this](Person&) { let_session_expire(); }},
        {"vayl-cli signs in again", [this](Person&) { sign_in_again(); }},
        {"vayl-cli mode doh", [this](Person&) { mac.run_cli({"mode", "doh"}); }},
        {"vayl-cli connect", [this](Person&) { mac.run_cli({"connect"}); }},
        {"vayl-cli disconnect", [this](Person&) { mac.run_cli({"disconnect"}); }},
        {"a killed daemon", [this](Person&) { kill_and_start(); }},
        {"a removed device", [this](Person&) {
           // A device can be removed once; after that this step is an empty one until there is a
           // new registration.
           if (!is_known_to_service()) return;
           bed({"devices", "remove", registration_id()});
           mac.run_cli({"vnet"});  // asks the service
         }}};
    // These steps are commands to the test bed. The lambda copies the words, because the list they
    // come from is gone when steps() returns.
    for (const bed::Words& words :
         std::initializer_list<bed::Words>{{"edge", "stop"},
                                           {"edge", "start"},
                                           {"uplink", "none"},
                                           {"uplink", "cafe"},
                                           {"uplink", "home"},
                                           {"block", "all"},
                                           {"unblock"},
                                           {"portal", "redirect"},
                                           {"portal", "open"},
                                           {"policy", R"({"switch_locked": true})"},
                                           {"policy", R"({"switch_locked": false})"},
                                           {"policy", R"({"allow_mode_switch": false})"},
                                           {"policy", R"({"allow_mode_switch": true})"}})
      all.push_back(
          {fmt::format("{}", fmt::join(words, " ")), [this, words](Person&) { bed(words); }});
    // Two ways of refusing: one for the extension, one for its configuration. Both set
    // lacks_approval_, as all but "approve" do.
    for (const std::string answer : {"approve", "deny", "deny-configuration"})
      all.push_back(
          {"extension " + answer, [this, answer](Person&) { answer_for_extension(answer); }});
    return all;
  }

  // One seed fixes the kind of Mac, the steps and the way of pressing. A test without WALK_SEED
  // uses 1, so ordinary runs draw the same numbers.
  std::mt19937 random_{from_environment("WALK_SEED", 1)};

 private:
  const Administrator administrator_{bed};
  bool has_extension_ = false;
  bool lacks_approval_ = false;       // of the extension or the VPN configuration
  bool has_session_expired_ = false;  // and nobody has signed in again since
};

TEST_F(AppWalk, ShowsTheTruthAndAWayOn) {
  // Eight steps keep an ordinary run short; WALK_STEPS asks for more.
  const unsigned length = from_environment("WALK_STEPS", 8);
  // The mode picker and both networks are allowed at the beginning, so that the steps which use
  // them have something to do until a later policy forbids it.
  bed.set_policy(R"({"operation_mode": "VaylWithDnsOverHttps", "allow_mode_switch": true,
      "virtual_networks": {"default": ")" +
                 usual_network + R"(", "allowed": [")" + usual_network + R"(", ")" + other_network +
                 R"("]}})");
  // Three kinds of Mac: 0 has a managed choice between two configurations, 1 has the extension,
  // and 2 is enrolled with neither.
  const auto mac_of = random_() % 3;
  if (mac_of == 0) {
    // The choice is written before start(), so the daemon finds it at once, and registration is
    // waited for rather than asked for.
    mac.write_managed_policy(
        choice_of(configuration(bed, work, "acme") + configuration(bed, client, "globex")));
    start();
    wait_for_registration();
  } else {
    if (mac_of == 1) begin_with_extension();
    enrol();
  }
  Person person(mac);
  const auto choices = steps();
  // A failed expectation ends the walk, as later steps would only hide the state in which it
  // failed.
  for (unsigned count = 0; count < length && !HasFailure(); ++count) {
    const Step& step = choices[random_() % choices.size()];
    // std::endl flushes, so the step is known even if it hangs or crashes the test.
    std::cout << step.name << std::endl;
    step.take(person);
    expect_truth(person, step.name);
  }
  // This lifts the faults of the edge, the uplink, the block and the portal. The policies stay as
  // the walk has left them, so the way on must work under those too.
  for (const bed::Words& lifting :
       {bed::Words{"edge", "start"}, {"uplink", "home"}, {"unblock"}, {"portal", "open"}})
    bed(lifting);
  // Without the extension this does nothing; with it, it also asks the daemon to reconnect.
  answer_for_extension("approve");
  // One button is pressed for each look that finds no connection, as several may be needed in a
  // row, such as Log in and then Connect.
  bed::wait_until("a connection", [&] {
    if (status() == "Connected") return true;
    press_one_of(person, ways_on);
    return false;
  });
  expect_truth(person, "the end");
}

}  // namespace
}  // namespace scenarios
