/*
 * Puts the requests of the windows in line and passes them to the provisioner and the installer.
 * An operation first waits for its turn, which it holds in a local variable until it returns.
 * Approvals and replacements share one generation counter, and a request that finds a newer number
 * after a wait gives up.
 */
#include "vpn_lifecycle/coordinator.h"

#include "error/try.h"

namespace vpn_lifecycle {

namespace {

using async::Task;

constexpr platform::SystemLog log{"com.quorvane.vayl.VpnOperationCoordinator", "lifecycle"};

bool always() { return true; }

}  // namespace

auto VpnOperationCoordinator::supersede() -> IsCurrent {
  // The number is taken when this is called, not when the turn comes, so requests still waiting
  // are outdated at once.
  return [this, generation = ++generation_] { return generation == generation_; };
}

auto VpnOperationCoordinator::wait_for_turn(IsCurrent is_current)
    -> Task<Result<std::optional<Turn>>> {
  // The permit comes before the file lock, so that just one task of this process at a time waits
  // for the lock.
  auto permit = co_await queue_.acquire();
  if (!is_current()) co_return std::nullopt;
  auto lock = co_await acquire_vpn_operation_lock();
  if (!is_current()) co_return std::nullopt;
  co_return Turn{*std::move(permit), CO_TRY(std::move(lock))};
}

Task<Result<>> VpnOperationCoordinator::install_system_extension() {
  // With `always` the turn can't come back empty, so it needs no check.
  auto turn = CO_TRY(co_await wait_for_turn(always));
  installer_->install();
  co_return {};
}

Task<Result<>> VpnOperationCoordinator::approve_vpn_configuration() {
  auto turn = CO_TRY(co_await wait_for_turn(supersede()));
  if (!turn) co_return {};
  co_return co_await provisioner_->provision_configuration(std::nullopt);
}

auto VpnOperationCoordinator::replace_system_extension() -> Task<Result<Replacement>> {
  IsCurrent is_current = supersede();
  auto turn = CO_TRY(co_await wait_for_turn(is_current));
  if (!turn) co_return Replacement::none;
  co_return co_await replace(is_current);
}

auto VpnOperationCoordinator::replace_system_extension_if_needed() -> Task<Result<Replacement>> {
  auto turn = CO_TRY(co_await wait_for_turn(always));
  if (CO_TRY(co_await provisioner_->is_active_or_armed())) co_return Replacement::none;
  auto state = co_await installer_->refresh_status(SysexInstaller::Purpose::lifecycle);
  if (state.kind != SysexInstallState::needsReplacement) co_return Replacement::none;
  co_return co_await replace(always);
}

auto VpnOperationCoordinator::replace(IsCurrent is_current) -> Task<Result<Replacement>> {
  auto prepared =
      co_await provisioner_->prepare_for_system_extension_replacement(is_current, false);
  if (!prepared) {
    log.error("replacement preparation failed: " + prepared.error().to_text());
    co_return std::unexpected(prepared.error());
  }
  if (!is_current()) co_return Replacement::none;
  auto replaced = co_await installer_->replace();
  // A superseded replacement reports none even if the installer failed; the error is passed on
  // only while the request is current.
  if (!is_current()) co_return Replacement::none;
  CO_TRY(replaced);
  co_return Replacement::replaced;
}

}  // namespace vpn_lifecycle
