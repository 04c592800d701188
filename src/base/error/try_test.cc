/*
 * Checks what TRY and CO_TRY yield, what they return on an error, and that leaving in the middle
 * of an expression destroys whatever was already built. The coroutine tests run on a minimal Task:
 * awaiting one starts it, Pause parks its handle in `paused`, run() resumes that handle, and a
 * finished task hands control to the one awaiting it. `paused` is a single global, so only one
 * chain of tasks can be in flight at a time.
 */
#include "error/try.h"

#include <gtest/gtest.h>

#include <coroutine>
#include <memory>
#include <optional>
#include <vector>

using error::Error;
using error::Result;

namespace {

enum class Refusal { odd };
std::string_view to_text(Refusal) { return "odd"; }

std::expected<int, Refusal> half(int value) {
  if (value % 2 != 0) return std::unexpected(Refusal::odd);
  return value / 2;
}

Result<> check(bool fine) {
  if (!fine) return std::unexpected("not fine");
  return {};
}

// Counts the objects of this type that live, to see that an early return destroys everything.
struct Counted {
  Counted() { ++living; }
  Counted(const Counted&) { ++living; }
  ~Counted() { --living; }
  static inline int living = 0;
  std::string memory = "longer than what a string keeps in itself";
};

int sum(const Counted&, int a, const Counted&, int b) { return a + b; }

// Braced initialisers run in order, so when `b` fails, the three members before it are already
// built.
struct Halves {
  Counted before;
  int a;
  std::vector<Counted> between;
  int b;
};

}  // namespace

TEST(Try, GivesTheValueOrReturnsTheError) {
  auto quarter = [](int value) -> std::expected<int, Refusal> {
    // 12 gives 6, then 3. For 6 the inner TRY gives 3 and the outer one returns the Refusal as it
    // is, since no context turns it into an Error.
    return TRY(half(TRY(half(value))));
  };
  EXPECT_EQ(quarter(12), 3);
  EXPECT_EQ(quarter(6).error(), Refusal::odd);

  auto described = [](int value) -> Result<int> {
    TRY(check(value != 0), "value " + std::to_string(value));
    return TRY(half(value), "failed to halve " + std::to_string(value));
  };
  EXPECT_EQ(described(4), 2);
  EXPECT_EQ(described(3).error().to_text(), "failed to halve 3: odd");
  EXPECT_EQ(described(0).error().to_text(), "value 0: not fine");
}

TEST(Try, MovesTemporariesAndCopiesVariables) {
  auto take = []() -> Result<std::string> {
    Result<std::unique_ptr<std::string>> made = std::make_unique<std::string>("text");
    // A unique_ptr can't be copied, so this compiles only if TRY passes the rvalue on and moves
    // the value out. A named variable, as below, is copied and keeps its text.
    std::unique_ptr<std::string> owner = TRY(std::move(made));
    Result<std::string> kept = *owner;
    std::string copy = TRY(kept);
    return copy + *kept;
  };
  EXPECT_EQ(take(), "texttext");
}

TEST(Try, ReturnsFromTheMiddleOfAnExpression) {
  auto add = [](int a, int b) -> Result<int> {
    // The order in which arguments are evaluated is unspecified, so the calls below make each TRY
    // fail in turn.
    return sum(Counted(), TRY(half(a)), Counted(), TRY(half(b)));
  };
  EXPECT_EQ(add(2, 4), 3);
  EXPECT_EQ(add(2, 3).error().to_text(), "odd");
  EXPECT_EQ(add(1, 4).error().to_text(), "odd");
  EXPECT_EQ(Counted::living, 0);

  auto halves = [](int a, int b) -> Result<Halves> {
    return Halves{.before = {}, .a = TRY(half(a)), .between = {{}, {}}, .b = TRY(half(b))};
  };
  EXPECT_EQ(halves(2, 4)->b, 2);
  EXPECT_EQ(halves(2, 3).error().to_text(), "odd");
  EXPECT_EQ(Counted::living, 0);
}

