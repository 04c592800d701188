// The daemon's data for all screens, read once and again when it may have changed.
//
//   auto settings = CO_TRY(co_await repositories.settings.get());
//   auto following = repositories.registration.latest().follow(show);

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "ipc_manager/ipc_manager.h"
#include "network_info/network_info.h"
#include "registration/registration_info.h"
#include "repositories/app_settings.h"
#include "state/cached.h"
#include "vayl_ipc/answers.h"
#include "vayl_stats/vayl_stats.h"

namespace repositories {

// No registration is a value here, and no error.
using ClientRegistrationInfo = std::optional<registration::RegistrationInfo>;

class Repositories {
 public:
  // The manager outlives it.
  explicit Repositories(const ipc_manager::IpcManager& manager);

  state::Cached<ClientRegistrationInfo> registration;
  state::Cached<CompositeAppSettings> settings;
  state::Cached<network_info::NetworkInfoReply> network;
  state::Cached<vayl_ipc::MdmConfigurations> mdm_configurations;
  state::Cached<std::string> support_url;
  state::Cached<std::vector<vayl_ipc::DomainWithDescription>> fallback_domains;
  // The status for an organisation's device; absent on other devices.
  state::Cached<std::optional<vayl_ipc::GlobalAccelerationStatus>> global_acceleration;

  // The product that the registration is for; fails when there is none.
  async::Task<vayl_ipc::IpcResult<ProductType>> product();
  // Sends a change that only one of the products has:
  //
  //   co_await repositories.only_for(ProductType::consumer, "proxy port",
  //                                  [=, &calls] { return calls.set_vayl_proxy_port(port); });
  //
  // For the other product it does nothing and succeeds: no screen offers it there. It fails when
  // nobody knows which product this is.
  async::Task<vayl_ipc::IpcResult<>> only_for(
      ProductType product, std::string change,
      std::function<async::Task<vayl_ipc::IpcResult<>>()> send);
  // The statistics of the connection; nothing while there is none, or when the request fails.
  async::Task<std::optional<vayl_stats::VaylStats>> vayl_stats();

 private:
  template <class T>
  using Result = async::Task<vayl_ipc::IpcResult<T>>;

  Result<ClientRegistrationInfo> fetch_registration();
  Result<CompositeAppSettings> fetch_settings();
  Result<DerivedClientAppSettings> fetch_derived_settings();
  Result<ClientSplitTunnelConfig> fetch_split_tunnel();
  Result<std::optional<vayl_ipc::GlobalAccelerationStatus>> fetch_global_acceleration();

  void on_update(const vayl_ipc::TransientUpdate& update);

  const ipc_manager::IpcManager& manager_;
  const ipc_manager::DaemonCalls& calls_;
  state::Following updates_;
  state::Following statuses_;
};

bool is_gatefold(const registration::RegistrationInfo& info);

}  // namespace repositories
