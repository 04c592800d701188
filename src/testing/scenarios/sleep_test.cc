// A Mac that sleeps for hours, and what its user was allowed for some of them.

#include <thread>

#include "bed/mac_clock.h"
#include "scenarios/protected.h"

namespace scenarios {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::Gt;
using testing::Le;

// The system tells of a wake-up before the network is there. It may also be late with that, or wake
// for a moment in the night without a word.
enum class Message { in_time, late, never };

class Sleep : public Protected {
 protected:
  void SetUp() override { bed::write_clock(bed::ClockNumber::slept, {}); }

  void sleep_for(std::chrono::hours time) {
    bed({"sleep"});
    bed({"uplink", "none"});
    bed::write_clock(bed::ClockNumber::slept, slept_ += time);
  }
  void wake_up(const std::string& network) {
    bed({"wake"});
    bed({"uplink", network});
  }
  // The same when something that was allowed has ended meanwhile. The daemon loads its rules in
  // several steps then. A Mac's network takes longer than that, at least a second.
  void wake_up_after_end(const std::string& network, Message message) {
    if (message == Message::in_time) bed({"wake"});
    bed::wait_until("the rules after the end of what was allowed",
                    [&] { return has_loaded_rules_since_end(); });
    std::this_thread::sleep_for(1s);
    bed({"uplink", network});
    if (message == Message::late) bed({"wake"});
    ends_ = count_ends();
  }

 private:
  std::size_t count_ends() const {
    std::size_t count = 0;
    const std::string log = mac.daemon_log();
    for (auto at = log.find(" expired, reverting"); at != log.npos;
         at = log.find(" expired, reverting", at + 1))
      ++count;
    return count;
  }
  bool has_loaded_rules_since_end() const {
    const std::string log = mac.daemon_log();
    return count_ends() > ends_ &&
           log.find("pf ruleset apply timing", log.rfind(" expired, reverting")) != log.npos;
  }

  std::chrono::hours slept_{};
  std::size_t ends_ = 0;
};
// The extension has a process of its own, which would not have slept.
TELL_WITH(Sleep, std::vector{any_protocol().front()});

TEST_P(Sleep, CountsForAnAdministratorsCode) {
  bed.set_policy(R"({"switch_locked": true})");
  enrol_for_carrier();
  for (auto message : {Message::in_time, Message::late, Message::never}) {
    wait_for_protection();
    mac.cli({"override", "unlock", bed({"override-code", bed.devices().at(0).id})});
    switch_off();
    sleep_for(16h);
    wake_up("home");
    bed::wait_until("the network", [&] { return way() == "direct"; });
    EXPECT_THAT(ask(request::GetOverrideEnd{}), AllOf(Gt(7 * 3600), Le(8 * 3600)));

    watch();
    sleep_for(8h);
    take_leaks();  // those of the evening, which the code allowed
    from_now_on(Terms::searching);
    wake_up_after_end("home", message);
    wait_for_protection();
    stop_watching();
  }
}

TEST_P(Sleep, CountsForAccessToTheLocalNetwork) {
  bed.set_policy(R"({"exclude": [{"address": "203.0.113.77/32"}], "lan_allow_minutes": 30})");
  enrol_for_carrier();
  switch_on();
  const auto server = mac.start({"python3", "-m", "http.server", "8445"});
  const bed::Words neighbour = {"nsenter", "--net=" + bed({"namespace", "router"}), "sh", "-c"};
  const auto asks = [&](const std::string& script) {
    bed::Words words = neighbour;
    words.push_back("ask() { curl --silent --output /dev/null --max-time 1 http://$1:8445; }; " +
                    script);
    return words;
  };
  EXPECT_NE(mac.run(asks("ask 192.168.1.2")).status, 0);

  for (auto message : {Message::in_time, Message::late, Message::never}) {
    mac.cli({"override", "local-network", "allow"});
    bed::wait_until("a neighbour at home",
                    [&] { return mac.run(asks("ask 192.168.1.2")).status == 0; });
    sleep_for(15h);
    const auto stranger =
        mac.start(asks("while sleep 0.05; do ask 10.20.0.2 && echo reached; done"));
    wake_up_after_end("cafe", message);
    wait_for_protection();
    EXPECT_EQ(stranger.output(), "");
    bed({"uplink", "home"});
    wait_for_protection();
  }
}

}  // namespace
}  // namespace scenarios
