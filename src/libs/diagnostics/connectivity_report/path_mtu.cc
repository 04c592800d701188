/*
 * Searches for the largest ICMP echo that an address answers, and words the outcome for a report.
 * do_round_trip_mtu takes a guard for the whole process and hands the blocking search to
 * async::blocking. There, search bisects over sizes, and fate_of makes one verdict of at most two
 * probes. One deadline, set before the search starts, bounds all probes. I/O errors travel up
 * through TRY and become text in round_trip_mtu.
 */
#include "connectivity_report/path_mtu.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>

#include "async/blocking.h"
#include "async/time.h"
#include "error/try.h"
#include "events/log.h"

namespace connectivity_report {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using speedtracer::EchoOutcome;
using speedtracer::EchoProbe;

constexpr std::size_t smallest = 1200;
constexpr std::size_t largest = 1500;
constexpr std::chrono::seconds budget = 8s;

// Probes that come later wait a few round trips of the first one.
std::chrono::nanoseconds probe_timeout(std::chrono::nanoseconds rtt) {
  // A round trip of 100ms gives 400ms; one of 20ms would give 80ms and is raised to 250ms.
  return std::max<std::chrono::nanoseconds>(4 * rtt, 250ms);
}

// OutOfBudget is kept apart from Lost, so that a probe cut short by the deadline does not count as
// a size that is too large. `rtt` is set only for Survived.
struct Fate {
  enum Kind { Survived, Lost, OutOfBudget };
  Kind kind;
  std::chrono::nanoseconds rtt{};
};

error::IoResult<Fate> fate_of(EchoProbe& probe, std::size_t size, std::chrono::nanoseconds timeout,
                              Clock::time_point deadline) {
  // Only a missing reply leads to the second attempt. Without it, one packet lost by chance would
  // lower the upper bound for good.
  for (int attempt = 0; attempt < 2; ++attempt) {
    // Computed anew for each attempt, so that the second one cannot wait past the deadline either.
    std::chrono::nanoseconds left = deadline - Clock::now();
    if (left <= 0ns) return Fate{Fate::OutOfBudget};
    EchoOutcome outcome = TRY(probe.probe(size, std::min(timeout, left)));
    if (outcome.kind == EchoOutcome::Reply) return Fate{Fate::Survived, outcome.rtt};
    if (outcome.kind == EchoOutcome::TooBig) return Fate{Fate::Lost};
    if (left < timeout) return Fate{Fate::OutOfBudget};  // it had no chance to answer in time
  }
  return Fate{Fate::Lost};
}

// Held by the one measurement of this process that runs.
class MeasurementGuard {
 public:
  static std::optional<MeasurementGuard> try_acquire() {
    // Reads and sets the flag in one step, so two callers cannot both find it free.
    if (in_progress_.exchange(true)) return std::nullopt;
    return MeasurementGuard();
  }
  // The guard is moved into the optional that try_acquire returns. The emptied temporary must not
  // release the flag when it is destroyed.
  MeasurementGuard(MeasurementGuard&& other) noexcept
      : holds_(std::exchange(other.holds_, false)) {}
  ~MeasurementGuard() {
    if (holds_) in_progress_ = false;
  }

 private:
  MeasurementGuard() = default;

  static inline std::atomic<bool> in_progress_ = false;
  bool holds_ = true;
};

error::IoResult<RoundTripMtu> measure(const ip::Address& target, Clock::time_point deadline) {
  auto probe = TRY(speedtracer::IcmpEcho::to(target));
  return search(probe, deadline);
}

async::Task<std::string> round_trip_mtu(ip::Address target) {
  auto deadline = Clock::now() + budget;
  // The extra second lets a search that stops at its own deadline still deliver what it found,
  // such as a lower bound. The lambda copies its captures and so refers to nothing in this
  // coroutine.
  auto measured = co_await async::timeout(
      budget + 1s, async::blocking([target, deadline] { return measure(target, deadline); }));
  if (!measured) {
    LOG_DEBUG("Round-trip MTU search exceeded its budget").with("peer", target);
    co_return RoundTripMtu{RoundTripMtu::NoResultInBudget}.to_text();
  }
  // The outer result tells whether the time sufficed, the inner one whether the probes could be
  // made.
  if (!*measured) {
    const error::IoError& failure = measured->error();
    LOG_DEBUG("ICMP echo probe failed").with("err", failure).with("peer", target);
    co_return "not available (ICMP echo probe failed: " + failure.to_text() + ")";
  }
  co_return (*measured)->to_text();
}

}  // namespace

std::string RoundTripMtu::to_text() const {
  switch (kind) {
    case Measured:
      return fmt::format("{} bytes", size);
    case AtLeast:
      return fmt::format("at least {} bytes", size);
    case NoEchoResponse:
      return "not available (no ICMP echo response)";
    case NoResultInBudget:
      break;
  }
  return fmt::format(
      "not available (no result within {}s, which a path that rate-limits ICMP can cause)",
      budget.count());
}

error::IoResult<RoundTripMtu> search(EchoProbe& probe, Clock::time_point deadline) {
  // No round trip is known yet, hence the fixed two seconds. If even this size gets no reply, the
  // target counts as silent.
  Fate first = TRY(fate_of(probe, smallest, 2s, deadline));
  if (first.kind == Fate::Lost) return RoundTripMtu{RoundTripMtu::NoEchoResponse};
  if (first.kind == Fate::OutOfBudget) return RoundTripMtu{RoundTripMtu::NoResultInBudget};

  std::size_t best = smallest;
  std::size_t upper = largest;
  // `best` has always survived, and every size above `upper` that was probed was lost. The loop
  // ends when both meet.
  while (best < upper) {
    // Rounds up: between 1499 and 1500 it picks 1500. Rounding down would pick 1499 again and
    // never end.
    std::size_t middle = best + (upper - best + 1) / 2;
    Fate fate = TRY(fate_of(probe, middle, probe_timeout(first.rtt), deadline));
    if (fate.kind == Fate::OutOfBudget) return RoundTripMtu{RoundTripMtu::AtLeast, best};
    if (fate.kind == Fate::Survived) {
      best = middle;
    } else {
      upper = middle - 1;
    }
  }
  // When 1500 survives, no size was seen to fail, so the result is only a lower bound.
  return RoundTripMtu{best == largest ? RoundTripMtu::AtLeast : RoundTripMtu::Measured, best};
}

async::Task<std::string> do_round_trip_mtu(std::optional<ip::Address> target) {
  // Taken before the target is looked at, so a busy process says so even to a caller without a
  // target. The guard lives until this coroutine ends, on every return.
  auto guard = MeasurementGuard::try_acquire();
  if (!guard) co_return "\tRound-trip MTU: not available (measurement already in progress)\n";
  if (!target) {
    co_return "\tRound-trip MTU: not available (no inside-tunnel IPv4 address to probe)\n";
  }
  std::string outcome = co_await round_trip_mtu(*target);
  co_return fmt::format("Searching probe sizes to '{}'\n\tRound-trip MTU: {}\n", target->to_text(),
                        outcome);
}

}  // namespace connectivity_report
