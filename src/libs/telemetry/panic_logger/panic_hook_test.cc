// Each way to panic, in a process of its own.

#include "panic_logger/panic_hook.h"

#include <gmock/gmock.h>
#include <signal.h>

#include <filesystem>
#include <thread>

#include "async/runtime.h"
#include "events/subscriber.h"
#include "events/text_line.h"
#include "fs/file.h"
#include "panic_logger/panic_logger.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"

namespace panic_logger {
namespace {

using testing::HasSubstr;

// Writes each event as one line to stderr, because that is the output of the child process that
// EXPECT_EXIT matches.
struct StandardError final : events::Subscriber {
  events::Interest interest(const events::CallSite&) override { return events::Interest::always; }
  void on_event(const events::Event& event) override {
    text::Buffer line;
    events::append_line(line, event);
    line += '\n';
    std::fwrite(line.view().data(), 1, line.size(), stderr);
  }
};

// Without inlining the function keeps a frame of its own, which the tests look for by name in the
// backtrace. The vector is empty, so at(1) throws std::out_of_range.
[[gnu::noinline]] int broken_invariant() { return std::vector<int>().at(1); }

// The co_return makes this a coroutine, so the exception is thrown while the task runs.
async::Task<> failing_task() {
  broken_invariant();
  co_return;
}

void fail_in_a_task() {
  async::Runtime runtime;
  runtime.block_on(failing_task());
}
// The exception leaves the thread's function, which makes the runtime library call
// std::terminate() on that thread.
void fail_in_a_thread() { std::jthread(broken_invariant).join(); }
void call_abort() { std::abort(); }
// A std::thread that is destroyed while joinable calls std::terminate(). No exception is in flight
// then, so on_terminate() takes its other branch.
void forget_a_thread() {
  std::thread([] {});
}

class Panics : public testing::Test {
 protected:
  Panics() { std::filesystem::create_directories(paths::crash_reports_path()); }

  // Fails, and returns what the one crash file says.
  static SentryEventDiskFormat fail(void (*how)(), const char* logged) {
    // An exception that leaves how() meets noexcept and so ends in std::terminate(); otherwise the
    // death test would catch it. The subscriber comes first, as install() requires.
    auto in_a_process = [&]() noexcept {
      events::install(std::make_shared<StandardError>());
      auto guard = install();
      how();
    };
    // The process that dies is a child, so this one goes on and can read the file that the child
    // left.
    EXPECT_EXIT(in_a_process(), testing::KilledBySignal(SIGABRT), logged);
    std::vector<std::filesystem::path> files(
        std::filesystem::directory_iterator(paths::crash_reports_path()), {});
    // A second file would mean that one failure was reported twice. EXPECT_EQ does not stop the
    // test, but at(0) throws if there is no file.
    EXPECT_EQ(files.size(), 1);
    auto text = fs::read_to_string_nofollow(files.at(0)).value();
    return record::from_json<SentryEventDiskFormat>(text).value();
  }

  platform::TemporaryRoot root_;
};

// on_uncaught() reports the exception. The async::TaskFailed that follows only marks the last
// words as reported, so neither on_terminate() nor on_abort() adds another file.
TEST_F(Panics, InATaskAreReportedOnce) {
  auto event = fail(fail_in_a_task,
                    "no-filter: vector::_M_range_check: .*"
                    "panic.file=.*panic_hook_test.cc panic.line=[0-9]+ backtrace=.*broken_inv");
  EXPECT_EQ(event.event_type, EventType::Panic);
  EXPECT_EQ(event.source, EventSource::Daemon);
  EXPECT_THAT(event.event.to_json(), HasSubstr("panic_hook_test.cc"));
}

TEST_F(Panics, ThatNobodyCatches) {
  fail(fail_in_a_thread, "no-filter: vector::_M_range_check: .* backtrace=.*broken_invariant");
}

TEST_F(Panics, ByTheStandardLibrary) {
  fail(forget_a_thread,
       "no-filter: std::terminate\\(\\) was called .* backtrace=.*forget_a_thread");
}

// Here on_terminate() is not involved: the handler of SIGABRT reports, then raises the signal
// again with its default action.
TEST_F(Panics, ByAbort) {
  fail(call_abort, "no-filter: abort\\(\\) was called .* backtrace=.*call_abort");
}

TEST(PanicMessage, IsThatOfExceptionsAndTexts) {
  EXPECT_EQ(get_panic_message(std::make_exception_ptr(std::runtime_error("a"))), "a");
  EXPECT_EQ(get_panic_message(std::make_exception_ptr("b")), "b");
  EXPECT_EQ(get_panic_message(std::make_exception_ptr(std::string("c"))), "c");
  EXPECT_EQ(get_panic_message(std::make_exception_ptr(4)), std::nullopt);
}

}  // namespace
}  // namespace panic_logger
