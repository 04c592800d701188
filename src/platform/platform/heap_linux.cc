#include <malloc.h>

#include "platform/heap.h"

namespace platform {

void keep_heap_small() {
  // Each connection has a new thread and some megabytes of buffers. Left alone, glibc raises this
  // threshold once it has seen them freed, and then puts them into one arena after the other.
  mallopt(M_MMAP_THRESHOLD, 128 << 10);
  mallopt(M_TRIM_THRESHOLD, 1 << 20);
  mallopt(M_ARENA_MAX, 2);
}

}  // namespace platform
