/*
 * Keeps the daemon's answers in caches and marks them outdated when the daemon reports a change.
 * Some fetchers build on other caches: the settings on the registration and the support URL, the
 * global acceleration on the registration. For that reason on_update() marks the sources before
 * what is made of them. product() and only_for() decide from the cached registration, while
 * vayl_stats() goes around the caches and asks the daemon anew.
 */
#include "repositories/repositories.h"

#include "async/join.h"
#include "error/try.h"
#include "events/log.h"

namespace repositories {

using async::Task;
using registration::RegistrationInfo;
using vayl_ipc::GlobalAccelerationStatus;
using vayl_ipc::IpcError;
using vayl_ipc::IpcResult;
using vayl_ipc::IpcStatus;
namespace update = vayl_ipc::update;

namespace {

// By this number of seconds the daemon says that there is no end.
constexpr auto endless = std::numeric_limits<std::uint64_t>::max();
// Cuts a huge count before it becomes a signed duration, which it could overflow: 100 years of 365
// days with 86,400 seconds each.
constexpr std::uint64_t longest = 3'153'600'000;  // a hundred years

// Gives no time both for 0 and for the endless count, so a caller that must tell the two apart has
// to look at the seconds too, as fetch_derived_settings() does. With 90 it gives the time 90
// seconds from now.
std::optional<timing::WallTime> end_after(std::uint64_t seconds) {
  if (seconds == 0 || seconds == endless) return std::nullopt;
  return async::wall_now() + std::chrono::seconds(std::min(seconds, longest));
}

bool is_missing_registration(const IpcError& error) {
  return error.status() && *error.status() == IpcStatus::MissingRegistration;
}

}  // namespace

bool is_gatefold(const RegistrationInfo& info) {
  return info.account.account_type() == registration::VaylAccountType::Team;
}

// The fetchers use calls_, which is set after the caches, so none may run while the caches are
// being built. The two followings are declared last: their callbacks find the caches ready, and
// they are destroyed before the caches are.
Repositories::Repositories(const ipc_manager::IpcManager& manager)
    : registration("registration", [this] { return fetch_registration(); }),
      settings("settings", [this] { return fetch_settings(); }),
      network("network", [this] { return calls_.get_network_info_ffi(); }),
      mdm_configurations("managed configurations",
                         [this] { return calls_.get_mdm_configurations(); }),
      support_url("support URL", [this] { return calls_.get_support_url(); }),
      fallback_domains("fallback domains", [this] { return calls_.get_fallback_domains(); }),
      global_acceleration("global acceleration", [this] { return fetch_global_acceleration(); }),
      manager_(manager),
      calls_(manager.calls()),
      updates_(manager.updates().follow([this](const auto& told) { on_update(told); })),
      // There is no update for a changed network. The daemon's status changes then, so each status
      // makes the network outdated.
      statuses_(manager.statuses().follow([this](const auto&) { network.mark_dirty(); })) {}

void Repositories::on_update(const vayl_ipc::TransientUpdate& told) {
  // The registration says which virtual network is in use.
  if (std::holds_alternative<update::VirtualNetworkChanged>(told) ||
      std::holds_alternative<update::SelectedVirtualNetworkRemoved>(told))
    return registration.mark_dirty();
  const bool is_registration = std::holds_alternative<update::ConfigurationUpdated>(told);
  if (!is_registration && !std::holds_alternative<update::SettingsUpdated>(told) &&
      !std::holds_alternative<update::LocalPolicyConfigurationsUpdated>(told))
    return;
  // First what the others are made of.
  if (is_registration) registration.mark_dirty();
  mdm_configurations.mark_dirty();  // the one in force is a setting
  support_url.mark_dirty();
  // fetch_settings() reads the registration and the support URL from their caches. Marked before
  // them, the settings could be put together from old values.
  settings.mark_dirty();
  fallback_domains.mark_dirty();
  // The status that one organisation had is not shown for another.
  if (is_registration) global_acceleration.put(std::nullopt);
  global_acceleration.mark_dirty();
}

Task<IpcResult<ProductType>> Repositories::product() {
  const auto info = CO_TRY(co_await registration.get());
  // The cache holds a missing registration as a value. Here it becomes an error, since neither
  // product can be named without one.
  if (!info) co_return std::unexpected(IpcError::of(IpcStatus::MissingRegistration));
  co_return is_gatefold(*info) ? ProductType::gatefold : ProductType::consumer;
}

Task<IpcResult<>> Repositories::only_for(ProductType wanted, std::string change,
                                         std::function<Task<IpcResult<>>()> send) {
  // CO_TRY leaves with the error if the product is unknown, so nothing is sent then.
  if (CO_TRY(co_await product()) == wanted) co_return co_await send();
  LOG_DEBUG("Not available for this product").with("change", change);
  co_return {};
}

Task<std::optional<vayl_stats::VaylStats>> Repositories::vayl_stats() {
  if (!std::holds_alternative<daemon_status::Connected>(*manager_.status())) co_return std::nullopt;
  auto stats = co_await calls_.get_vayl_stats();
  if (stats) co_return *std::move(stats);
  LOG_DEBUG("Could not ask for the tunnel's statistics").with("err", stats.error());
  co_return std::nullopt;
}

// ---- Fetching ----

Task<IpcResult<ClientRegistrationInfo>> Repositories::fetch_registration() {
  auto info = co_await calls_.get_registration_info();
  if (info) co_return *std::move(info);
  // Turned into a value so that fetchers that build on the registration go on without one; other
  // errors, such as a timeout, are passed on.
  if (is_missing_registration(info.error())) co_return std::nullopt;
  co_return std::unexpected(std::move(info.error()));
}

Task<IpcResult<CompositeAppSettings>> Repositories::fetch_settings() {
  CompositeAppSettings all;
  // None of these four needs another's answer, so they are awaited together. One that fails makes
  // the whole fetch fail.
  auto [app_settings, info, split_tunnel, url] = co_await async::join(
      calls_.get_app_settings(), registration.get(), fetch_split_tunnel(), support_url.get());
  all.app_settings = CO_TRY(std::move(app_settings));
  all.split_tunnel = CO_TRY(std::move(split_tunnel));
  all.support_url = CO_TRY(std::move(url));
  // Without a registration, or with another account type, the product keeps its initial value,
  // consumer, and derived stays absent.
  if (const auto& registered = CO_TRY(std::move(info)); registered && is_gatefold(*registered)) {
    all.product = ProductType::gatefold;
    all.derived = CO_TRY(co_await fetch_derived_settings());
  }
  co_return all;
}

Task<IpcResult<DerivedClientAppSettings>> Repositories::fetch_derived_settings() {
  auto [may_switch, override_end, pause_end, lan_end] = co_await async::join(
      calls_.get_allow_mode_switch(), calls_.get_seconds_until_override_end(),
      calls_.get_seconds_until_pause_end(), calls_.get_seconds_until_lan_access_end());
  // Kept as a number because end_after() drops the difference between off and endless: 0 gives
  // disabled without an end, the largest count gives enabled without an end.
  const std::uint64_t lan_seconds = CO_TRY(lan_end);
  co_return DerivedClientAppSettings{.allow_mode_switch = CO_TRY(may_switch),
                                     .override_end = end_after(CO_TRY(override_end)),
                                     .pause_end = end_after(CO_TRY(pause_end)),
                                     .lan_access_enabled = lan_seconds > 0,
                                     .lan_allow_end = end_after(lan_seconds)};
}

Task<IpcResult<ClientSplitTunnelConfig>> Repositories::fetch_split_tunnel() {
  auto [include_hosts, include_ips, exclude_hosts, exclude_ips] =
      co_await async::join(calls_.get_included_hosts(), calls_.get_included_routes(),
                           calls_.get_excluded_hosts(), calls_.get_excluded_ips());
  // Filled by position. Hosts and addresses differ in type, but an include list swapped with its
  // exclude list would still compile.
  co_return ClientSplitTunnelConfig{
      CO_TRY(std::move(include_hosts)), CO_TRY(std::move(include_ips)),
      CO_TRY(std::move(exclude_hosts)), CO_TRY(std::move(exclude_ips))};
}

Task<IpcResult<std::optional<GlobalAccelerationStatus>>> Repositories::fetch_global_acceleration() {
  const auto registered = CO_TRY(co_await registration.get());
  if (!registered || !is_gatefold(*registered)) co_return std::nullopt;
  auto status = CO_TRY(co_await calls_.get_global_acceleration_status());
  status.vayl_stats.reset();  // they change all the time, and have a request of their own
  co_return status;
}

}  // namespace repositories
