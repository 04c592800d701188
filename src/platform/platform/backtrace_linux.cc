/*
 * Walks the stack into an array of fixed size, and separately turns the addresses into functions,
 * files and lines with libbacktrace. Only the second step builds strings and vectors and reads
 * debug information.
 */
#include "platform/backtrace.h"

#include <backtrace.h>
#include <cxxabi.h>
#include <unwind.h>

#include <cstdlib>
#include <memory>

namespace platform {

namespace {

// A symbol that cannot be demangled is returned as it is. The demangler allocates its result with
// malloc, hence the free.
std::string demangled(const char* symbol) {
  int status = 0;
  std::unique_ptr<char, decltype(&std::free)> name(
      abi::__cxa_demangle(symbol, nullptr, nullptr, &status), &std::free);
  return name ? name.get() : symbol;
}

// Reads the debug information of this program once, and keeps it.
backtrace_state* symbols() {
  // The 1 lets several threads use the state at once. The library has no call to release it.
  static backtrace_state* const state =
      backtrace_create_state(nullptr, 1, [](void*, const char*, int) {}, nullptr);
  return state;
}

// Called for each function inlined at the address, the innermost first; returning 0 asks for the
// next.
int add_frame(void* frames, std::uintptr_t address, const char* file, int line,
              const char* function) {
  static_cast<std::vector<StackFrame>*>(frames)->push_back(
      {address, function ? demangled(function) : "", file ? file : "", line});
  return 0;
}

}  // namespace

Backtrace Backtrace::from(const void* return_address) {
  struct Walk {
    std::uintptr_t first;
    Backtrace found;
  } walk = {.first = reinterpret_cast<std::uintptr_t>(return_address), .found = {}};
  _Unwind_Backtrace(
      [](_Unwind_Context* context, void* data) {
        auto& [first, found] = *static_cast<Walk*>(data);
        int is_exact = 0;
        auto address = _Unwind_GetIPInfo(context, &is_exact);
        // Frames are skipped until the wanted one, which sets `first` to 0 and so lets itself and
        // the later ones through. If it never turns up, the trace stays empty.
        if (address == first) first = 0;
        if (first != 0) return _URC_NO_REASON;
        // Of a stack deeper than the array, the innermost 64 frames are kept.
        if (address == 0 || found.size_ == found.addresses_.size()) return _URC_END_OF_STACK;
        // The address after a call may belong to the next line already.
        found.addresses_[found.size_++] = is_exact ? address : address - 1;
        return _URC_NO_REASON;
      },
      &walk);
  return walk.found;
}

std::vector<StackFrame> describe(const Backtrace& backtrace) {
  std::vector<StackFrame> frames;
  for (auto address : backtrace.addresses()) {
    auto before = frames.size();
    backtrace_pcinfo(symbols(), address, add_frame, [](void*, const char*, int) {}, &frames);
    // An address without debug information still gets an entry, and frames.back() below then
    // belongs to this address.
    if (frames.size() == before) frames.push_back({.address = address});
    // The outermost of them has a symbol, whose name is complete.
    backtrace_syminfo(
        symbols(), address,
        [](void* frame, std::uintptr_t, const char* name, std::uintptr_t, std::uintptr_t) {
          if (name) static_cast<StackFrame*>(frame)->function = demangled(name);
        },
        [](void*, const char*, int) {}, &frames.back());
  }
  return frames;
}

}  // namespace platform
