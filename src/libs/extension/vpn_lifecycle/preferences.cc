/*
 * Wraps the system's VPN calls in cancellation, a time limit and this library's error type.
 * Loading, reading back and waiting for a disconnect go through `within_deadline`, while saving
 * and removing are awaited to their end and look at the cancellation before and after. Starting
 * and stopping are decided by the tunnel's status, which is read again after each wait. The object
 * keeps only the system pointer, which it does not own, and the cancellation token.
 */
#include "vpn_lifecycle/preferences.h"

#include <utility>

#include "async/select.h"
#include "async/time.h"
#include "error/try.h"
#include "vpn_lifecycle/configuration.h"

namespace vpn_lifecycle {

namespace {

using async::on;
using async::Task;

constexpr auto safety_net = std::chrono::seconds(5);
constexpr const char* reloading = "reloading VPN preferences";

template <class T>
Result<T> from_system(network_extension::Result<T> outcome) {
  if (!outcome) return std::unexpected(VpnError::of(std::move(outcome).error()));
  if constexpr (std::is_void_v<T>) {
    return {};
  } else {
    return *std::move(outcome);
  }
}

// Gives the wait the result type that `within_deadline` takes.
SystemCall<> until_down(VpnManagerOperations* system, std::uint64_t id) {
  co_await system->wait_until_down(id);
  co_return {};
}

std::string number_of(VpnStatus status) {
  return "(status=" + std::to_string(std::to_underlying(status)) + ")";
}

}  // namespace

Result<> Preferences::check_cancellation() const {
  if (is_cancelled()) return fail(VpnError::cancelled);
  return {};
}

// Runs the call against the cancellation and the five-second sleep; whichever finishes first
// supplies the result. `from_system` turns the system's error into a `VpnError` on the way.
template <class T>
Task<Result<T>> Preferences::within_deadline(const char* operation, SystemCall<T> call) {
  auto timed_out = [operation]() -> Result<T> {
    provisioner_log.info(std::string(operation) + ": timeout safety net fired");
    return fail(VpnError::timedOut, operation);
  };
  co_return co_await async::select(
      on(cancellation_.cancelled(), []() -> Result<T> { return fail(VpnError::cancelled); }),
      on(std::move(call), from_system<T>), on(async::sleep(safety_net), timed_out));
}

Task<Result<std::vector<VpnConfiguration>>> Preferences::load_own() {
  auto all = CO_TRY(co_await within_deadline("loading VPN preferences", system_->load_all()));
  std::erase_if(all, std::not_fn(is_own));
  co_return all;
}

Task<Result<>> Preferences::save(VpnConfiguration* configuration, bool strict) {
  CO_TRY(check_cancellation());
  auto id = from_system(co_await system_->save(*configuration));
  // Looked at before `id`, so after a cancellation the caller does not learn whether the save
  // succeeded or failed.
  if (is_cancelled())
    co_return strict ? fail(VpnError::indeterminate, "saving VPN preferences")
                     : fail(VpnError::cancelled);

  // `CO_TRY(id)` returns a failed save here, with its code intact, before anything is reloaded.
  auto stored = co_await within_deadline(reloading, system_->reload(CO_TRY(id)));
  // A reload that was cut short says nothing about what is stored. One that the system itself
  // failed keeps its own error.
  if (strict && !stored && (is_cancelled() || stored.error().kind == VpnError::timedOut))
    co_return fail(VpnError::indeterminate, reloading);
  // Callers take a code for a refusal of the save, which has succeeded.
  if (!stored) stored.error().vpn_code = 0;
  *configuration = CO_TRY(std::move(stored));
  co_return {};
}

Task<Result<>> Preferences::remove(std::uint64_t id, bool strict) {
  CO_TRY(check_cancellation());
  auto removed = from_system(co_await system_->remove(id));
  if (is_cancelled())
    co_return strict ? fail(VpnError::indeterminate, "removing VPN preferences")
                     : fail(VpnError::cancelled);
  co_return removed;
}

Task<bool> Preferences::is_down(std::uint64_t id) {
  co_return network_extension::is_down(co_await system_->status(id));
}

Task<Result<>> Preferences::await_disconnect(std::uint64_t id) {
  // The outcome is ignored because the status read below decides: a tunnel that goes down just as
  // the time limit fires still counts as disconnected.
  std::ignore = co_await within_deadline("await VPN disconnect", until_down(system_, id));
  CO_TRY(check_cancellation());
  VpnStatus status = co_await system_->status(id);
  if (!network_extension::is_down(status))
    co_return fail(VpnError::other, "VPN tunnel did not disconnect " + number_of(status));
  co_return {};
}

Task<Result<>> Preferences::start(std::uint64_t id, std::function<bool()> wanted) {
  CO_TRY(check_cancellation());
  VpnStatus status = co_await system_->status(id);
  // Every value above `disconnecting` is taken for unknown, so the order of the enumerators
  // matters here.
  if (status > VpnStatus::disconnecting)
    co_return fail(VpnError::other, "Unknown VPN tunnel status " + number_of(status));
  if (status == VpnStatus::disconnecting && wanted()) {
    auto down = co_await await_disconnect(id);
    // A failed wait is an error only while the start is still wanted; otherwise the next check
    // ends this in success.
    if (!down && wanted()) co_return down;
  } else if (!network_extension::is_down(status)) {
    co_return {};
  }
  // Asked again, since both may have changed while the status was read or the disconnect awaited.
  if (!wanted() || is_cancelled()) co_return {};
  auto started = co_await system_->start(id);
  if (!started) co_return fail(VpnError::other, started.error().description);
  co_return {};
}

Task<Result<>> Preferences::stop_and_wait(std::uint64_t id) {
  CO_TRY(check_cancellation());
  // A tunnel that is down is not told to stop, but a cancellation during the status read is still
  // reported.
  if (co_await is_down(id)) co_return check_cancellation();
  co_await system_->stop(id);
  co_return co_await await_disconnect(id);
}

}  // namespace vpn_lifecycle
