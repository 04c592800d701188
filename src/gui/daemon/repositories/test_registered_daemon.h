// A daemon with a registration and settings, which a test may change.

#pragma once

#include "ipc_manager/test_daemon.h"
#include "registration/registration_info.h"

namespace repositories {

// Answers what the settings are fetched from. The registration and the settings are read at each
// call, so a test that assigns to them changes the next answer; assigning an error to the
// registration makes that request fail.
struct RegisteredDaemon final : ipc_manager::TestDaemon {
  RegisteredDaemon() {
    using ipc_manager::answer;
    calls.get_registration_info = [this] { return answer(registration); };
    calls.get_app_settings = [this] { return answer<api_wire::AppSettings>(settings); };
    calls.get_support_url = [] { return answer<std::string>("https://help.example"); };
    calls.get_included_hosts = [] {
      return answer<std::vector<vayl_ipc::HostWithDescription>>({});
    };
    calls.get_excluded_hosts = calls.get_included_hosts;
    calls.get_included_routes = [] {
      return answer<std::vector<vayl_ipc::IpNetWithDescription>>({});
    };
    calls.get_excluded_ips = calls.get_included_routes;
    calls.get_allow_mode_switch = [] { return answer<bool>(true); };
    calls.get_seconds_until_override_end = [] { return answer<std::uint64_t>(0); };
    // Copies the function as it is now. A test that later replaces the one for the override leaves
    // the pause and the LAN access at 0, which means no time and no access.
    calls.get_seconds_until_pause_end = calls.get_seconds_until_override_end;
    calls.get_seconds_until_lan_access_end = calls.get_seconds_until_override_end;
  }

  vayl_ipc::IpcResult<registration::RegistrationInfo> registration;
  api_wire::AppSettings settings{.operation_mode = vayl_ipc::OperationMode::Vayl};
};

}  // namespace repositories
