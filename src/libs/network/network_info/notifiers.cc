/*
 * Turns three system watches into tasks that complete when something has happened. Each notifier
 * waits for its watch's descriptor to become readable, reads the watch, and goes on waiting if the
 * read brought nothing. They differ in what a failure does: ChangeNotifier returns it,
 * RouteMonitor replaces itself with a fresh monitor, and PowerNotifier falls silent for good.
 */
#include "network_info/notifiers.h"

#include <fcntl.h>

#include <algorithm>

#include "async/time.h"
#include "error/try.h"
#include "events/log.h"

namespace network_info {

namespace {

// The watch keeps its own.
async::Descriptor copy_of(int descriptor) {
  // With a duplicate, the watch and the async wrapper each have a descriptor of their own to
  // close. Close-on-exec keeps it out of programs that the daemon starts.
  return async::Descriptor(platform::Descriptor(fcntl(descriptor, F_DUPFD_CLOEXEC, 0)));
}

// Turns "nothing has happened" into the failure on which Descriptor::io waits.
template <class T>
platform::Result<T> or_wait(platform::Result<T> read, auto is_nothing) {
  // A real error passes through unchanged and ends the wait.
  if (!read || !is_nothing(*read)) return read;
  return std::unexpected(std::make_error_code(std::errc::operation_would_block));
}

machine::PowerStatus status_of(power::Event event) {
  switch (event) {
    case power::Event::will_sleep:
      return machine::PowerStatus::Suspend;
    case power::Event::will_not_sleep:
      return machine::PowerStatus::SuspendCancelled;
    case power::Event::will_power_on:
      return machine::PowerStatus::WillWakeup;
    case power::Event::has_powered_on:
      break;
  }
  return machine::PowerStatus::Wakeup;
}

}  // namespace

// Members are initialised in the order of their declaration, so watch_ already holds the moved
// watch when its descriptor is copied.
ChangeNotifier::ChangeNotifier(config_store::Watch watch)
    : watch_(std::move(watch)), readable_(copy_of(watch_.descriptor())) {}

platform::Result<ChangeNotifier> ChangeNotifier::create() {
  return ChangeNotifier(TRY(config_store::Watch::start()));
}

async::Task<platform::Result<>> ChangeNotifier::next() {
  auto changes = CO_TRY(co_await readable_.io(async::Direction::read, [this] {
    return or_wait(watch_.read_changes(), [](const config_store::Changes& read) {
      return !read.keys && !read.v4_reachability && !read.v6_reachability;
    });
  }));
  if (changes.keys) LOG_DEBUG("Network changed detected via Dynamic Store");
  if (changes.v4_reachability) LOG_DEBUG("Network changed detected via IPv4 Reachability");
  if (changes.v6_reachability) LOG_DEBUG("Network changed detected via IPv6 Reachability");
  co_return {};
}

RouteMonitor::RouteMonitor(routing::ChangeWatch watch)
    : watch_(std::move(watch)), readable_(copy_of(watch_.descriptor())) {}

platform::Result<RouteMonitor> RouteMonitor::create() {
  return RouteMonitor(TRY(routing::ChangeWatch::start()));
}

async::Task<platform::Result<std::vector<routing::Change>>> RouteMonitor::next() {
  auto changes = co_await readable_.io(async::Direction::read, [this] {
    return or_wait(watch_.read_changes(), std::ranges::empty);
  });
  if (!changes) {
    LOG_WARN("Reopening the route socket after a failure").with("error", changes.error());
    *this = CO_TRY(create());
    // The single `lost` entry tells the caller that changes may have been missed, and keeps the
    // batch from being empty.
    co_return std::vector<routing::Change>{{.kind = routing::Change::lost}};
  }
  if (std::ranges::count(*changes, routing::Change::lost, &routing::Change::kind) != 0) {
    LOG_WARN("Dropped routing table changes");
  }
  co_return changes;
}

PowerNotifier::PowerNotifier(power::Watch watch)
    : watch_(std::move(watch)), readable_(copy_of(watch_.descriptor())) {}

platform::Result<PowerNotifier> PowerNotifier::create() {
  return PowerNotifier(TRY(power::Watch::start()));
}

async::Task<machine::PowerStatus> PowerNotifier::next() {
  // Events left from an earlier read are handed out first, one per call, before the watch is read
  // again.
  if (unread_.empty() && !ended_) {
    auto events = co_await readable_.io(async::Direction::read, [this] {
      return or_wait(watch_.read_events(), std::ranges::empty);
    });
    if (events) {
      unread_.assign(events->begin(), events->end());
    } else {
      LOG_ERROR("Power notifications have ended").with("error", events.error());
      ended_ = true;
    }
  }
  // ended_ is set only while the queue is empty, so going on from here would take the front of an
  // empty queue.
  if (ended_) co_await async::sleep_until(async::never);
  machine::PowerStatus status = status_of(unread_.front());
  // Removed only after the last wait, so a call that is dropped while waiting loses no event.
  unread_.pop_front();
  LOG_INFO("IOKit: power event received").with("status", status);
  co_return status;
}

}  // namespace network_info
