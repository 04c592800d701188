#pragma once

#include <expected>
#include <string>

#include "async/task.h"
#include "daemon_status/daemon_status.h"
#include "registration/registration_info.h"
#include "settings/configuration_with_sources.h"
#include "vayl_diag/archive.h"
#include "vayl_ipc/answers.h"
#include "vayl_ipc/client.h"

namespace vayl_diag {

// The connection to the daemon. Without one, every request fails with the reason.
class Daemon {
 public:
  static async::Task<Daemon> connect();

  template <vayl_ipc::Request R>
  async::Task<vayl_ipc::IpcResult<typename R::Answer>> send(
      R request, std::optional<async::Duration> timeout = std::nullopt) const {
    if (!client_) co_return std::unexpected(client_.error());
    co_return co_await client_->send(std::move(request), timeout);
  }

  const vayl_ipc::IpcResult<vayl_ipc::AsyncIpcClient>& client() const { return client_; }
  // Sets the time limit of all later requests that name none.
  void set_timeout(async::Duration timeout) {
    if (client_) client_->set_timeout(timeout);
  }

 private:
  explicit Daemon(vayl_ipc::IpcResult<vayl_ipc::AsyncIpcClient> client)
      : client_(std::move(client)) {}

  vayl_ipc::IpcResult<vayl_ipc::AsyncIpcClient> client_;
};

// The daemon's answers about itself. A request that failed has the text of its error instead.
struct DaemonAnswers {
  template <class Request>
  using Answer = std::expected<typename Request::Answer, std::string>;

  Answer<vayl_ipc::request::GetDaemonStatus> status;
  Answer<vayl_ipc::request::GetSettingsAndSources> settings;
  Answer<vayl_ipc::request::GetVaylStats> vayl_stats;
  Answer<vayl_ipc::request::GetVaylDnsStats> dns_stats;
  Answer<vayl_ipc::request::GetNetworkInfo> network_info;
  Answer<vayl_ipc::request::GetDevicePosture> device_posture;
  Answer<vayl_ipc::request::GetDexData> dex_data;
  std::expected<registration::RegistrationInfo, std::string> registration_info;
  Answer<vayl_ipc::request::GetStats> stats;
  Answer<vayl_ipc::request::GetEnhancedStats> enhanced_stats;
  Answer<vayl_ipc::request::GetDefaultDnsFallbacks> default_dns_fallbacks;
  Answer<vayl_ipc::request::InFlightRequests> in_flight_requests;
};

// The answers, or why the daemon could not be asked.
struct DaemonState : std::expected<DaemonAnswers, std::string> {
  using expected::expected;
};

// Asks all at once, and has the daemon end a packet capture that still runs. From then on each
// request of this connection ends after five seconds.
async::Task<DaemonState> ask_daemon(Daemon* daemon);

// The answers as files of the archive.
Entries daemon_state_files(const DaemonState& state);

// The effective configuration, or null if the daemon has not told it.
const settings::GlobalConfiguration* configuration_of(const DaemonState& state);
// The same for the registration.
const registration::RegistrationInfo* registration_of(const DaemonState& state);

}  // namespace vayl_diag