// ---- Coroutines: the least task that can wait, resumed by the test. ----

namespace {

template <class T>
struct Task {
  struct promise_type {
    Task get_return_object() { return Task{Handle::from_promise(*this)}; }
    std::suspend_always initial_suspend() noexcept { return {}; }
    auto final_suspend() noexcept {
      struct Continue {
        bool await_ready() noexcept { return false; }
        // Suspending here keeps the frame, and `result` in it, until ~Task destroys it. Returning
        // the waiter resumes it directly; for the outermost task that is the no-op coroutine,
        // which brings control back to run().
        std::coroutine_handle<> await_suspend(Handle done) noexcept {
          return done.promise().waiter;
        }
        void await_resume() noexcept {}
      };
      return Continue{};
    }
    void unhandled_exception() { std::terminate(); }
    void return_value(T value) { result.emplace(std::move(value)); }

    std::optional<T> result;
    std::coroutine_handle<> waiter = std::noop_coroutine();
  };
  using Handle = std::coroutine_handle<promise_type>;

  explicit Task(Handle made) : handle(made) {}
  Task(Task&& other) noexcept : handle(std::exchange(other.handle, nullptr)) {}
  ~Task() {
    if (handle) handle.destroy();
  }

  bool await_ready() { return false; }
  std::coroutine_handle<> await_suspend(std::coroutine_handle<> waiter) {
    handle.promise().waiter = waiter;
    return handle;
  }
  // Moves the result out of the frame, so a task can be awaited once.
  T await_resume() { return std::move(*handle.promise().result); }

  Handle handle;
};

// Where the coroutine that waits for the test is.
std::coroutine_handle<> paused;
struct Pause {
  bool await_ready() { return false; }
  void await_suspend(std::coroutine_handle<> handle) { paused = handle; }
  void await_resume() {}
};

Task<std::expected<int, Refusal>> half_later(int value) {
  co_await Pause();
  co_return half(value);
}

template <class T>
T run(Task<T> task) {
  // Runs to the first Pause. The loop then clears `paused` before each resume, because the resumed
  // coroutine may set it again: quarter_later(12) pauses twice, once in each half_later().
  task.handle.resume();
  while (!task.handle.done()) std::exchange(paused, nullptr).resume();
  return std::move(*task.handle.promise().result);
}

Task<Result<int>> quarter_later(int value) {
  int first = CO_TRY(co_await half_later(value), "first half of " + std::to_string(value));
  co_return CO_TRY(co_await half_later(first));
}

Task<Result<int>> add_later(int a, int b) {
  // The temporaries live in the coroutine's frame while it waits, and an early co_return must
  // destroy them there too.
  co_return sum(Counted(), CO_TRY(co_await half_later(a)), Counted(),
                CO_TRY(co_await half_later(b)));
}

Task<Result<Halves>> halve_later(int a, int b) {
  co_return Halves{.before = {},
                   .a = CO_TRY(co_await half_later(a)),
                   .between = {{}, {}},
                   .b = CO_TRY(co_await half_later(b))};
}

}  // namespace

TEST(CoTry, GivesTheValueOrReturnsTheError) {
  EXPECT_EQ(run(quarter_later(12)), 3);
  EXPECT_EQ(run(quarter_later(3)).error().to_text(), "first half of 3: odd");
  EXPECT_EQ(run(quarter_later(6)).error().to_text(), "odd");
}

TEST(CoTry, WaitsAndReturnsInTheMiddleOfAnExpression) {
  EXPECT_EQ(run(add_later(2, 4)), 3);
  EXPECT_EQ(run(add_later(2, 3)).error().to_text(), "odd");
  EXPECT_EQ(run(add_later(1, 4)).error().to_text(), "odd");
  EXPECT_EQ(Counted::living, 0);

  EXPECT_EQ(run(halve_later(2, 4))->b, 2);
  EXPECT_EQ(run(halve_later(2, 3)).error().to_text(), "odd");
  EXPECT_EQ(Counted::living, 0);
}
