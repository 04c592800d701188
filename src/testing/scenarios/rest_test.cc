// The real daemon rests, with the system's own network under it. quiet_day_test.cc tells a whole
// day, but without the connectivity actor, which follows the system. `./test endurance` rests
// longer.

#include <algorithm>
#include <thread>

#include "scenarios/flavour.h"
#include "scenarios/product.h"

namespace scenarios {
namespace {

struct State {
  const char* name;
  std::vector<bed::Words> trouble;  // what the test bed does, once the Mac is connected
  int lines = 60;                   // in the daemon's log, each minute
  int requests = 5;                 // to the service, each minute
};
void PrintTo(const State& state, std::ostream* out) { *out << state.name; }

class Rest : public Product, public testing::WithParamInterface<State> {};

TEST_P(Rest, CostsLittle) {
  const State& state = GetParam();
  const int minutes = static_cast<int>(from_environment("ENDURANCE_MINUTES", 1));
  enrol();
  mac.cli({"connect"});
  mac.wait_for_status("Connected");
  for (const bed::Words& command : state.trouble) bed(command);
  std::this_thread::sleep_for(std::chrono::seconds(20));  // until all have reacted

  auto lines = [this] { return std::ranges::count(mac.daemon_log(), '\n'); };
  const auto lines_before = lines();
  const auto requests_before = bed.requests().size();
  std::this_thread::sleep_for(std::chrono::minutes(minutes));
  EXPECT_LE(lines() - lines_before, minutes * state.lines);
  EXPECT_LE(bed.requests().size() - requests_before, std::size_t(minutes * state.requests));
}

INSTANTIATE_TEST_SUITE_P(
    , Rest,
    testing::Values(State{.name = "Connected"},
                    State{.name = "NoNetwork", .trouble = {{"uplink", "none"}}, .requests = 0}),
    [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace scenarios
