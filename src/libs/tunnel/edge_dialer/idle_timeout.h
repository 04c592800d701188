// The time without packets after which a MASQUE connection counts as dead. The timeout adapts:
// after each connection that has failed early it is raised, from its configured minimum of 5 s
// to 7.5 s, 17 s and 50 s, and after one that has lasted it falls back to the minimum.
//
//   UnarmedTimeout taken = get_timeout_unarmed(IdleProtocol::Masque, settings.idle_timeout);
//   config.max_idle_timeout = taken.timeout.effective();
//   ArmedTimeoutGuard guard(taken);   // once there is a tunnel, and as long as it lives
//
// Each protocol has one store in the process, for both address families: a network that pauses does
// so for either. All here may be called from any thread.

#pragma once

#include <cstdint>
#include <optional>

#include "async/time.h"
#include "record/record.h"

namespace edge_dialer {

enum class IdleTimeoutUpdateStrategy : std::uint8_t { Dynamic, Fixed };
ENUMERATION(IdleTimeoutUpdateStrategy);

enum class IdleProtocol : std::uint8_t { Masque, H2 };
ENUMERATION(IdleProtocol);

struct IdleTimeout {
  async::Duration idle_duration{};
  async::Duration min_duration{};  // the configured minimum
  std::uint32_t retries = 0;       // how often the timeout was raised since it was at its minimum
  IdleTimeoutUpdateStrategy strategy = IdleTimeoutUpdateStrategy::Dynamic;
  IdleProtocol protocol = IdleProtocol::Masque;  // whose bounds hold
  RECORD(IdleTimeout);

  static IdleTimeout initial(IdleProtocol protocol);  // at its lower bound
  IdleTimeout with_duration(async::Duration duration) const;

  async::Duration effective() const;  // the duration, or the upper bound if that is less
};

// A timeout that a connection attempt has taken from its store. Dropping it does not change the
// store.
struct UnarmedTimeout {
  IdleProtocol store = IdleProtocol::Masque;
  IdleTimeout timeout;
  async::Instant armed_at;
  std::uint64_t network = 0;  // in which the connection was begun, as the store counts them

  std::string to_debug() const;
};

// Another strategy than before starts anew from `configured`. Another minimum, as while the network
// is bad and all timeouts are high, does not take back what was learnt.
UnarmedTimeout get_timeout_unarmed(IdleProtocol store, const IdleTimeout& configured);
// For another network. Connections that were begun before no longer count.
void forget_idle_timeouts();

// When it is dropped, its store learns from the age of the connection.
class ArmedTimeoutGuard {
 public:
  explicit ArmedTimeoutGuard(const UnarmedTimeout& taken) : taken_(taken) {}
  ArmedTimeoutGuard(ArmedTimeoutGuard&& other) noexcept
      : taken_(std::exchange(other.taken_, std::nullopt)) {}
  ~ArmedTimeoutGuard();

 private:
  std::optional<UnarmedTimeout> taken_;
};

}  // namespace edge_dialer
