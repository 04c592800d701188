// A process that is killed while it logs and rolls its files.

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

#include "logger/background_writer.h"
#include "logger/rolling_file.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace logger {
namespace {

using namespace std::chrono_literals;

constexpr RollingLimits limits = {.size = 100'000};

std::string line(int number) {
  return "line " + std::to_string(number) + std::string(number % 200, '.') + "\n";
}

[[noreturn]] void log_forever(const std::string& path) {
  auto writer = BackgroundWriter::start(RollingFile::open(path, limits).value());
  for (int number = 0;; ++number) {
    writer->write(line(number));
    if (number % 1000 == 0) writer->flush();  // keep up, so that no line is dropped
  }
}

// Appends the numbers of the lines; a line that is not whole is a failure.
void read_lines(const std::string& path, std::vector<int>& numbers) {
  std::ifstream file(path);
  for (std::string text; std::getline(file, text);) {
    numbers.push_back(std::atoi(text.c_str() + 5));
    ASSERT_EQ(text + (file.eof() ? "" : "\n"), line(numbers.back())) << path;
  }
}

TEST(LogFiles, HoldWholeLinesAfterTheProcessWasKilled) {
  for (int round = 0; round < 12; ++round) {
    platform::TemporaryRoot root;
    auto path = platform::resolve("/log.txt");
    auto child = fork();
    if (child == 0) log_forever(path);
    while (!std::filesystem::exists(path + ".1")) {
      ASSERT_EQ(waitpid(child, nullptr, WNOHANG), 0);
      std::this_thread::sleep_for(1ms);
    }
    std::this_thread::sleep_for(round * 500us);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);

    std::vector<int> numbers;
    for (auto suffix : {".3", ".2", ".1"}) read_lines(path + suffix, numbers);
    std::ignore = RollingFile::open(path, limits).value();  // as the next process does
    read_lines(path, numbers);
    for (std::size_t i = 1; i < numbers.size(); ++i) ASSERT_EQ(numbers[i], numbers[i - 1] + 1);
  }
}

}  // namespace
}  // namespace logger
