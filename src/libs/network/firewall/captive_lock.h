#pragma once

#include "firewall/transaction.h"

namespace firewall {

// An exception for a captive portal, in force for as long as it is held.
//
//   detection   the system's resolver and root's programs may ask any DNS server, and the latter may
//               use the TCP ports 80 and 443 of any address, while any such lock is held
//   login       the rules are unloaded altogether
//
// Dropping the lock takes the exception back without waiting for that.
class CaptiveLock {
 public:
  // Nothing when the engine fails, or has no rules loaded that would need an exception.
  static async::Task<std::optional<CaptiveLock>> allow_captive_detection(
      FirewallCommander commander);
  // Nothing when the engine fails; the lock has then been dropped.
  static async::Task<std::optional<CaptiveLock>> transition_to_captive_login(CaptiveLock lock);

  CaptiveLock(CaptiveLock&& other) noexcept;
  CaptiveLock& operator=(CaptiveLock other) noexcept;
  ~CaptiveLock();

  bool is_login() const { return is_login_; }

  // Removes the exception and completes when that is done.
  async::Task<Result<>> revert() &&;
  // Gives up the lock without removing the exception, because the caller has removed it in another
  // way.
  void disarm() && { commander_.reset(); }

 private:
  friend FirewallTransactionBuilder;
  explicit CaptiveLock(FirewallCommander commander);

  std::optional<FirewallCommander> commander_;  // while armed
  std::uint64_t number_;                        // of this lock alone
  bool is_login_ = false;
};

}  // namespace firewall
