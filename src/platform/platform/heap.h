#pragma once

namespace platform {

// For programs that run for months: has the allocator give freed memory back to the system, rather
// than keep for each thread the most that it ever used. Before the second thread starts.
void keep_heap_small();

}  // namespace platform
