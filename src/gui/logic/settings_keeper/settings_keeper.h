// The settings for the rows that show and change them.
//
//   auto following = keeper.state().follow(show_rows);
//   auto errors = keeper.errors().follow([](const SettingsError& error) { toast(error.message(...)); });
//   keeper.update_operation_mode(OperationMode::Vayl);

#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "repositories/repositories.h"
#include "settings_keeper/settings_error.h"
#include "state/events.h"

namespace settings_keeper {

struct SettingsState {
  std::optional<repositories::CompositeAppSettings> settings;  // none until they are known
  std::optional<vayl_ipc::MdmConfigurations> mdm_configurations;
  std::vector<registration::RegistrationVirtualNetwork> virtual_networks;
  std::optional<std::string> virtual_network_in_use;  // its id
  bool operator==(const SettingsState&) const = default;

  std::optional<vayl_ipc::OperationMode> operation_mode() const;
  const registration::RegistrationVirtualNetwork* selected_virtual_network() const;
};

class SettingsKeeper {
 public:
  // The arguments must outlive this object.
  SettingsKeeper(const ipc_manager::DaemonCalls& calls, repositories::Repositories& repositories);

  const state::State<SettingsState>& state() const { return state_; }
  const state::Events<SettingsError>& errors() const { return errors_; }

  // Each returns at once, and does nothing when that is the present value. What changes for good
  // comes back in the state; a failure is one of errors().
  void update_operation_mode(vayl_ipc::OperationMode mode);  // is shown before it is confirmed
  void update_virtual_network(std::string id);
  void update_configuration(std::string name);
  void update_families_mode(settings::Families families);
  void update_disable_for_ethernet(bool disable);
  void update_disable_for_wifi(bool disable);

  // The following functions return whether the daemon has accepted the request.
  async::Task<bool> update_proxy_port(std::uint16_t port);
  async::Task<bool> activate_temporary_lan_access();
  async::Task<bool> deactivate_temporary_lan_access();
  async::Task<bool> temporarily_disconnect_vayl_client(std::uint32_t override_code);

 private:
  using Result = async::Task<vayl_ipc::IpcResult<>>;
  using Request = std::function<Result()>;

  void show();
  void leave_proxy_mode_without_masque();
  const api_wire::AppSettings* consumer_settings() const;
  // Replaces an earlier change of the same kind that has not been sent yet. `afterwards` runs when
  // the daemon has answered, also when it has refused.
  void begin(SettingsError::Change change, Request request,
             std::optional<async::Task<>> afterwards = std::nullopt);
  async::Task<> apply(SettingsError::Change change, Request request,
                      std::optional<async::Task<>> afterwards);
  async::Task<> show_confirmed_mode();
  async::Task<> refresh_registration();
  async::Task<bool> send(SettingsError::Change change, Request request);
  async::Task<> notice_silence(SettingsError::Change change);
  Request for_consumers(Request request);
  Request for_organizations(Request request);

  const ipc_manager::DaemonCalls& calls_;
  repositories::Repositories& repositories_;
  state::State<SettingsState> state_;
  state::Events<SettingsError> errors_;
  std::optional<vayl_ipc::OperationMode> wanted_mode_;  // until the daemon has answered
  state::Following settings_, configurations_, registration_;
  std::map<SettingsError::Change, async::TaskHandle<>> changes_;
};

// The name of a mode, in the words of the product.
texts::Text localized_name(vayl_ipc::OperationMode mode, bool is_gatefold,
                           const texts::QuorvaneLocalizations& texts);

}  // namespace settings_keeper
