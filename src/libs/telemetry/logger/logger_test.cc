/*
 * Drives the logger against real files under a temporary root and reads them back to see which
 * lines arrived. The first block sets up a topic whose file cannot be opened, the second changes
 * the dynamic filter while the logger runs. Each block calls events::install(nullptr) before its
 * guard goes, so that the next setup finds no subscriber in place.
 */
#include "logger/logger.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "async/testing.h"
#include "events/log.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace logger {
namespace {

using testing::HasSubstr;
using testing::Not;
using namespace std::chrono_literals;

std::string read(const std::string& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

ASYNC_TEST_ON_THREADS(Logger, WritesWhatItsFiltersSay) {
  platform::TemporaryRoot root;
  setenv("NO_COLOR", "1", 1);
  auto main = platform::resolve("/main.txt");
  auto dynamic = platform::resolve("/dynamic.txt");
  auto topic = platform::resolve("/topic.txt");
  auto filters = async::channel<std::string>(1);
  auto records = async::channel<json::Value>(1);
  auto set_up = [&](const std::string& path, async::Receiver<std::string> receiver) {
    DaemonLogLayerConfig topics;
    topics.add_targeted_layer({.path = path, .target = "topic"});
    return setup_logger(main, topics, {dynamic, std::move(receiver)}, {records.sender, {}});
  };

  {
    // A directory at the topic's path makes opening the file fail, yet the setup must succeed and
    // report the error in the main log.
    std::filesystem::create_directory(topic);
    auto without_one = set_up(topic, async::channel<std::string>(1).receiver);
    CO_ASSERT(without_one);
    LOG_INFO_TO("topic", "a line that nobody can read");
    events::install(nullptr);
  }
  EXPECT_THAT(read(main), HasSubstr("ERROR logger: A log file cannot be opened path=" + topic +
                                    " error=Is a directory (os error 21)\n"));
  // Frees the path, so that the next setup can create the topic's file there.
  std::filesystem::remove(topic);

  {
    auto guard = set_up(topic, std::move(filters.receiver));
    CO_ASSERT(guard);
    // Fails because the first setup, whose guard still lives, is the installed one.
    auto second = set_up(topic, async::channel<std::string>(1).receiver);
    CO_ASSERT(!second);
    EXPECT_EQ(second.error().to_text(), "failed to set global default subscriber");

    LOG_TRACE("before");
    std::ignore = co_await filters.sender.send("logger=trace");
    while (!read(main).contains("Setting new filter")) co_await async::sleep(1ms);
    // The notice in the main log is not taken as proof that the filter is in force, so the line is
    // repeated until one gets through.
    while (!read(dynamic).contains("after")) {
      LOG_TRACE("after");
      co_await async::sleep(1ms);
    }
    LOG_INFO_TO("topic", "the last line");
    events::install(nullptr);
  }
  EXPECT_THAT(read(main), HasSubstr("DEBUG logger: Setting new filter on dynamic layer "
                                    "new_filter=logger=trace new_env_filter=logger=trace "
                                    "span_config=new | enter | exit | close\n"));
  EXPECT_THAT(read(dynamic), Not(HasSubstr("before")));
  EXPECT_THAT(read(topic), HasSubstr(" INFO topic: the last line\n"));
}

}  // namespace
}  // namespace logger
