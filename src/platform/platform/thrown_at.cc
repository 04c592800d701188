// Remembers where exceptions are thrown, by standing before the function that every throw calls,
// those in the standard library included.

#include <dlfcn.h>

#include <algorithm>
#include <mutex>
#include <typeinfo>

#include "platform/backtrace.h"

namespace {

using Throw = void (*)(void*, std::type_info*, void (*)(void*));

struct Thrown {
  const void* exception = nullptr;
  platform::Backtrace place;
};

// The latest; a ring.
constinit std::mutex mutex;
constinit Thrown latest[16];
constinit std::size_t next = 0;

void remember(const void* exception, const platform::Backtrace& place) {
  std::lock_guard lock(mutex);
  latest[next++ % std::size(latest)] = {exception, place};
}

bool is_in_this_image(Throw function) {
  Dl_info ours, theirs;
  return dladdr(&next, &ours) && dladdr(reinterpret_cast<void*>(function), &theirs) &&
         ours.dli_fbase == theirs.dli_fbase;
}

}  // namespace

// NOLINTBEGIN(bugprone-reserved-identifier)
extern "C" {

// The sanitizers' own, where there is one.
[[gnu::weak]] void ___interceptor___cxa_throw(void*, std::type_info*, void (*)(void*));

[[noreturn, gnu::visibility("default")]] void __cxa_throw(void* exception, std::type_info* type,
                                                          void (*destroy)(void*)) {
  remember(exception, platform::Backtrace::from(__builtin_return_address(0)));
  // In a program this stands before the sanitizers' function, in a shared library behind it.
  static const auto throw_it =
      ___interceptor___cxa_throw && is_in_this_image(&___interceptor___cxa_throw)
          ? &___interceptor___cxa_throw
          : reinterpret_cast<Throw>(dlsym(RTLD_NEXT, "__cxa_throw"));
  throw_it(exception, type, destroy);
  __builtin_unreachable();
}

}  // extern "C"
// NOLINTEND(bugprone-reserved-identifier)

namespace platform {

std::optional<Backtrace> thrown_at(const std::exception_ptr& exception) {
  // The pointer to the exception object is all that it holds, in every standard library.
  static_assert(sizeof(exception) == sizeof(void*));
  const void* object = *reinterpret_cast<const void* const*>(&exception);
  std::lock_guard lock(mutex);
  // An address is used again by later exceptions.
  for (auto age = 1uz; age <= std::min(next, std::size(latest)); ++age) {
    const auto& thrown = latest[(next - age) % std::size(latest)];
    if (thrown.exception == object) return thrown.place;
  }
  return std::nullopt;
}

}  // namespace platform
