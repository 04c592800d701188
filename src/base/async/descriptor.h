// File descriptors that tasks wait for: sockets, pipes, and whatever else the system reports as
// ready. The classes for TCP, UDP and so on stand on this one, and so may any other system call:
//
//   auto size = co_await descriptor.io(Direction::read, [&] { return ::recvmsg(...); });
//
// The call is made while its task runs: at once, and after "would block" again when the descriptor
// is ready. Nothing goes on in between, so an operation that is dropped has taken nothing and
// leaves its buffers alone.

#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "async/future.h"
#include "async/polled.h"
#include "platform/descriptor.h"
#include "platform/result.h"

namespace async {

enum class Direction : std::uint8_t { read, write };

namespace detail {

// Calls answer as the system does, with -1 and errno, or with a Result.
template <std::signed_integral T>
platform::Result<T> to_result(T answer) {
  if (answer < 0) return platform::last_error();
  return answer;
}
template <class T>
platform::Result<T> to_result(platform::Result<T> answer) {
  return answer;
}
template <class Call>
using ResultOf = decltype(to_result(std::declval<Call&>()()));

}  // namespace detail

// Any number of tasks may use a descriptor, in both directions at once; it outlives what they
// await. It belongs to the runtime in which it was first waited for.
class Descriptor {
 public:
  Descriptor() = default;  // of nothing
  // Makes the descriptor non-blocking.
  explicit Descriptor(platform::Descriptor opened);
  // A copy of a descriptor whose file other processes use too, such as the terminal. It stays
  // blocking, as it would become non-blocking for them as well; instead, the system is asked before
  // each call. A call then blocks only if it writes more than PIPE_BUF bytes.
  static Descriptor shared(int descriptor);
  Descriptor(Descriptor&&) noexcept = default;
  Descriptor& operator=(Descriptor&& other) noexcept;
  ~Descriptor();

  int get() const { return opened_.get(); }
  bool is_shared() const { return shared_; }

  // Completes when `call` has succeeded, or failed for good.
  template <class Call>
  auto io(Direction direction, Call call) {
    return polled(
        [this, direction, call = std::move(call)](Waiter& waiter, Context& context) mutable {
          return poll_io(direction, call, waiter, context);
        });
  }

  // The same for futures that do more than one call. Answers nothing when the call would block;
  // the waiter is woken when it is worth another try.
  template <class Call>
  std::optional<detail::ResultOf<Call>> poll_io(Direction direction, Call& call, Waiter& waiter,
                                                Context& context) noexcept {
    if (waiter.waiting() || is_blocked(direction, waiter, context)) return std::nullopt;
    auto result = detail::to_result(call());
    while (!result && result.error() == std::errc::interrupted) result = detail::to_result(call());
    if (result || result.error() != std::errc::operation_would_block) return result;
    if (auto failure = wait(direction, waiter, context)) return std::unexpected(failure);
    return std::nullopt;
  }

 private:
  struct Readiness;

  // Whether a call is known to be in vain: the reactor is still to report that it is not.
  bool is_blocked(Direction direction, Waiter& waiter, Context& context) noexcept;
  std::error_code wait(Direction direction, Waiter& waiter, Context& context) noexcept;

  platform::Descriptor opened_;
  bool shared_ = false;
  std::shared_ptr<Readiness> readiness_;
};

}  // namespace async
