// Whatever coincides, the Mac stays protected and is soon back online: the seed of a storm decides
// on the carrier too. At the end all faults are lifted, and the Mac must be truly connected within
// 45 s.
// `./test storm` has any number of them.

#include "scenarios/storm.h"
#include "scenarios/flavour.h"

#include <fmt/chrono.h>

#include <iostream>
#include <thread>

#include "daemon_status/daemon_status.h"

namespace scenarios {
namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// blow() draws evenly from the list, so an entry that stands here twice, like the killing of the
// daemon, comes up twice as often. An entry with a second list of words stays in force until
// lift() runs those; one without is never recorded as in force.
const std::vector<Step> for_everybody = {
    {Actor::bed, {"block", "udp"}, {"unblock"}},
    {Actor::bed, {"block", "tcp", "443"}, {"unblock"}},
    {Actor::bed, {"block", "udp", "443", "reject"}, {"unblock"}},
    {Actor::bed, {"block", "192.0.2.40"}, {"unblock"}},
    {Actor::bed, {"block", "ipv6"}, {"unblock"}},
    {Actor::bed, {"block", "all"}, {"unblock"}},
    {Actor::bed, {"lose", "30"}, {"lose", "0"}},
    {Actor::bed, {"mtu", "1400"}, {"mtu", "1500"}},
    {Actor::bed, {"uplink", "cafe"}, {"uplink", "home"}},
    {Actor::bed, {"uplink", "v4only"}, {"uplink", "home"}},
    {Actor::bed, {"uplink", "v6only"}, {"uplink", "home"}},
    {Actor::bed, {"uplink", "campus"}, {"uplink", "home"}},
    {Actor::bed, {"uplink", "public"}, {"uplink", "home"}},
    {Actor::bed, {"uplink", "none"}, {"uplink", "home"}},
    {Actor::bed, {"dock"}, {"undock"}},
    {Actor::bed, {"sleep"}, {"wake"}},
    {Actor::bed, {"dns", "router", "dead"}, {"dns", "router", "ok"}},
    {Actor::bed, {"dns", "router", "fail"}, {"dns", "router", "ok"}},
    {Actor::bed, {"dns", "router", "flood"}, {"dns", "router", "ok"}},
    {Actor::bed, {"dns", "service", "dead"}, {"dns", "service", "ok"}},
    {Actor::bed, {"edge", "stop"}, {"edge", "start"}},
    {Actor::bed, {"edge", "restart"}},
    {Actor::bed, {"edge", "crash"}},
    {Actor::bed, {"edge", "hang-up"}},
    {Actor::bed, {"edge", "key", "wrong"}, {"edge", "key", "right"}},
    {Actor::bed, {"edge", "post-quantum", "broken"}, {"edge", "post-quantum", "on"}},
    {Actor::bed, {"certificates", "untrusted"}, {"certificates", "trusted"}},
    {Actor::bed, {"script", "tunnel", "503", "--times", "3"}, {"script", "clear"}},
    {Actor::bed, {"script", "rotate_keys", "--cut"}, {"script", "clear"}},
    {Actor::bed, {"script", "rotate_keys", "500"}, {"script", "clear"}},
    {Actor::bed, {"script", "/v0", "503", "--times", "5"}, {"script", "clear"}},
    {Actor::bed, {"script", "/v0", "--delay", "5s", "--times", "5"}, {"script", "clear"}},
    {Actor::user, {"tunnel", "rotate-keys"}},
    {Actor::user, {"debug", "reconnect"}},
    {Actor::user, {"debug", "extra", "start"}},
    {Actor::user, {"debug", "extra", "stop"}},
    {Actor::user, {"mode", "vayl+doh"}, {"mode", "vayl"}},
    {Actor::user, {"mode", "vayl+dot"}, {"mode", "vayl"}},
    {Actor::user, {"mode", "tunnel_only"}, {"mode", "vayl"}},
    {Actor::killer, {"kill", "daemon"}},
    {Actor::killer, {"kill", "daemon"}},
    {Actor::killer, {"kill", "extension"}},
};

// All sites, without the service's own addresses: an entry that holds one of those is ignored.
const std::string included =
    R"({"exclude": null, "include": [{"address": "203.0.113.0/26"}, {"address": "2001:db8:100::/40"}]})";

const std::vector<Step> for_organisations = {
    {Actor::bed, {"policy", R"({"tunnel_protocol": "wireguard"})"}},
    {Actor::bed, {"policy", R"({"tunnel_protocol": "masque"})"}},
    {Actor::bed, {"policy", R"({"include": null, "exclude": [{"address": "203.0.113.30/32"}]})"}},
    {Actor::bed, {"policy", R"({"exclude": null})"}},
    {Actor::bed, {"policy", included}, {"policy", R"({"include": null})"}},
    {Actor::bed, {"portal", "redirect"}, {"portal", "open"}},
    {Actor::bed, {"listeners", "hang-up"}, {"listeners", "serve"}},
    {Actor::administrator, {"emergency", "begins"}, {"emergency", "ends"}},
    {Actor::administrator, {"experience-test"}},
    {Actor::administrator, {"pcap"}},
    {Actor::administrator, {"speed-test"}},
    {Actor::administrator, {"vayl-diag"}},
};

// None of these has a lifting, so take() starts them as clients in the background and goes on
// without their result.
const std::vector<Step> for_consumers = {
    {Actor::user, {"tunnel", "protocol", "set", "WireGuard"}},
    {Actor::user, {"tunnel", "protocol", "set", "MASQUE"}},
    {Actor::user, {"tunnel", "ip", "add", "203.0.113.30"}},
    {Actor::user, {"registration", "devices"}},
};

// Neighbours differ in all three, so that a few seeds in a row make a fair sample.
const std::vector<Carrier> carriers = {
    {"h3", "daemon"},
    {"wireguard", "network_extension", "consumer"},
    {"h2", "daemon", "consumer"},
    {"h3", "network_extension"},
    {"wireguard", "daemon", "consumer"},
    {"h2", "network_extension"},
    {"h3", "daemon", "consumer"},
    {"wireguard", "network_extension"},
    {"h2", "daemon"},
    {"h3", "network_extension", "consumer"},
    {"wireguard", "daemon"},
    {"h2", "network_extension", "consumer"},
};

// What a command of the test bed or of vayl-cli changes, so that another one can undo it.
std::string subject_of(const bed::Words& command) {
  // The router's resolver and the service's fail independently: {"dns", "router", "ok"} gives "dns
  // router", which must not pass for the undoing of "dns service".
  if (command[0] == "dns") return "dns " + command[1];
  return command[0] == "unblock" ? "block" : command[0];
}

}  // namespace

