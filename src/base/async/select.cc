/*
 * Draws a number below a limit, which must not be 0, from a generator that each thread seeds for
 * itself and so needs no lock.
 */
#include "async/select.h"

#include <random>

namespace async::detail {

std::size_t random_below(std::size_t limit) {
  thread_local std::minstd_rand random(std::random_device{}());
  return random() % limit;
}

}  // namespace async::detail
