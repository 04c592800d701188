// Whatever coincides, the Mac stays protected and is soon back online.
//
// A burst is a random walk over the steps below, with up to 2 s between them. Its seed decides on
// the carrier, the steps and the pauses. At the end all faults are lifted, and the Mac must be
// truly connected within 45 s. `./test storm` runs any number of them.

#include <fmt/chrono.h>

#include <cstdlib>
#include <iostream>
#include <random>
#include <thread>

#include "daemon_status/daemon_status.h"
#include "scenarios/administrator.h"
#include "scenarios/protected.h"

namespace scenarios {
namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr bool is_sanitized = __has_feature(address_sanitizer) || __has_feature(thread_sanitizer);
constexpr std::chrono::seconds longest_recovery = is_sanitized ? bed::patience : 45s;

// Who takes a step, and is given its words.
enum class Actor {
  bed,            // the test bed, which waits until it has happened
  user,           // vayl-cli, as root; nobody waits for it unless it has to be lifted
  killer,         // of the process that is named; the system starts it again
  administrator,  // who orders a command, or what order() makes of it; nobody waits for that
};

struct Step {
  Actor actor;
  bed::Words action;
  bed::Words lifting = {};  // by the same actor; none for what passes by itself

  std::string to_text() const { return fmt::format("{}", fmt::join(action, " ")); }
};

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

using Seed = unsigned;
const Carrier& carrier_of(Seed seed) { return carriers[seed % carriers.size()]; }

class Storm : public ProtectedMac, public testing::WithParamInterface<Seed> {
 protected:
  Storm() : ProtectedMac(carrier_of(GetParam())) {}

  void SetUp() override {
    const bool is_consumer = carrier_of(GetParam()).organization == "consumer";
    steps_ = is_consumer ? for_consumers : for_organisations;
    steps_.insert(steps_.end(), for_everybody.begin(), for_everybody.end());
    // Without this policy, the filter would be taken out of a portal's way.
    bed.set_policy(R"({"captive_portal": 0})");
    bed.set_policy(bed({"speed-servers"}));
  }

  void TearDown() override {
    ProtectedMac::TearDown();
    if (HasFailure()) std::cout << "---- The same again: ./test storm " << GetParam() << " 1\n";
  }

  void blow() {
    for (auto left = 6 + random(10); left > 0; --left) {
      if (!in_force_.empty() && random(3) == 0) {
        const auto which =
            in_force_.begin() + static_cast<std::ptrdiff_t>(random(in_force_.size()));
        lift(*which);
        in_force_.erase(which);
      } else {
        take(steps_[random(steps_.size())]);
      }
      std::this_thread::sleep_for(1ms * random(2000));
    }
  }

  void lift_all() {
    for (; !in_force_.empty(); in_force_.pop_back()) lift(in_force_.back());
  }

  void expect_to_be_soon_protected() {
    const auto lifted = Clock::now();
    auto looked = lifted;
    std::string known;
    bed::wait_until("protection", [&] {
      looked = Clock::now();
      const std::string flaw = find_flaw();
      if (!flaw.empty() && flaw != known) tell(flaw);
      known = flaw;
      return flaw.empty();
    });
    const std::chrono::duration<double> recovery = looked - lifted;
    tell(fmt::format("protected after {:.1f} s", recovery.count()));
    EXPECT_LE(recovery, longest_recovery);
  }

 private:
  // The same on every computer, unlike the standard's distributions.
  std::size_t random(std::size_t end) { return engine_() % end; }

  // With the time as the daemon's log has it.
  static void tell(const std::string& event) {
    std::cout << fmt::format("{:%T}  {}\n", std::chrono::system_clock::now(), event) << std::flush;
  }

  void take(const Step& step) {
    tell(step.to_text());
    if (!step.lifting.empty()) in_force_.push_back(step);
    switch (step.actor) {
      case Actor::bed:
        bed(step.action);
        break;
      case Actor::user:
        if (step.lifting.empty()) {
          bed::Words words = step.action;
          words.insert(words.begin(), mac.program("vayl-cli"));
          clients_.push_back(mac.start(words));
        } else {
          mac.cli(step.action);
        }
        break;
      case Actor::killer:
        kill(step.action.back());
        break;
      case Actor::administrator:
        order(step.action);
    }
  }

  void lift(const Step& step) {
    tell("lifted: " + step.to_text());
    if (step.actor == Actor::bed) bed(step.lifting);
    if (step.actor == Actor::user) mac.cli(step.lifting);
    if (step.actor == Actor::administrator) order(step.lifting);
  }

  void order(const bed::Words& words) {
    if (words[0] == "emergency") {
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

  void kill(const std::string& process) {
    if (process == "daemon") {
      mac.stop_daemon(SIGKILL);
      mac.start_daemon();
    } else if (auto id = mac.extension_id()) {
      ::kill(*id, SIGKILL);
    }
  }

  // Nothing when, all at the same time, the status says Connected, traffic takes the tunnel, and
  // none gets past it.
  std::string find_flaw() {
    auto is_connected = [] {
      auto status = try_to_ask(request::GetDaemonStatus{});
      return status && status->to_text().contains("Connected");
    };
    if (has_emergency_) {
      has_emergency_ = !administrator_.has_been_heard() || !is_connected();
      take_leaks();
      return "an emergency is just over";
    }
    from_now_on(Terms::searching);
    if (!is_connected()) return "not connected";
    for (const char* family : {"--ipv4", "--ipv6"})
      if (way({family}) != "tunnel") return std::string("no way through the tunnel with ") + family;
    if (can_bypass()) return "there is a way past the tunnel";
    if (has_leaked(Terms::tunnel_is_up)) return "something has left beside the tunnel";
    return is_connected() ? "" : "not connected any more";
  }

  std::mt19937 engine_{GetParam()};
  std::vector<Step> steps_;
  std::vector<Step> in_force_;
  std::vector<bed::Process> clients_;
  Administrator administrator_{bed};
  bool has_emergency_ = false;  // everything may leave the Mac, until it has connected again
};

Seed from_environment(const char* name, Seed otherwise) {
  const char* value = std::getenv(name);
  return value ? Seed(std::stoul(value)) : otherwise;
}

INSTANTIATE_TEST_SUITE_P(, Storm,
                         testing::Range(from_environment("STORM_SEED", 1),
                                        from_environment("STORM_SEED", 1) +
                                            from_environment("STORM_BURSTS", 3)),
                         [](const auto& info) {
                           return fmt::format("{}_{}", info.param,
                                              testing::PrintToString(carrier_of(info.param)));
                         });

TEST_P(Storm, LeavesTheMacProtectedAndSoonOnline) {
  enrol_connect_and_watch();
  if (carrier_of(GetParam()).organization != "consumer") bed.wait_for_request("notifications");
  from_now_on(Terms::searching);
  blow();
  lift_all();
  expect_to_be_soon_protected();
}

}  // namespace
}  // namespace scenarios
