// A daemon runs for months, and connects many times a day.

#include "scenarios/levels.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <limits>

#include "scenarios/flavour.h"
#include "scenarios/protected.h"

namespace scenarios {

Levels Levels::of(int process) {
  const std::filesystem::path folder = "/proc/" + std::to_string(process);
  Levels levels;
  std::ifstream status(folder / "status");
  for (std::string name; status >> name;) {
    if (name == "RssAnon:") status >> levels.kilobytes;
    if (name == "Threads:") status >> levels.threads;
    status.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
  }
  if (levels.threads == 0) throw std::runtime_error("the levels of a process are not known");
  levels.descriptors = std::distance(std::filesystem::directory_iterator(folder / "fd"), {});
  return levels;
}

namespace {

// A few kB a round go into the samples of the statistics and the ring of the DNS log, until those
// are full. A sanitizer adds up to 40 of its own; it finds smaller leaks when the daemon ends.
constexpr std::size_t most_kilobytes_a_round = is_sanitized ? 80 : 12;

std::size_t occurrences(const std::string& text, const std::string& part) {
  std::size_t count = 0;
  for (auto at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++count;
  return count;
}

class Endurance : public Protected {
 protected:
  void SetUp() override {
    // A sanitizer keeps freed memory, frames and call stacks, beside which a leak would not show.
    const char* given = std::getenv("ASAN_OPTIONS");
    const std::string options = std::string(given ? given : "") +
                                ":quarantine_size_mb=1:thread_local_quarantine_size_kb=64"
                                ":detect_stack_use_after_return=0:malloc_context_size=2";
    setenv("ASAN_OPTIONS", options.c_str(), 1);
  }

  // The status comes from one client that listens: asking for it would take longer than connecting.
  void connect_and_disconnect(int rounds) {
    auto told = mac.start({mac.program("vayl-cli"), "--listen", "status"});
    auto wait_for = [&](const std::string& status) {
      bed::wait_until(status, [&] {
        const std::string all = told.output();
        const auto last = all.rfind("Status update: ");
        return last != all.npos && all.substr(last).contains(status);
      });
    };
    for (int round = 0; round < rounds; ++round) {
      ask(request::SetAlwaysOn{true});
      wait_for(": Connected");
      ask(request::SetAlwaysOn{false});
      wait_for("Manual Disconnection");
    }
    wait_until_retired();
  }

  std::string tasks() { return mac.cli({"debug", "task-dump"}); }
  std::size_t task_count() { return occurrences("\n" + tasks(), "\ntask "); }
  Levels levels() const { return Levels::of(mac.daemon_id()); }
};
TELL_WITH(Endurance, any_protocol());

TEST_P(Endurance, TwoHundredConnectionsLeaveMemoryDescriptorsAndTasksLevel) {
  const std::string network = mac.network_state();
  enrol_for_carrier();
  connect_and_disconnect(50);  // pools and caches fill
  const auto tasks_before = task_count();
  const Levels before = levels();

  connect_and_disconnect(150);
  // The last connection may still be ending, and a periodic job may be under way. A leak
  // would show 150 times.
  constexpr int passing = 5;
  EXPECT_NO_THROW(bed::wait_until("the tasks", [&] {
    return task_count() <= tasks_before + passing;
  })) << tasks();
  bed::wait_until("the descriptors",
                  [&] { return levels().descriptors <= before.descriptors + passing; });
  EXPECT_LT(levels().kilobytes, before.kilobytes + 150 * most_kilobytes_a_round);
  EXPECT_GE(bed.requests("tunnel").size(), 200u);
  EXPECT_EQ(mac.network_state(), network);
}

}  // namespace
}  // namespace scenarios
