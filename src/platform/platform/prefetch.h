#pragma once

namespace platform {

// Brings memory that another core had last to this one, for what will soon be written there. Any
// address will do.
inline void prefetch_for_writing(const char* address) {
#ifdef __x86_64__
  asm volatile("prefetchw (%0)" ::"r"(address));  // the builtin would leave the other core its copy
#else
  __builtin_prefetch(address, 1);
#endif
}

}  // namespace platform