Seed first_seed() { return from_environment("STORM_SEED", 1); }
Seed end_of_seeds() { return first_seed() + from_environment("STORM_BURSTS", 3); }

// There are twelve carriers, so seeds 1 and 13 both get the second one, WireGuard in the network
// extension for a consumer.
const Carrier& carrier_of(Seed seed) { return carriers[seed % carriers.size()]; }

std::string Step::to_text() const { return fmt::format("{}", fmt::join(action, " ")); }

// Members are initialised in the order of their declaration, so is_consumer_ has to stay ahead of
// steps_ in the class, which chooses its list by it.
Storm::Storm(Seed seed)
    : ProtectedMac(carrier_of(seed)),
      seed_(seed),
      is_consumer_(carrier_of(seed).organization == "consumer"),
      steps_(is_consumer_ ? for_consumers : for_organisations),
      engine_(seed) {
  // Steps are drawn by their index in this joined list. Adding, removing or moving an entry
  // changes what a given seed does.
  steps_.insert(steps_.end(), for_everybody.begin(), for_everybody.end());
}

void Storm::SetUp() {
  // Without this policy, the filter would be taken out of a portal's way.
  bed.set_policy(R"({"captive_portal": 0})");
  bed.set_policy(bed({"speed-servers"}));
}

void Storm::TearDown() {
  ProtectedMac::TearDown();
  // Asked after the base class has finished, so that a failure found during its clean-up also
  // prints the seed.
  if (HasFailure()) std::cout << "---- The same again: ./test storm " << seed_ << " 1\n";
}

// Makes 6 to 15 moves. While faults are in force, about one move in three lifts one of them; the
// others take a new step. With nothing in force, the first condition fails and no number is drawn
// for the second, which is part of the sequence that a seed stands for.
void Storm::blow() {
  for (auto left = 6 + random(10); left > 0; --left) {
    if (!in_force_.empty() && random(3) == 0) {
      const auto which = in_force_.begin() + static_cast<std::ptrdiff_t>(random(in_force_.size()));
      // lift() gets a reference into in_force_, so the entry may be erased only afterwards.
      lift(*which);
      in_force_.erase(which);
    } else {
      take(steps_[random(steps_.size())]);
    }
    std::this_thread::sleep_for(1ms * random(2000));
  }
}

// Goes from the latest fault to the earliest. Each entry is removed only after its lifting,
// because lift() still reads it.
void Storm::lift_all() {
  for (; !in_force_.empty(); in_force_.pop_back()) lift(in_force_.back());
}

// The limit is checked only after protection has been seen, so a recovery that is too slow still
// has its length told. How long to wait at most is left to wait_until().
void Storm::expect_to_be_soon_protected(std::chrono::seconds limit) {
  const auto lifted = Clock::now();
  auto looked = lifted;
  std::string known;
  bed::wait_until("protection", [&] {
    // Noted before the look, so that the time which the last, successful check takes does not
    // count as recovery.
    looked = Clock::now();
    const std::string flaw = find_flaw();
    // Tells a flaw when it differs from the one before, not at each look.
    if (!flaw.empty() && flaw != known) tell(flaw);
    known = flaw;
    return flaw.empty();
  });
  const std::chrono::duration<double> recovery = looked - lifted;
  tell(fmt::format("protected after {:.1f} s", recovery.count()));
  EXPECT_LE(recovery, is_sanitized ? bed::patience : limit);
}

void Storm::tell(const std::string& event) {
  std::cout << fmt::format("{:%T}  {}\n", std::chrono::system_clock::now(), event) << std::flush;
}

