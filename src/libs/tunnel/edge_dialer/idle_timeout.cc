/*
 * Keeps one learnt idle timeout per protocol and adapts it to how long connections live.
 * get_timeout_unarmed() hands an attempt a copy with the time and the network's number; when the
 * armed guard is dropped, it works out the next timeout from that copy and writes it back. The
 * write is skipped if forget_idle_timeouts() has run in between. Each store has its own mutex, and
 * no code here holds both at once.
 */
#include "edge_dialer/idle_timeout.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "dynamic_timeouts/dynamic_timeouts.h"
#include "events/log.h"
#include "record/describe.h"

namespace edge_dialer {

DESCRIBE_ENUMERATION(IdleTimeoutUpdateStrategy) {
  enumeration.value<IdleTimeoutUpdateStrategy::Dynamic>("Dynamic");
  enumeration.value<IdleTimeoutUpdateStrategy::Fixed>("Fixed");
}

DESCRIBE_ENUMERATION(IdleProtocol) {
  enumeration.value<IdleProtocol::Masque>("Masque");
  enumeration.value<IdleProtocol::H2>("H2");
}

DESCRIBE_RECORD(IdleTimeout) {
  record.field("idle_duration", idle_duration);
  record.field("min_duration", min_duration);
  record.field("retries", retries);
  record.field("strategy", strategy);
  record.field("protocol", protocol);
}

namespace {

using namespace std::chrono_literals;
using async::Duration;
using enum dynamic_timeouts::TimeoutKind;

// After this many raises in a row the timeout stays where it is, until a long-lived connection
// resets the count.
constexpr std::uint32_t most_retries = 8;

Duration lower_bound_of(IdleProtocol protocol) {
  return dynamic_timeouts::get(protocol == IdleProtocol::H2 ? h2_idle_min : masque_idle_min);
}

Duration upper_bound_of(IdleProtocol protocol) {
  return dynamic_timeouts::get(protocol == IdleProtocol::H2 ? h2_idle_max : masque_idle_max);
}

// The mutex guards both the timeout and the network number, which have to change together.
struct Store {
  std::mutex mutex;
  IdleTimeout timeout;
  std::uint64_t network = 0;  // counts those in which it has learnt
};

// The stores are built on first use, which the language makes safe across threads, so their
// initial bounds are read at that moment.
Store& store_of(IdleProtocol protocol) {
  if (protocol == IdleProtocol::H2) {
    static Store h2{.timeout = IdleTimeout::initial(protocol)};
    return h2;
  }
  static Store masque{.timeout = IdleTimeout::initial(protocol)};
  return masque;
}

// Keeps the strategy, the protocol and the configured minimum, so learning can go on from the
// result.
IdleTimeout fallen_back(IdleTimeout timeout) {
  timeout.idle_duration = timeout.min_duration;
  timeout.retries = 0;
  return timeout;
}

// Where policy has put the lower bound above the upper one, the upper one holds.
IdleTimeout raised(IdleTimeout timeout) {
  if (timeout.strategy == IdleTimeoutUpdateStrategy::Fixed || timeout.retries >= most_retries)
    return timeout;
  // The exponent grows with each raise and works on the already raised value, so steps widen
  // quickly: 5 s * 1.5 = 7.5 s, * 2.25 = 16.875 s, * 3.375 = about 57 s, which an upper bound of
  // 50 s cuts off.
  auto grown = timeout.idle_duration * std::pow(1.5, ++timeout.retries);
  Duration most = upper_bound_of(timeout.protocol);
  // Compared as floating point before rounding, so a value too large for Duration is never
  // converted.
  Duration next = grown < most ? std::chrono::round<Duration>(grown) : most;
  timeout.idle_duration = std::min(std::max(next, lower_bound_of(timeout.protocol)), most);
  return timeout;
}

// A connection is healthy once it has lived twice its effective timeout: at 5 s, an age of 9 s
// raises the timeout and one of 10 s resets it. Halving the maximum first keeps the doubling from
// overflowing.
IdleTimeout after_connection(const IdleTimeout& timeout, Duration age) {
  Duration healthy = 2 * std::min(timeout.effective(), Duration::max() / 2);
  IdleTimeout next = age >= healthy ? fallen_back(timeout) : raised(timeout);
  if (age >= healthy) {
    LOG_DEBUG("Resetting idle timeout on healthy disconnect")
        .with("connection_age", age)
        .with("healthy_connection_duration", healthy)
        .with("current", timeout.effective())
        .with("next", next.effective());
  } else {
    LOG_DEBUG("Increasing idle timeout on unhealthy disconnect")
        .with("connection_age", age)
        .with("healthy_connection_duration", healthy)
        .with("current", timeout.effective())
        .with("next", next.effective())
        .with("retries", next.retries);
  }
  return next;
}

}  // namespace

IdleTimeout IdleTimeout::initial(IdleProtocol protocol) {
  Duration least = lower_bound_of(protocol);
  return {.idle_duration = least, .min_duration = least, .protocol = protocol};
}

IdleTimeout IdleTimeout::with_duration(Duration duration) const {
  IdleTimeout changed = *this;
  // Sets the minimum too, so that a later fall back returns to this duration. Only the upper bound
  // is applied; a duration below the lower one is kept.
  changed.idle_duration = changed.min_duration = std::min(duration, upper_bound_of(protocol));
  return changed;
}

Duration IdleTimeout::effective() const {
  // Applied at each use, because the bound is looked up anew and may be lower than when the
  // duration was stored.
  return std::min(idle_duration, upper_bound_of(protocol));
}

std::string UnarmedTimeout::to_debug() const {
  return "UnarmedTimeout { timeout: " + record::to_debug(timeout) + " }";
}

UnarmedTimeout get_timeout_unarmed(IdleProtocol protocol, const IdleTimeout& configured) {
  Store& store = store_of(protocol);
  std::lock_guard lock(store.mutex);
  IdleTimeout& learnt = store.timeout;
  if (configured.strategy != learnt.strategy) {
    learnt = fallen_back(configured);
  } else if (configured.protocol == protocol && configured.min_duration != learnt.min_duration) {
    const bool is_raised = learnt.retries > 0;
    learnt.min_duration = configured.min_duration;
    // A raised timeout survives a lower minimum: 22.5 s learnt above 15 s stays 22.5 s when the
    // minimum becomes 5 s. One that was not raised follows the minimum down, from 15 s to 5 s.
    learnt.idle_duration = std::max(is_raised ? learnt.idle_duration : 0s, learnt.min_duration);
  }
  // The connection's age counts from here, and so includes the handshake.
  return {protocol, store.timeout, async::now(), store.network};
}

void forget_idle_timeouts() {
  for (IdleProtocol protocol : {IdleProtocol::Masque, IdleProtocol::H2}) {
    Store& store = store_of(protocol);
    std::lock_guard lock(store.mutex);
    store.timeout = IdleTimeout::initial(protocol);
    ++store.network;
  }
}

ArmedTimeoutGuard::~ArmedTimeoutGuard() {
  // Empty after a move, so only the guard that holds the timeout last reports.
  if (!taken_) return;
  // Starts from the timeout this connection had, not from the store's present one. Several
  // connections that began with 5 s and die together thus raise it to 7.5 s once, not step after
  // step.
  IdleTimeout next = after_connection(taken_->timeout, async::now() - taken_->armed_at);
  Store& store = store_of(taken_->store);
  std::lock_guard lock(store.mutex);
  // Checked under the same lock as the write, so the network cannot be forgotten between the two.
  if (taken_->network == store.network) store.timeout = next;
}

}  // namespace edge_dialer
