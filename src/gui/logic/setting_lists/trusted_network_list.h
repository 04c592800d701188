#pragma once

#include "repositories/repositories.h"
#include "setting_lists/editable_list.h"

namespace setting_lists {

// The Wi-Fi networks on which a consumer's device pauses. They have no descriptions and no
// defaults.
class TrustedNetworkList final : public EditableList {
 public:
  // The arguments must outlive this object.
  TrustedNetworkList(const ipc_manager::DaemonCalls& calls,
                     repositories::Repositories& repositories);

  Verdict check(const std::optional<std::string>& edited, std::string_view name) const override;

 private:
  async::Task<Outcome> add_entry(Entry network) override;
  async::Task<Outcome> update_entry(Entry old, Entry changed) override;
  async::Task<Outcome> remove_entry(Entry network) override;
  async::Task<Outcome> bring_defaults_back() override;

  async::Task<vayl_ipc::IpcResult<>> send_addition(std::string name);
  async::Task<vayl_ipc::IpcResult<>> send_removal(std::string name);

  const ipc_manager::DaemonCalls& calls_;
  repositories::Repositories& repositories_;
  state::Following settings_;
};

}  // namespace setting_lists
