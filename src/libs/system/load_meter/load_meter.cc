/*
 * Turns samples into usage by keeping the last one and comparing the next with it. The lock is
 * held even while sleeping, so callers that come meanwhile wait and then get the fresh result.
 */
#include "load_meter/load_meter.h"

#include "async/blocking.h"

namespace load_meter {

using namespace std::chrono_literals;

namespace {

constexpr auto shortest_window = 1s;
constexpr auto longest_window = 10s;

}  // namespace

async::Task<Usage> LoadMeter::measure(Shared shared) {
  auto state = co_await shared->lock();
  const bool is_known = state->last && async::now() - state->last->time < shortest_window;
  if (is_known) co_return state->usage;
  // An abort in between leaves nothing half measured.
  std::optional<Sample> before = std::exchange(state->last, std::nullopt);
  // After 5 s the old sample serves; after 11 s a new pair is taken.
  if (!before || async::now() - before->time > longest_window) {
    before = co_await async::blocking(Sample::take);
    co_await async::sleep(shortest_window);
  }
  Sample now = co_await async::blocking(Sample::take);
  state->usage = compare(*before, now);
  state->last = std::move(now);
  co_return state->usage;
}

}  // namespace load_meter
