/*
 * Checks what log statements evaluate and write, and how a call site gets its target. Capture
 * stands in as the subscriber and gives the lines back as text. Expected targets contain this
 * file's own module path, so moving or renaming the file changes them.
 */
#include "events/log.h"

#include <gmock/gmock.h>

#include <chrono>
#include <filesystem>
#include <system_error>

#include "events/capture.h"

using testing::ElementsAre;
using namespace std::chrono_literals;

namespace events {
namespace {

enum class Colour { red };
std::string_view to_text(Colour) { return "red"; }

struct Failure {
  std::string to_text() const { return "it broke"; }
  std::string to_debug() const { return "Failure(7)"; }
};

struct Request {
  std::string to_debug() const { return "Request { id: 3 }"; }
};

struct Secret {
  std::string value;
};
// A type with neither text form, and pointers, alone or in a list, must be refused at compile
// time.
static_assert(!Loggable<Secret>);
static_assert(!Loggable<const int*>);
static_assert(!Loggable<std::vector<const int*>>);

TEST(Log, WritesMessagesAndFields) {
  Capture log;
  std::string host = "a.example";
  std::optional<int> unset;
  std::uint8_t bytes[] = {1, 171, 255};

  LOG_INFO("Started");
  LOG_WARN("{} of {} connections to {}", 2, 3.5, host);
  // Control characters in the literal stay as they are, while the escape character in the argument
  // is written out as \x1b.
  LOG_WARN("Names:\n\t{}", "\x1b[31mred");
  LOG_ERROR("No way").with("error", Failure()).with("as", debug(Failure())).with("of", Request());
  LOG_TRACE("").with("colour", Colour::red).with("unset", unset).with("set", std::optional(true));
  LOG_DEBUG("Slow").with("took", 1500ms).with("of", 20us).with("path", std::filesystem::path("/a"));
  // Bytes are shown in hexadecimal, so 171 becomes ab. The newline in the field's text comes out
  // as a backslash and an n.
  LOG_DEBUG_TO("dex", "Read").with("bytes", std::vector(bytes, bytes + 3)).with("text", "1\n2");
  if (unset) LOG_INFO("Not braced");
  LOG_INFO("Lists").with("ports", std::vector{1, 2}).with("names", std::set<std::string>{"b", "a"});
  LOG_DEBUG("Lost").with("error", std::make_error_code(std::errc::timed_out)).with("n", -1);

  EXPECT_THAT(log.lines(),
              ElementsAre("INFO events::log_test: Started",
                          "WARN events::log_test: 2 of 3.5 connections to a.example",
                          "WARN events::log_test: Names:\n\t\\x1b[31mred",
                          "ERROR events::log_test: No way error=it broke as=Failure(7) "
                          "of=Request { id: 3 }",
                          "TRACE events::log_test: colour=red set=true",
                          "DEBUG events::log_test: Slow took=1.5s of=20µs path=/a",
                          "DEBUG dex: Read bytes=[01 ab ff] text=1\\n2",
                          R"(INFO events::log_test: Lists ports=[1, 2] names=["a", "b"])",
                          "DEBUG events::log_test: Lost error=Connection timed out n=-1"));
}

// The three calls share one static call site, so this also checks that it asks again when the
// subscriber changes: a capture of another target refuses it, then one that matches evaluates the
// argument and the field once each.
TEST(Log, EvaluatesNothingThatNobodyWants) {
  int evaluated = 0;
  auto evaluate = [&] { return ++evaluated; };
  auto line = [&] { LOG_INFO("{}", evaluate()).with("field", evaluate()); };
  line();
  {
    Capture elsewhere("other");
    line();
  }
  EXPECT_EQ(evaluated, 0);
  Capture here("events");
  line();
  EXPECT_EQ(evaluated, 2);
}

TEST(Log, IsOneStatement) {
  Capture log;
  if (log.lines().empty())
    LOG_INFO("then");
  else
    LOG_INFO("else");
  EXPECT_THAT(log.lines(), ElementsAre("INFO events::log_test: then"));
}

// An argument may log itself, and may take long texts with it.
TEST(Log, Nests) {
  Capture log;
  auto long_text = [](char c) {
    LOG_DEBUG("Making {}", std::string(1, c));
    return std::string(1000, c);
  };
  // long_text('a') runs before the outer draft exists and long_text('b') while it is open, so both
  // inner lines arrive first. A thousand characters exceed the 384 bytes inside Fields, which
  // covers its heap path.
  LOG_INFO("Made {}", long_text('a')).with("b", long_text('b'));
  EXPECT_THAT(log.lines(),
              ElementsAre("DEBUG events::log_test: Making a", "DEBUG events::log_test: Making b",
                          "INFO events::log_test: Made " + std::string(1000, 'a') +
                              " b=" + std::string(1000, 'b')));
}

// What follows the last src/ counts. Then the layer goes, and for libs and gui the area too:
// src/gui/logic/state/cached.cc shrinks to state/cached.cc. A path without src/ keeps just its
// file name.
TEST(CallSite, TargetIsTheModulePath) {
  struct Case {
    const char* file;
    const char* target;
  } cases[] = {
      {"/home/me/src/vayl/src/libs/settings/settings/queries.cc", "settings::queries"},
      {"src/libs/telemetry/logger/logger.cc", "logger"},
      {"src/gui/logic/state/cached.cc", "state::cached"},
      {"../../src/base/async/task.h", "async::task"},
      {"/tmp/build/debug/src/apps/vayl_svc/main.cc", "vayl_svc"},
      {"probe.cc", "probe"},
  };
  for (auto [file, target] : cases) {
    EXPECT_EQ(CallSite(Level::info, nullptr, nullptr, file, 1).target(), target);
  }
}

// The character after the prefix decides: dex::schema goes on with a colon and matches,
// dex_commands::command with an underscore and doesn't. A target given by name, such as
// dex_upload, needs the prefix alone.
TEST(CallSite, AModuleBelongsToATopicByWholeNamesOnly) {
  auto is_dex = [](const char* target, const char* file) {
    return CallSite(Level::info, target, nullptr, file, 1).belongs_to("dex");
  };
  EXPECT_TRUE(is_dex(nullptr, "src/libs/diagnostics/dex/dex.cc"));
  EXPECT_TRUE(is_dex(nullptr, "src/libs/diagnostics/dex/schema.cc"));
  EXPECT_FALSE(is_dex(nullptr, "src/libs/diagnostics/dex_commands/command.cc"));
  EXPECT_TRUE(is_dex("dex_upload", "any.cc"));
}

}  // namespace
}  // namespace events
