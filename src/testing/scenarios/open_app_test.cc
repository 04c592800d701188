// The app stays open for days, over a connection with light traffic. `./test endurance` takes half
// an hour for it.

#include <fmt/format.h>

#include <filesystem>
#include <iostream>
#include <thread>

#include "platform/paths.h"
#include "scenarios/flavour.h"
#include "scenarios/levels.h"
#include "scenarios/person.h"
#include "scenarios/protected.h"

namespace scenarios {
namespace {

using Clock = std::chrono::steady_clock;

// Tolerances: the memory that the heap keeps varies, and a periodic job may be under way.
constexpr std::size_t passing_kilobytes = 4'000;
constexpr std::size_t passing = 5;  // descriptors or threads

class OpenApp : public Protected {
 protected:
  struct Program {
    int process;
    std::string name;
    std::vector<Levels> levels;  // at each look
  };

  // Returns after that time, in which the user has looked at one page after the other.
  static void use(Person& user, Clock::duration time) {
    const auto end = Clock::now() + time;
    while (Clock::now() < end) {
      for (const char* page : {"Diagnostics", "Settings", "Connectivity", "Profile", "Home"}) {
        user.press(page);
        std::this_thread::sleep_for(std::chrono::seconds(3));
      }
    }
  }

  // The installed programs that run.
  static std::vector<Program> find_programs() {
    std::vector<Program> found;
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
      std::error_code is_no_process;
      const auto file = std::filesystem::read_symlink(entry.path() / "exe", is_no_process);
      if (file.native().starts_with(platform::resolve("/Applications/")))
        found.push_back({std::stoi(entry.path().filename()), file.filename(), {}});
    }
    return found;
  }
  static void look_at(std::vector<Program>& programs) {
    for (Program& program : programs) program.levels.push_back(Levels::of(program.process));
  }

  static void print(const std::vector<Program>& programs) {
    constexpr const char* line = "{:32}{:>24}{:>18}{:>18}\n";
    std::cout << fmt::format(line, "begin, middle and end", "memory in kB", "descriptors",
                             "threads");
    for (const auto& [process, name, levels] : programs) {
      auto row = [&](std::size_t Levels::* level, int width) {
        std::string text;
        for (const Levels& each : levels) text += fmt::format("{:>{}}", each.*level, width);
        return text;
      };
      std::cout << fmt::format(line, name, row(&Levels::kilobytes, 8), row(&Levels::descriptors, 6),
                               row(&Levels::threads, 6));
    }
  }
};
TELL_WITH(OpenApp, any_protocol());

TEST_P(OpenApp, LeavesEveryProcessLevel) {
  const std::chrono::seconds time = std::chrono::minutes(from_environment("ENDURANCE_MINUTES", 1));
  enrol_connect_and_watch();
  from_now_on(Terms::searching);  // an overloaded machine may lose the tunnel for a moment
  Person user(mac);
  user.see("Connected");
  auto traffic = mac.start({"sh", "-c", R"(
      while sleep 1; do curl --silent --output /dev/null https://site.example; done)"});
  use(user, std::chrono::minutes(1));  // pools and caches fill

  auto programs = find_programs();
  look_at(programs);
  use(user, time / 2);
  look_at(programs);
  use(user, time / 2);
  look_at(programs);
  print(programs);
  for (const auto& [process, name, levels] : programs) {
    const Levels &begin = levels.front(), &end = levels.back();
    // A sanitizer keeps what has been freed.
    if (!is_sanitized) EXPECT_LE(end.kilobytes, begin.kilobytes + passing_kilobytes) << name;
    EXPECT_LE(end.descriptors, begin.descriptors + passing) << name;
    EXPECT_LE(end.threads, begin.threads + passing) << name;
  }
}

}  // namespace
}  // namespace scenarios