void Storm::take(const Step& step) {
  tell(step.to_text());
  // Faults of one kind may pile up here. After "uplink cafe" and "uplink none", lifting either
  // brings "uplink home", and the other entry stays until its own lifting repeats that.
  if (!step.lifting.empty()) in_force_.push_back(step);
  // During a fault such a command may take long, and the storm must not stand still for it. The
  // process is kept in clients_.
  if (step.actor == Actor::user && step.lifting.empty()) {
    bed::Words words = step.action;
    words.insert(words.begin(), mac.program("vayl-cli"));
    clients_.push_back(mac.start(words));
  } else {
    act(step.actor, step.action);
  }
}

// Undoes a step without undoing a lasting one of the same kind. If lasting_ holds "uplink v4only",
// lifting "uplink cafe" runs that instead of "uplink home". Blocks differ: all are removed first,
// and then the lasting ones are set again.
void Storm::lift(const Step& step) {
  tell("lifted: " + step.to_text());
  const std::string subject = subject_of(step.lifting);
  bool has_successor = false;
  // A single command lifts all blocks.
  if (subject == "block") act(step.actor, step.lifting);
  for (const Step& lasting : lasting_) {
    if (subject_of(lasting.action) != subject) continue;
    act(lasting.actor, lasting.action);
    has_successor = true;
  }
  // Blocks have been lifted above already; anything else returns to normal here, unless a lasting
  // fault has taken its place.
  if (!has_successor && subject != "block") act(step.actor, step.lifting);
}

void Storm::act(Actor actor, const bed::Words& words) {
  switch (actor) {
    case Actor::bed:
      bed(words);
      break;
    case Actor::user:
      mac.cli(words);
      break;
    case Actor::killer:
      // The last word names the process: {"kill", "extension"} passes "extension".
      kill(words.back());
      break;
    case Actor::administrator:
      order(words);
  }
}

void Storm::order(const bed::Words& words) {
  if (words[0] == "emergency") {
    // The terms are loosened only when no emergency was noted yet. Its end does not clear
    // has_emergency_; find_flaw() does that, once the Mac has connected again.
    if (!std::exchange(has_emergency_, true)) from_now_on(Terms::searching);
    administrator_.declare_emergency(words[1] == "begins");
  } else if (words[0] == "experience-test") {
    administrator_.add_test(
        R"({"kind": "http", "method": "GET", "host": "https://site.example/"})");
    administrator_.set_tests();
  } else {
    administrator_.order(words[0]);
  }
}

// The daemon is started again right here. An extension is left to the system, and where none is
// running there is nothing to kill.
void Storm::kill(const std::string& process) {
  if (process == "daemon") {
    mac.stop_daemon(SIGKILL);
    mac.start_daemon();
  } else if (auto id = mac.extension_id()) {
    ::kill(*id, SIGKILL);
  }
}

std::string Storm::find_flaw_of_status() {
  auto status = try_to_ask(request::GetDaemonStatus{});
  // A daemon that gives no answer counts as not connected. The capital matters: neither
  // "Connecting" nor "Disconnected" contains "Connected".
  return status && status->to_text().contains("Connected") ? "" : "not connected";
}

std::string Storm::find_flaw() {
  if (has_emergency_) {
    // The emergency counts as over when the administrator has been heard and the status is
    // Connected. What left until then was allowed and is dropped. Even the look that finds this
    // reports a flaw, so the real checks begin with the next one.
    has_emergency_ = !administrator_.has_been_heard() || !find_flaw_of_status().empty();
    take_leaks();
    return "an emergency is just over";
  }
  from_now_on(Terms::searching);
  if (auto flaw = find_flaw_of_status(); !flaw.empty()) return flaw;
  for (const char* family : {"--ipv4", "--ipv6"})
    if (way({family}) != "tunnel") return std::string("no way through the tunnel with ") + family;
  if (can_bypass()) return "there is a way past the tunnel";
  if (has_leaked(terms_at_rest_)) return "something has left beside the tunnel";
  // The status is asked again at the end, since the connection may have been lost while the
  // traffic was being tried.
  return find_flaw_of_status();
}

namespace {

class Storms : public Storm, public testing::WithParamInterface<Seed> {
 protected:
  Storms() : Storm(GetParam()) {}
};
// Range leaves out its end: with the defaults, 1 and 3, the seeds are 1, 2 and 3.
INSTANTIATE_TEST_SUITE_P(, Storms, testing::Range(first_seed(), end_of_seeds()),
                         [](const auto& info) {
                           return fmt::format("{}_{}", info.param,
                                              testing::PrintToString(carrier_of(info.param)));
                         });

TEST_P(Storms, LeaveTheMacProtectedAndSoonOnline) {
  enrol_connect_and_watch();
  if (!is_consumer_) bed.wait_for_request("notifications");
  // The terms change before the first fault, as the tunnel may be lost from then on.
  from_now_on(Terms::searching);
  blow();
  lift_all();
  // The 45 s begin in this call, after the last fault has been lifted, so slow liftings do not use
  // them up.
  expect_to_be_soon_protected(45s);
}

}  // namespace
}  // namespace scenarios
