// A chain of coroutines, each waiting for the next; only the innermost can go on. A spawned task is
// one chain, and so is every arm of a select that is a Task. Internal to the runtime.

#pragma once

#include <coroutine>
#include <exception>
#include <source_location>
#include <string>

#include "async/future.h"
#include "async/inherited.h"

namespace async::detail {

// The part that every coroutine of a chain has in its frame.
struct Link {
  std::coroutine_handle<> coroutine;
  Chain* chain = nullptr;      // set when it starts
  Link* awaited_by = nullptr;  // null for the outermost
  std::source_location waits_at = {};
  std::exception_ptr thrown;
};

class Chain {
 public:
  Chain();
  Chain(const Chain&) = delete;
  ~Chain();

  // Runs the innermost coroutine, and those it calls and returns to, until one waits. True when the
  // outermost has returned.
  bool run(Context& context) noexcept;

  void begin(Link& outermost);
  // The two ends of a call: `callee` becomes the innermost, and gives way to its caller.
  std::coroutine_handle<> enter(Link& callee, Link& caller) noexcept;
  std::coroutine_handle<> leave(Link& callee) noexcept;

  // The running coroutine awaits a future: asks it at once, and if need be before each later run.
  template <Future F>
  bool poll(F& future) noexcept {
    return !exhausted() && future.poll(*context_);
  }
  template <Future F>
  void wait_for(F& future) noexcept {
    future_ = &future;
    poll_ = [](void* self, Context& context) noexcept {
      return static_cast<F*>(self)->poll(context);
    };
  }

  // The places where its coroutines wait, the outermost first, then the chains they wait for.
  void describe(std::string& text, int depth) const;

  InheritedValue::List inherited;

  // The innermost chain that this thread is running, if any.
  static Chain* current();

 private:
  // A task that never has to wait would keep its thread for ever. After some hundred outcomes in
  // one run, a chain makes it queue up behind the others. Each chain counts its own: a select must
  // not take an arm that is ready for one that waits.
  bool exhausted() noexcept;
  void move_into(Chain* outer) noexcept;

  Context* context_ = nullptr;  // while it runs
  TaskCore* task_ = nullptr;    // since the first run
  int outcomes_left_ = 0;
  Link* innermost_ = nullptr;  // null before the start and after the end
  void* future_ = nullptr;     // what the innermost waits for; null when it can go on
  bool (*poll_)(void*, Context&) noexcept = nullptr;

  // The chains that were last run inside a wait of this one.
  Chain* first_inner_ = nullptr;
  Chain* outer_ = nullptr;
  Chain* next_sibling_ = nullptr;
  Chain** place_ = nullptr;  // what points to this one, when there is an outer chain
};

}  // namespace async::detail
