#include "panic_logger/panic_hook.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>

#include "async/runtime.h"
#include "events/subscriber.h"
#include "panic_logger/crash_reporter.h"
#include "platform/descriptor.h"

namespace panic_logger {

namespace {

// A process that is about to end reports it from a thread that was started for this. The one that
// failed may hold any lock, that of the allocator included, or be in a signal handler; so it fills
// this, writes a byte to the thread's pipe and waits for a limited time.
struct LastWords {
  std::array<char, 1024> description = {};
  std::size_t size = 0;  // of the description
  platform::Backtrace backtrace;
  std::atomic<bool> begun = false;
  std::atomic<bool> reported = false;
  int bell = -1;
};
constinit LastWords last_words;

constinit std::terminate_handler terminate_before = nullptr;

void report_last_words(const platform::Descriptor& bell) {
  char rung = 0;
  while (read(bell.get(), &rung, 1) != 1) {
  }
  report_panic({last_words.description.data(), last_words.size}, last_words.backtrace);
  events::flush();
  last_words.reported = true;
}

// Async-signal-safe. The first failure counts: what follows is mostly its consequence.
void say_last_words(std::string_view description, const platform::Backtrace& backtrace) {
  if (!last_words.begun.exchange(true)) {
    description = description.substr(0, last_words.description.size());
    std::ranges::copy(description, last_words.description.begin());
    last_words.size = description.size();
    last_words.backtrace = backtrace;
    if (write(last_words.bell, "!", 1) != 1) return;
  }
  for (int i = 0; i < 500 && !last_words.reported; ++i) {
    timespec pause = {.tv_sec = 0, .tv_nsec = 10'000'000};
    nanosleep(&pause, nullptr);
  }
}

[[noreturn]] void on_terminate() {
  if (auto thrown = std::current_exception()) {
    try {
      std::rethrow_exception(thrown);
    } catch (const async::TaskFailed&) {
      // on_uncaught() has reported it
      last_words.begun = last_words.reported = true;
    } catch (...) {
      auto place = platform::thrown_at(thrown);
      say_last_words(
          get_panic_message(thrown).value_or("something that is no exception was thrown"),
          place ? *place : platform::Backtrace::from(nullptr));
    }
  } else {
    say_last_words("std::terminate() was called", platform::Backtrace::from(nullptr));
  }
  terminate_before();
  std::abort();
}

// The signal has its default action again, and takes it when this returns.
void on_abort(int signal) {
  say_last_words("abort() was called", platform::Backtrace::from(nullptr));
  raise(signal);
}

void on_uncaught(const std::exception_ptr& thrown) {
  report_panic(get_panic_message(thrown).value_or("something that is no exception was thrown"),
               platform::thrown_at(thrown).value_or(platform::Backtrace()));
}

void install() {
  auto pipe = platform::open_pipe();
  if (!pipe) throw std::system_error(pipe.error(), "no pipe for the panic hook");
  last_words.bell = pipe->writer.release();
  std::thread(report_last_words, std::move(pipe->reader)).detach();

  std::ignore = platform::Backtrace::from(nullptr);  // the first needs memory
  terminate_before = std::set_terminate(on_terminate);
  struct sigaction action = {};
  action.sa_handler = on_abort;
  action.sa_flags = SA_RESETHAND;
  sigaction(SIGABRT, &action, nullptr);
  async::set_uncaught_handler(on_uncaught);
}

}  // namespace

void install_panic_hook() {
  static std::once_flag once;
  std::call_once(once, install);
}

std::optional<std::string> get_panic_message(const std::exception_ptr& payload) {
  if (!payload) return std::nullopt;
  try {
    std::rethrow_exception(payload);
  } catch (const std::exception& exception) {
    return exception.what();
  } catch (const char* text) {
    return text;
  } catch (const std::string& text) {
    return text;
  } catch (...) {
    return std::nullopt;
  }
}

}  // namespace panic_logger
