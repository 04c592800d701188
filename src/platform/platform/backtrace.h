// Where the code of this process stands, and where it threw.
//
//   } catch (const std::exception& failure) {
//     auto stack = platform::thrown_at(std::current_exception());

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace platform {

// The addresses of the calls on a thread's stack, the innermost first. Needs no memory.
class Backtrace {
 public:
  Backtrace() = default;
  // Without the functions below the one that `return_address` leads to: a function passes its own,
  // __builtin_return_address(0), to begin with its caller. May be called in a signal handler.
  static Backtrace from(const void* return_address);

  std::span<const std::uintptr_t> addresses() const { return {addresses_.data(), size_}; }

 private:
  std::array<std::uintptr_t, 64> addresses_ = {};
  std::size_t size_ = 0;
};

// Where the exception was thrown, as long as few others were thrown since. For one that was never
// thrown it may be where an earlier one was.
std::optional<Backtrace> thrown_at(const std::exception_ptr& exception);

struct StackFrame {
  std::uintptr_t address = 0;
  std::string function;  // empty if unknown, as the file
  std::string file;
  int line = 0;
};

// One address stands for several functions that were compiled into one. Slow the first time.
std::vector<StackFrame> describe(const Backtrace& backtrace);

}  // namespace platform
